import {
  DELIVERED_COUNT,
  MessageStatus,
  type MessageStatusCounts,
  type MessageStatusRecord,
  type PendingReceipt,
  READ_COUNT,
} from '@core/records';
import { TableName } from '../stores';
import type { AppDatabase } from './app-database';
import { statusesOfConversation, statusesOfMessage } from './queries';

/** What the user has read, and who has yet to hear of it. */
export interface Reading {
  payload: MessageStatusRecord[];
  query: { receipts: readonly PendingReceipt[] };
}

/** Stores all of them, or nothing: what counts as read here is told to the others. */
export function saveReadings(db: AppDatabase, readings: readonly Reading[]): Promise<void> {
  return db.transaction('rw', db.msgStatus, db.pendingTasks, async () => {
    const rows = readings.flatMap(({ payload }) => payload);
    await db.putRows(TableName.messageStatusDB, rows);
    await db.pendingTasks.bulkPut(readings.flatMap(({ query }) => query.receipts));
  });
}

/** The user's own rows at "delivered" are the unread messages. */
export function receiptOperations(db: AppDatabase) {
  return {
    saveReading: (reading: Reading) => saveReadings(db, [reading]),

    getMsgStatusListByMsgId: ({ query }: { query: { messageId: string } }) =>
      statusesOfMessage(db.msgStatus, query.messageId).toArray(),
    resetMessageStatus: ({ query }: { query: { messageId: string } }) =>
      statusesOfMessage(db.msgStatus, query.messageId).delete(),

    getUnreadMsgStatusByConvId: ({ query }: { query: { convId: string; userId: string } }) =>
      db.msgStatus
        .where('[conversationRefId+userId+messageStatus]')
        .equals([query.convId, query.userId, MessageStatus.delivered])
        .toArray(),

    getAllUnreadMsgStatus: ({ query }: { query: { userId: string } }) =>
      db.msgStatus.where('[userId+messageStatus]').equals([query.userId, MessageStatus.delivered]).toArray(),

    /** In spite of its name it takes the user's own rows too. Answers the deleted rows. */
    deleteMsgStatusByConvoIdWithoutMyLinkedId: ({ query }: { query: { convoId: string } }) =>
      db.transaction('rw', db.msgStatus, async () => {
        const rows = await statusesOfConversation(db.msgStatus, query.convoId).toArray();
        await db.msgStatus.bulkDelete(rows.map(({ id }) => id));
        return rows;
      }),

    getMessageReadDeliveredCountFromServer: async ({ query }: { query: { messageId: string } }): Promise<MessageStatusCounts> => {
      const ids = [READ_COUNT, DELIVERED_COUNT].map((kind) => `${query.messageId}_${kind}`);
      const [messageReadCount, messageDeliveredCount] = await db.msgStatus.bulkGet(ids);
      return { messageReadCount, messageDeliveredCount };
    },
  };
}

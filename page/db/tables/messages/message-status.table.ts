import { inject } from '@angular/core';
import type { MessageStatusCounts, MessageStatusRecord, PendingReceipt } from '@core/records';
import { UserState } from '@core/state/user-state';
import { TableName } from '../../stores';
import { WorkerTable } from '../worker-table';

const FIND_FAILED = 'MessageStatusTableService: messageStatusDB find error: ';

/** Receipts, the back end's counts, and the user's own unread marks. Reads answer an empty result after a failure. */
export class MessageStatusTable extends WorkerTable<TableName.messageStatusDB> {
  private readonly users = inject(UserState);

  constructor() {
    super(TableName.messageStatusDB, 'MessageStatusTable');
  }

  save(row: MessageStatusRecord): Promise<MessageStatusRecord> {
    return this.putRow(
      row && { ...row, modifyAt: row.modifyAt || Date.now() },
      'MessageStatusTable::Webworker Error occur while inserting message status into db',
    );
  }

  bulkPut(rows: readonly MessageStatusRecord[]): Promise<void> {
    return this.putRows(rows, 'MessageStatusTable::Webworker Error occur while inserting message status list into db');
  }

  /** In one step with the receipts that tell others of it. */
  saveReading(rows: MessageStatusRecord[], receipts: readonly PendingReceipt[]): Promise<void> {
    const failureText = 'MessageStatusTable::Webworker Error occurs when saving what was read into db';
    return this.write('saveReading', { payload: rows, query: { receipts } }, failureText);
  }

  getById(id: string): Promise<MessageStatusRecord | null | undefined> {
    return this.attempt(
      'get',
      { query: { id } },
      'MessageStatusTable::Webworker Error occur while getting message status by id from db',
      null,
    );
  }

  /** The two count rows are among them. */
  getStatusListByMessageId(messageId: string): Promise<MessageStatusRecord[]> {
    return this.attempt('getMsgStatusListByMsgId', { query: { messageId } }, FIND_FAILED, []);
  }

  getMessageStatusCountByMessageId(messageId: string): Promise<MessageStatusCounts> {
    return this.attempt('getMessageReadDeliveredCountFromServer', { query: { messageId } }, FIND_FAILED, {});
  }

  getUnreadMsgStatusByConvId(conversationId: string): Promise<MessageStatusRecord[]> {
    return this.attempt(
      'getUnreadMsgStatusByConvId',
      { query: { convId: conversationId, userId: this.ownLinkId } },
      FIND_FAILED,
      [],
    );
  }

  getAllUnreadMsgStatus(): Promise<MessageStatusRecord[]> {
    return this.attempt('getAllUnreadMsgStatus', { query: { userId: this.ownLinkId } }, FIND_FAILED, []);
  }

  /** Gives the user's own row of the message another sequence id. */
  async updateOrderIdInMessageStatusDb(messageId: string, sequenceId: number): Promise<void> {
    const change = { query: { id: `${messageId}_${this.ownLinkId}` }, payload: { sequenceId } };
    await this.attempt('update', change, 'MessageStatusTableService: error in updateOrderIdInMessageStatusDb', undefined);
  }

  deleteById(id: string): Promise<void> {
    return this.deleteRow(id, 'MessageStatusTable::Webworker Error occur while deleting message status by id from db');
  }

  /** Deletes every row of the message and answers their number; nothing when that failed. */
  resetMessageStatusBySrcMsg(messageId: string): Promise<number | undefined> {
    return this.attempt(
      'resetMessageStatus',
      { query: { messageId } },
      'MessageStatusTable:- error during message status reset',
      undefined,
    );
  }

  /** Deletes and answers every row of the conversation; in spite of the name, the user's own too. */
  deleteMessageStatusByConvoIdWithoutMyLinkedId(conversationId: string): Promise<MessageStatusRecord[]> {
    return this.attempt('deleteMsgStatusByConvoIdWithoutMyLinkedId', { query: { convoId: conversationId } }, FIND_FAILED, []);
  }

  private get ownLinkId(): string {
    return this.users.getCurrentUserLinkId();
  }
}

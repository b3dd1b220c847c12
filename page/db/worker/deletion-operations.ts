import type { RelayJson, ThreadRecord } from '@core/records';
import { type HistoryBound, isWithin, messageRange, threadRange } from '../stores';
import type { AppDatabase } from './app-database';
import { bySortingId, statusesOfConversation, statusesOfMessage } from './queries';
import { firstReply } from './thread-operations';

export interface Deletion {
  /** With those of the reactions, which are messages too. */
  messageIds: string[];
  deletedThreadIds: string[];
  /** Threads that have lost their root and live on in their replies. */
  changedThreads: ThreadRecord[];
}

/** Deletions of messages with all that hangs on them, each in one transaction. */
export function deletionOperations(db: AppDatabase) {
  const atomically = (work: () => Promise<Deletion>) =>
    db.transaction(
      'rw',
      [db.messages, db.threads, db.msgStatus, db.medias, db.reactions, db.conversationLabels, db.searchIndex],
      work,
    );

  return {
    deleteSingleMessage: ({ query: { messageId } }: { query: { messageId: string } }) =>
      atomically(async () => {
        await statusesOfMessage(db.msgStatus, messageId).delete();
        const deletedIds = await deleteMessages(db, [messageId]);
        return settleThreads(db, await db.threads.where('id').equals(messageId).toArray(), deletedIds);
      }),

    deleteChatHistory: ({ query: { convId, upTo } }: { query: { convId: string; upTo?: HistoryBound } }) =>
      atomically(async () => {
        const threads = await bySortingId(db.threads, threadRange(convId)).toArray();
        const history = await readHistory(db, convId, threads);
        const messageIds = history.filter((message) => isWithin(upTo, message)).map(({ messageId }) => messageId);

        const deleted = new Set(messageIds);
        const statuses = await statusesOfConversation(db.msgStatus, convId).toArray();
        await db.msgStatus.bulkDelete(statuses.filter(({ messageId }) => !upTo || deleted.has(messageId)).map(({ id }) => id));
        return settleThreads(db, threads, await deleteMessages(db, messageIds));
      }),
  };
}

/**
 * A conversation's messages and the replies, which lie under the ids of their roots, stored or not. A peer chooses the ids of
 * its messages, so the range under one may hold the messages of any other conversation.
 */
async function readHistory(db: AppDatabase, convId: string, threads: ThreadRecord[]): Promise<RelayJson[]> {
  const under = async (key: string) =>
    (await bySortingId(db.messages, messageRange(key)).toArray()).filter((message) => message.conversationRefId === convId);
  const messages = await under(convId);
  const rootIds = new Set([...threads.map(({ id }) => id), ...messages.map(({ messageId }) => messageId)]);
  const replies = await Promise.all([...rootIds].map(under));
  return messages.concat(replies.flat());
}

async function deleteMessages(db: AppDatabase, messageIds: string[]): Promise<string[]> {
  const reactions = await db.reactions.where('sourceMsgId').anyOf(messageIds).toArray();
  const deletedIds = [...messageIds, ...reactions.map(({ messageId }) => messageId).filter(Boolean)];
  await db.reactions.bulkDelete(reactions.map(({ id }) => id));
  await db.messages.bulkDelete(deletedIds);

  const mediaIds = messageIds.flatMap((id) => [`C_${id}`, `Q_${id}`, `T_${id}`]);
  await db.medias.where('id').anyOf(mediaIds).delete();
  await db.conversationLabels.where('messageId').anyOf(messageIds).delete();
  await db.searchIndex.where('messageId').anyOf(messageIds).delete();
  return deletedIds;
}

/** A thread goes with its root, unless replies are left: its row is then the only way to them. */
async function settleThreads(db: AppDatabase, threads: ThreadRecord[], messageIds: string[]): Promise<Deletion> {
  const deleted = new Set(messageIds);
  const deletion: Deletion = { messageIds, deletedThreadIds: [], changedThreads: [] };
  for (const thread of threads) {
    if (await db.messages.get(thread.id)) continue;
    if (!(await firstReply(db, thread.id))) deletion.deletedThreadIds.push(thread.id);
    else if (deleted.has(thread.id)) deletion.changedThreads.push({ ...thread, threadInfo: null });
  }
  await db.threads.bulkDelete(deletion.deletedThreadIds);
  await db.threads.bulkPut(deletion.changedThreads);
  return deletion;
}

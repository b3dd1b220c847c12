import type { RecentDeletionsRecord, RelayJson, ThreadRecord } from '@core/records';
import { type HistoryBound, isWithin, messageRange, threadRange } from '../stores';
import type { AppDatabase } from './app-database';
import { deletedUntil } from './message-places';
import { storesOfMessages } from './message-operations';
import { bySortingId, statusesOfConversation, statusesOfMessage } from './queries';
import { type ThreadChanges, ThreadHappenings } from './thread-rows';

export interface Deletion extends ThreadChanges {
  /** With those of the reactions, which are messages too. */
  messageIds: string[];
}

/** Deletions of messages with all that hangs on them, each in one transaction. */
export function deletionOperations(db: AppDatabase) {
  const atomically = (work: () => Promise<Deletion>) =>
    db.transaction('rw', [...storesOfMessages(db), db.msgStatus, db.medias, db.reactions], work);

  return {
    /** A thread can outlive a root that was never stored here, and then goes by what its replies say of that. */
    deleteSingleMessage: ({ query: { messageId }, payload }: { query: { messageId: string }; payload?: RecentDeletionsRecord }) =>
      atomically(async () => {
        if (payload) await db.versions.put(payload);
        const message = (await db.messages.get(messageId)) ?? { messageId };
        await statusesOfMessage(db.msgStatus, messageId).delete();
        const messageIds = await deleteMessages(db, [messageId]);
        return { messageIds, ...(await new ThreadHappenings().deleted([message]).apply(db)) };
      }),

    deleteChatHistory: ({ query: { convId, upTo } }: { query: { convId: string; upTo?: HistoryBound } }) =>
      atomically(async () => {
        const threads = await bySortingId(db.threads, threadRange(convId)).toArray();
        const history = (await readHistory(db, convId, threads)).filter((message) => isWithin(upTo, message));
        const deleted = new Set(history.map(({ messageId }) => messageId));
        const statuses = await statusesOfConversation(db.msgStatus, convId).toArray();
        await db.msgStatus.bulkDelete(statuses.filter(({ messageId }) => !upTo || deleted.has(messageId)).map(({ id }) => id));
        const messageIds = await deleteMessages(db, [...deleted]);
        const time = Math.max(await deletedUntil(db, convId), Math.min(upTo?.createAt ?? Infinity, Date.now()));
        await db.versions.put({ id: `deleted_${convId}`, time });

        const happenings = new ThreadHappenings();
        for (const { id, threadInfo } of threads) {
          happenings.at(id).hasLostReplies = true;
          // A thread may know a root that is no longer stored.
          if (threadInfo && isWithin(upTo, threadInfo)) happenings.at(id).root = null;
        }
        return { messageIds, ...(await happenings.deleted(history).apply(db)) };
      }),

    deletedUntil: ({ query }: { query: { convId: string } }) => deletedUntil(db, query.convId),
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

/*
 * Reads and deletes reactions, files, pending tasks, users, search entries and labels, by an index
 * where there is one. Two of the operations on files also read the messages that the files belong
 * to: putFile to refuse a file that its message no longer names, and deleteOldMediaFiles to keep
 * what has yet to go up.
 */
import { addressOf, isTombstone, isUploadUnfinished, type MediaRecord } from '@core/records';
import type { KeyRange } from '../stores';
import type { AppDatabase } from './app-database';
import { byPrefixes, bySortingId } from './queries';

/** The queries of the smaller stores. */
export function lookupOperations(db: AppDatabase) {
  return {
    // The ids in convIdList are compared with sourceMsgId, so callers pass ids of messages, not of
    // conversations.
    getReactionsBySrcMsgIds: ({ query }: { query: { convIdList: string[] } }) =>
      byPrefixes(db.reactions, 'sourceMsgId', query.convIdList).toArray(),
    deleteReactionsBySrcMsgIds: ({ query }: { query: { convIdList: string[] } }) =>
      byPrefixes(db.reactions, 'sourceMsgId', query.convIdList).delete(),

    // Answers one row at most, however many ids are given.
    getMediasBySrcMsgIds: ({ query }: { query: { mediaIds: string[] } }) => byPrefixes(db.medias, 'id', query.mediaIds).first(),
    /** Answers whether the file is stored: not when its message is gone, or has got another file meanwhile. */
    putFile: ({ query, payload }: { query: { address?: string }; payload: MediaRecord }) =>
      db.transaction('rw', db.medias, db.messages, async () => {
        // Without an address there is no message to compare with yet, and the file is stored
        // unconditionally.
        const isAhead = query.address === undefined;
        // Read in the transaction of the put, so that the message cannot change between the check
        // and the write.
        const message = isAhead ? undefined : await db.messages.get(payload.messageId);
        const isCurrent = isAhead || (!!message && !isTombstone(message) && addressOf(message, payload.type) === query.address);
        if (isCurrent) await db.medias.put(payload);
        return isCurrent;
      }),
    /** Spares the files of messages that have not been sent: they may lie nowhere else. */
    deleteOldMediaFiles: async ({ query }: { query: { sortingId: KeyRange } }) => {
      const ids = await bySortingId(db.medias, query.sortingId).primaryKeys();
      // Cuts off two characters, which fits the prefixes Q_ and T_ as well. The answers keep the
      // order of the ids, with undefined for a missing message, and the filter below relies on
      // that.
      const messages = await db.messages.bulkGet(ids.map((id) => id.slice('C_'.length)));
      // A file without a message counts as old. Of C_a with no message, C_b still uploading and
      // T_c completed, C_a and T_c go, and the answer is 2.
      const old = ids.filter((_, index) => !messages[index] || !isUploadUnfinished(messages[index]));
      await db.medias.bulkDelete(old);
      return old.length;
    },

    deletePendingTasksByMsgIds: ({ query }: { query: { msgIds: string[] } }) =>
      byPrefixes(db.pendingTasks, 'id', query.msgIds).delete(),

    // Users have no index; one read of all is much faster than a cursor's step for each.
    getUserByPhoneNumber: async ({ query }: { query: { phone: string } }) =>
      (await db.users.toArray()).find(({ phone }) => phone === query.phone),
    getUsersByLinkId: async ({ query }: { query: { linkId: string } }) =>
      (await db.users.toArray()).filter(({ linkId }) => linkId === query.linkId),

    getSearchIndexListByMessageId: ({ query }: { query: { messageId: string } }) =>
      db.searchIndex.where('messageId').equals(query.messageId).toArray(),
    deleteSearchIndexByMessageId: ({ query }: { query: { messageId: string } }) =>
      db.searchIndex.where('messageId').equals(query.messageId).delete(),

    getConversationLabelListByConvoId: ({ query }: { query: { convoId: string } }) =>
      db.conversationLabels.where('conversationRefId').equals(query.convoId).toArray(),
    getConversationLabelListByMessageId: ({ query }: { query: { messageId: string } }) =>
      db.conversationLabels.where('messageId').equals(query.messageId).toArray(),
  };
}

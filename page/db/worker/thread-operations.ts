import {
  comesAfter,
  generateMessageSortingId,
  inThreadOrder,
  isTombstone,
  MessageContentType,
  type RelayJson,
  type ThreadCriteria,
  threadMatchesFilter,
  type ThreadRecord,
} from '@core/records';
import { type KeyRange, messageRange, PAGE_SIZE, TableName } from '../stores';
import type { AppDatabase } from './app-database';
import { byPrefixes, bySortingId } from './queries';

export interface ThreadQuery<Bounds> extends ThreadCriteria {
  sortingId: Bounds;
  limit?: number;
}

/** Threads can share a key. A page goes past its limit to hold all of its last key, since the next begins after that key. */
export function threadOperations(db: AppDatabase) {
  const matchingInRange = (query: ThreadQuery<KeyRange>) =>
    bySortingId(db.threads, query.sortingId).filter((thread) => threadMatchesFilter(thread, query));

  const matchingAnywhere = async (criteria: ThreadCriteria) =>
    (await db.threads.toArray()).filter((thread) => isListed(thread, criteria));

  const allKeys = async () => {
    const keys: { id: string; sortingId: string }[] = [];
    await db.threads.orderBy('sortingId').eachKey((sortingId, { primaryKey: id }) => {
      if (typeof sortingId === 'string') keys.push({ id, sortingId });
    });
    return keys;
  };

  return {
    /** Answers the row as the hook left it. */
    saveThread: ({ payload }: { payload: ThreadRecord }) =>
      db.transaction('rw', db.threads, async () => {
        await db.putRows(TableName.threadDB, [payload]);
        return db.threads.get(payload.id);
      }),

    /** Answers the thread when it has taken the message as its root. */
    updateThreadRoot: async ({ payload: { message, name } }: { payload: { message: RelayJson; name: string } }) =>
      (await db.updateRow<ThreadRecord>(TableName.threadDB, message.messageId, (thread) => rootChange(thread, message, name)))
        .after,

    /** The matching threads nearest to the upper bound, ascending. */
    findThreadsBySortingId: async ({ query }: { query: ThreadQuery<KeyRange> }) => {
      const nearest = await matchingInRange(query)
        .reverse()
        .limit(query.limit ?? PAGE_SIZE)
        .toArray();
      const lastKey = nearest.at(-1)?.sortingId;
      if (!lastKey) return [];
      const tied = await db.threads
        .where('sortingId')
        .equals(lastKey)
        .filter((thread) => threadMatchesFilter(thread, query))
        .toArray();
      return [...tied, ...nearest.filter(({ sortingId }) => sortingId !== lastKey).reverse()];
    },

    getCountBySortingId: ({ query }: { query: ThreadQuery<KeyRange> }) => matchingInRange(query).count(),

    findConversationThreadCounts: ({ query }: { query: { convRefId: string } }) =>
      byPrefixes(db.threads, 'sortingId', [query.convRefId]).count(),

    /** A page across all conversations: pinned first, then the newest; it starts after `upperFullBound`. */
    getAllThreadsBySortingId: async ({ query }: { query: ThreadQuery<{ upperFullBound?: string }> }) => {
      const {
        limit = PAGE_SIZE,
        sortingId: { upperFullBound: cursor },
      } = query;
      const pageOf = <Row extends { sortingId?: string }>(rows: Row[]) =>
        inThreadOrder(rows.filter(({ sortingId }) => !cursor || comesAfter(sortingId, cursor))).filter(
          ({ sortingId }, index, all) => index < limit || sortingId === all[limit - 1]?.sortingId,
        );

      // The keys alone give the order. All rows are read only when the criteria refuse one of those that come next.
      const next = await db.transaction('r', db.threads, async () =>
        db.threads.bulkGet(pageOf(await allKeys()).map(({ id }) => id)),
      );
      const matching = next.filter((thread) => !!thread).filter((thread) => isListed(thread, query));
      return matching.length === next.length ? matching : pageOf(await matchingAnywhere(query));
    },

    getAllThreadsCountBySortingId: async ({ query }: { query: ThreadCriteria }) => (await matchingAnywhere(query)).length,

    deleteThreadsByConvoId: ({ query }: { query: { sortingId: KeyRange } }) => bySortingId(db.threads, query.sortingId).delete(),

    /** Removes the threads of which neither the root nor a reply is left. */
    deleteStaleThreads: () =>
      db.transaction('rw', db.threads, db.messages, async () => {
        const ids = await db.threads.toCollection().primaryKeys();
        const stale: string[] = [];
        for (const id of ids) {
          if (!id || typeof id !== 'string') continue;
          if (!(await db.messages.get(id)) && !(await firstReply(db, id))) stale.push(id);
        }
        await db.threads.bulkDelete(stale);
        return { scanned: ids.length, deleted: stale.length };
      }),
  };
}

/** Reactions don't count as replies, nor does what stands in the place of a deleted one. */
export function firstReply(db: AppDatabase, rootId: string): Promise<RelayJson | undefined> {
  return bySortingId(db.messages, messageRange(rootId))
    .filter((message) => message.contentType !== MessageContentType.reaction && !isTombstone(message))
    .first();
}

function rootChange({ threadInfo: stored }: ThreadRecord, message: RelayJson, name: string): Partial<ThreadRecord> | undefined {
  const root = { ...message, sortingId: generateMessageSortingId(message) };
  if (!stored) return { name, threadInfo: root };

  const isOlder = stored.modifyAt && !(message.modifyAt >= stored.modifyAt || message.modifyAt < 0);
  if (isOlder && message.sequenceId === stored.sequenceId) return undefined;

  if (stored.sequenceId) root.sequenceId = Math.min(stored.sequenceId, message.sequenceId || Infinity);
  return { name, threadInfo: root, modifiedAt: message.modifyAt };
}

function isListed(thread: ThreadRecord, criteria: ThreadCriteria): boolean {
  return isWellPlaced(thread) && threadMatchesFilter(thread, criteria);
}

function isWellPlaced({ conversationRefId, sortingId }: ThreadRecord): boolean {
  return !!conversationRefId && typeof sortingId === 'string' && sortingId.startsWith(conversationRefId);
}

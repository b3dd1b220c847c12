import {
  comesAfter,
  inThreadOrder,
  isTombstone,
  MessageContentType,
  type RelayJson,
  type ThreadCriteria,
  threadMatchesFilter,
  type ThreadRecord,
} from '@core/records';
import { type KeyRange, messageRange, PAGE_SIZE } from '../stores';
import type { AppDatabase } from './app-database';
import { byPrefixes, bySortingId } from './queries';
import { ThreadHappenings, type ThreadPreferences } from './thread-rows';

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
    /** Answers nothing when neither the thread nor its root is stored. */
    fileThread: ({ query, payload }: { query: { id: string }; payload: ThreadPreferences }) =>
      db.transaction('rw', db.threads, db.messages, async () => {
        if (!(await db.threads.get(query.id)) && !(await db.messages.get(query.id))) return undefined;
        const happenings = new ThreadHappenings();
        happenings.at(query.id).preferences = payload;
        return happenings.apply(db);
      }),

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
      return db.transaction('r', db.threads, async () => {
        const next = inThreadOrder((await allKeys()).filter(({ sortingId }) => !cursor || comesAfter(sortingId, cursor)));
        const page: ThreadRecord[] = [];
        const hasLastKey = (thread?: ThreadRecord) => thread?.sortingId === page[limit - 1]?.sortingId;
        // The keys alone give the order. Rows are read only until the page is full, and ever more at a time.
        for (let count = limit + 1; next.length > 0 && (page.length <= limit || hasLastKey(page.at(-1))); count *= 2) {
          const rows = await db.threads.bulkGet(next.splice(0, count).map(({ id }) => id));
          page.push(...rows.filter((thread) => !!thread).filter((thread) => isListed(thread, query)));
        }
        return page.filter((thread, index) => index < limit || hasLastKey(thread));
      });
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
function firstReply(db: AppDatabase, rootId: string): Promise<RelayJson | undefined> {
  return bySortingId(db.messages, messageRange(rootId))
    .filter((message) => message.contentType !== MessageContentType.reaction && !isTombstone(message))
    .first();
}

function isListed(thread: ThreadRecord, criteria: ThreadCriteria): boolean {
  return isWellPlaced(thread) && threadMatchesFilter(thread, criteria);
}

function isWellPlaced({ conversationRefId, sortingId }: ThreadRecord): boolean {
  return !!conversationRefId && typeof sortingId === 'string' && sortingId.startsWith(conversationRefId);
}

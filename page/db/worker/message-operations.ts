import {
  type DraftRecord,
  type Holdings,
  isTombstone,
  isUploadUnfinished,
  joinedNote,
  type MediaRecord,
  type PendingDeparture,
  type PendingStatusReset,
  type ReactionRecord,
  type RelayJson,
} from '@core/records';
import type { Table } from 'dexie';
import { MessageDeletedError } from '../db-errors';
import { type KeyRange, messageRange, PAGE_SIZE, TableName } from '../stores';
import type { AppDatabase, RowUpdate } from './app-database';
import {
  deletedUntil,
  type LastMessage,
  markGapBefore,
  MessagesInHand,
  settlePlace,
  type StoredPlace,
  withPlace,
} from './message-places';
import { beginAnew, type Unsent } from './new-beginning';
import { noteHeldSince } from './order-repair';
import { indexNotes } from './note-index';
import { byPrefixes, bySortingId } from './queries';
import { repairRows } from './row-repair';
import { type ThreadChanges, ThreadHappenings } from './thread-rows';
import { isNote } from './update-hooks';

export type SavedMessage = StoredPlace & { hasNewText: boolean; threads?: ThreadChanges };

export interface MessageSave {
  payload: RelayJson;
  query?: { last?: LastMessage };
}

/** What is stored under the id from now on: nothing, when no row is given. */
export interface RowWrite<Row> {
  readonly id: string;
  readonly row?: Row;
}

/** What goes into the store in one step with the messages of one press. */
export interface Belongings {
  /** What has to leave of them. */
  readonly tasks?: readonly PendingDeparture[];
  /** The receipts that an edit or a deletion starts anew. */
  readonly resets?: readonly PendingStatusReset[];
  /** The files of the messages. */
  readonly files?: readonly RowWrite<MediaRecord>[];
  /** The draft from which they were made, as it is without them. */
  readonly draft?: RowWrite<DraftRecord>;
}

/** A `convId` may also be the id of a thread's root, under which its replies lie. */
export function messageOperations(db: AppDatabase) {
  const ofConversation = (convId: string) => bySortingId(db.messages, messageRange(convId));
  return {
    /** Gives a new message its place: see `withPlace`. */
    saveMessage: async (save: MessageSave) => (await saveMessages(db, [save]))[0],

    /** Stores all of the messages with what belongs to them, or nothing. */
    saveTogether: ({
      payload,
      query: { tasks = [], resets = [], files = [], draft },
    }: {
      payload: RelayJson[];
      query: Belongings;
    }) =>
      db.transaction('rw', [...storesOfMessages(db), db.pendingTasks, db.medias, db.drafts], async () => {
        const saves = payload.map((message) => ({ payload: message }));
        const saved = await saveMessages(db, saves);
        await db.pendingTasks.bulkPut([...tasks, ...resets]);
        await putOrDelete(db.medias, files);
        await putOrDelete(db.drafts, draft ? [draft] : []);
        return saved;
      }),

    /** Gives a message whose upload has failed the last place in its conversation. Nothing, when it hasn't, or not any more. */
    renewFailed: ({ query, payload }: { query: { id: string }; payload: Partial<RelayJson> }) =>
      withDependents(db, async () => {
        const stored = await db.messages.get(query.id);
        if (stored?.uploadStatus !== 'failed') return { result: undefined, written: [] };
        await db.messages.delete(query.id);
        const row = await withPlace(new MessagesInHand(db), { ...stored, ...payload, orderId: undefined });
        await db.messages.put(row);
        return { result: row, written: [row] };
      }),

    noteHeldSince: () => noteHeldSince(db),
    /** Leaves only what has not left this device yet, and what drafts are about. */
    beginAnew: ({ query }: { query: Unsent }) =>
      withDependents(db, async () => ({ result: undefined, written: await beginAnew(db, query) }), [
        db.conversations,
        db.msgStatus,
        db.pendingTasks,
        db.drafts,
      ]),
    repairRows: ({ payload }: { payload: Holdings }) => repairRows(db, payload),

    settlePlace: ({ query }: { query: { messageId: string } }) =>
      withDependents(db, async () => {
        const row = await settlePlace(db, query.messageId);
        return { result: row, written: row ? [row] : [] };
      }),
    markGapBefore: ({ payload }: { payload: RelayJson }) => markGapBefore(db, payload),

    /** Also what an older version brings counts. */
    joinNote: ({ payload }: { payload: RelayJson }) =>
      withDependents<RowUpdate<RelayJson>>(db, async () => {
        const before = await db.messages.get(payload.messageId);
        const joined = before && isNote(before) ? joinedNote(before, payload) : {};
        if (!before || !hasMeaningfulMessageUpdates(before, joined)) return { result: { before }, written: [] };
        const after = { ...before, ...joined };
        await db.messages.put(after);
        return { result: { before, after }, written: [after] };
      }),

    /** Stores all of the rows as they are, or none. */
    putMessages: ({ payload }: { payload: RelayJson[] }) => putMessages(db, payload),

    /**
     * A page of the phone's history. Whatever has been deleted stays away: what was written before its chat was, and what was `held`
     * when the page was compared with the store, and is there no more. Answers the ids of the others.
     */
    putHistory: ({ payload, query }: { payload: RelayJson[]; query: { held: readonly string[] } }) =>
      withDependents(db, async () => {
        const found = await db.messages.bulkGet(payload.map(({ messageId }) => messageId));
        const deletions = new Map<string, number>();
        for (const id of new Set(payload.map(({ conversationRefId }) => conversationRefId)))
          deletions.set(id, await deletedUntil(db, id));
        const isDeleted = ({ messageId, conversationRefId, createAt }: RelayJson) =>
          query.held.includes(messageId) || createAt <= deletions.get(conversationRefId)!;
        const rows = payload.filter((row, place) => found[place] || !isDeleted(row));
        return { result: rows.map(({ messageId }) => messageId), written: await putAndRead(db, rows) };
      }),

    /**
     * Stores a reaction as what it is to its message, and as the message that it came as. Answers whether it stands: a removal may name
     * another than the one that does. Nothing is stored or answered when its message was deleted, or the person has said something
     * later with this emoji.
     */
    saveReaction: ({ payload, query: { row } }: { payload: RelayJson; query: { row: ReactionRecord } }) =>
      db.transaction('rw', db.messages, db.versions, db.reactions, async () => {
        const [source, standing] = await Promise.all([db.messages.get(row.sourceMsgId), db.reactions.get(row.id)]);
        const latest = standing && (await db.messages.get(standing.messageId));
        const isGone = source ? isTombstone(source) : payload.createAt <= (await deletedUntil(db, payload.conversationRefId));
        if (isGone || (latest && latest.modifyAt > payload.modifyAt)) return undefined;
        await db.putRows(TableName.reactionDB, [row]);
        await db.putRows(TableName.messageDB, [payload]);
        return (await db.reactions.get(row.id))?.type === row.type;
      }),

    /**
     * Writes nothing when the fields are as stored. A deleted message can be moved, and nothing else becomes known of it. Files are
     * stored in the same step, as long as the message has yet to go up.
     */
    updateMessage: ({
      query,
      payload,
    }: {
      query: { id: string; files?: readonly RowWrite<MediaRecord>[] };
      payload: Partial<RelayJson>;
    }) =>
      withDependents(
        db,
        async () => {
          const update = await db.updateRow<RelayJson>(TableName.messageDB, query.id, (stored) => {
            const { orderId = stored.orderId, sortingId = stored.sortingId } = payload;
            const fields = isTombstone(stored) ? { orderId, sortingId } : payload;
            return hasMeaningfulMessageUpdates(stored, fields) ? fields : undefined;
          });
          if (query.files && update.before && isUploadUnfinished(update.before)) await putOrDelete(db.medias, query.files);
          return { result: update, written: update.after ? [update.after] : [] };
        },
        query.files && [db.medias],
      ),

    getOldestMessagesByConv: ({ query }: { query: { convId: string; limit?: number } }) =>
      ofConversation(query.convId)
        .limit(query.limit ?? PAGE_SIZE)
        .toArray(),

    /** The rows just above the lower bound, newest first. */
    findNewMessageBySortingId: async ({ query }: { query: { sortingId: KeyRange; limit?: number } }) => {
      const { lowerBound, upperBound } = query.sortingId;
      const above = db.messages.where('sortingId').between(lowerBound, upperBound, false, true);
      return (await above.limit(query.limit ?? PAGE_SIZE).toArray()).reverse();
    },

    findBySortingIdTopToBottom: ({ query }: { query: { sortingId: KeyRange } }) =>
      bySortingId(db.messages, query.sortingId).limit(PAGE_SIZE).toArray(),

    getMessagesByOrderId: ({ query }: { query: { orderId: string } }) =>
      db.messages.where('orderId').above(query.orderId).limit(PAGE_SIZE).toArray(),

    getUnfinishedUploads: () => db.messages.where('uploadStatus').notEqual('completed').toArray(),

    getHighestOrderId: async () => (await db.messages.orderBy('orderId').last())?.orderId,

    getAllMessageIdsByConv: ({ query }: { query: { convId: string } }) => ofConversation(query.convId).primaryKeys(),
    getAllMessagesByConv: ({ query }: { query: { convId: string } }) => ofConversation(query.convId).toArray(),

    getMessageThreadBySrcMsgIds: ({ query }: { query: { threadIdList: string[] } }) =>
      byPrefixes(db.messages, 'sortingId', query.threadIdList).toArray(),

    deleteMsgByConv: ({ query }: { query: { convId: string } }) => ofConversation(query.convId).delete(),

    deleteMsgByConvToSortingId: ({ query }: { query: { convId: string; sortingId: string } }) => {
      // A bound from elsewhere must not carry the range into other conversations.
      const end = messageRange(query.convId).upperBound;
      const upTo = query.sortingId < end ? query.sortingId : end;
      return db.messages.where('sortingId').between(query.convId, upTo, false, true).delete();
    },
  };
}

const MEANINGLESS_FIELDS = ['messageId', 'readCount', 'deliveredCount'];

function hasMeaningfulMessageUpdates(stored: RelayJson, fields: Partial<RelayJson>): boolean {
  return Object.entries(fields).some(
    ([name, value]) => !MEANINGLESS_FIELDS.includes(name) && !haveSameContent(value, stored[name as keyof RelayJson]),
  );
}

function haveSameContent(a: unknown, b: unknown): boolean {
  if (!isListOrRecord(a) || !isListOrRecord(b)) return a === b;
  return Array.isArray(a) === Array.isArray(b) && Object.keys({ ...a, ...b }).every((key) => haveSameContent(a[key], b[key]));
}

function isListOrRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null;
}

async function putOrDelete<Row>(table: Table<Row, string>, writes: readonly RowWrite<Row>[]): Promise<void> {
  await table.bulkDelete(writes.filter(({ row }) => !row).map(({ id }) => id));
  await table.bulkPut(writes.flatMap(({ row }) => row ?? []));
}

/**
 * Tells of each message what it is given, and whether its text is new; of the threads all, with the first. Stores nothing, and fails,
 * when one is a change of a message that has been deleted.
 */
export async function saveMessages(db: AppDatabase, saves: MessageSave[]): Promise<SavedMessage[]> {
  const { result, threads } = await withDependents(db, async () => {
    const hand = new MessagesInHand(db);
    await hand.open(saves.map(({ payload }) => payload.messageId));
    if (saves.some(({ payload }) => hand.isTooLate(payload))) throw new MessageDeletedError();
    const saved: SavedMessage[] = [];
    for (const { payload, query } of saves) {
      const row = await withPlace(hand, payload, query?.last);
      const { found, merged } = hand.put(row);
      const { orderId, sortingId, hasGapAfter = found?.hasGapAfter } = row;
      const content = isNote(merged) && { contentJson: merged.contentJson };
      saved.push({ orderId, sortingId, hasGapAfter, ...content, hasNewText: found?.msg !== row.msg });
    }
    return { result: saved, written: await hand.write() };
  });
  result[0].threads = threads;
  return result;
}

export async function putMessages(db: AppDatabase, rows: RelayJson[]): Promise<ThreadChanges> {
  const { threads } = await withDependents(db, async () => ({ result: undefined, written: await putAndRead(db, rows) }));
  return threads;
}

async function putAndRead(db: AppDatabase, rows: RelayJson[]): Promise<RelayJson[]> {
  await db.putRows(TableName.messageDB, rows);
  const written = await db.messages.bulkGet(rows.map(({ messageId }) => messageId));
  return written.filter((row) => !!row);
}

/** Those that every change of messages may touch. */
export function storesOfMessages(db: AppDatabase): Table[] {
  return [db.messages, db.versions, db.threads, db.conversationLabels, db.searchIndex];
}

/** Threads and the indexes of notes repeat what stands in messages, and change in the same transaction as these. */
function withDependents<Result>(
  db: AppDatabase,
  write: () => Promise<{ result: Result; written: RelayJson[] }>,
  otherStores: Table[] = [],
): Promise<{ result: Result; threads: ThreadChanges }> {
  return db.transaction('rw', [...storesOfMessages(db), ...otherStores], async () => {
    const { result, written } = await write();
    await indexNotes(db, written);
    return { result, threads: await new ThreadHappenings().stored(written).apply(db) };
  });
}

import {
  followsMessage,
  generateMessageSortingId,
  isThreadReply,
  isTombstone,
  MessageContentType,
  orderIdBehind,
  type RelayJson,
  sortingBase,
  standsAfter,
} from '@core/records';
import { messageRange } from '../stores';
import type { AppDatabase } from './app-database';
import { bySortingId } from './queries';
import { mergeMessage } from './update-hooks';

/** What is known of the last message of a conversation, stored here or not. */
export type LastMessage = Partial<RelayJson>;

/** What the store settles of a message. */
export type StoredPlace = Pick<RelayJson, 'orderId' | 'sortingId' | 'hasGapAfter'>;

/** Clocks differ by less. */
export const MOST_CLOCK_ERROR_MS = 60_000;

/** A copy with order and sorting id and without receipts. Reactions get no sorting id, which keeps them out of every page. */
export function toStoredMessage(record: RelayJson, previous?: LastMessage): RelayJson {
  const row: RelayJson & { reaction?: unknown } = { ...record, readCount: 0, deliveredCount: 0 };
  delete row.messageStatus;
  delete row.reaction;
  row.orderId ||= orderIdBehind(row, previous);
  if (row.contentType !== MessageContentType.reaction) row.sortingId = generateMessageSortingId(row);
  return row;
}

/**
 * A record that has a place keeps it; a new one goes behind the newest message that it follows. One from before this device's
 * time comes without its neighbours: the phone alone knows what was written between it and the next message.
 */
export async function withPlace(hand: MessagesInHand, record: RelayJson, last?: LastMessage): Promise<RelayJson> {
  if (record.orderId) return toStoredMessage(record);
  const previous = await hand.newestBeside(
    record,
    (row) => row.messageId !== record.messageId && (!row.isOnItsWay || !!record.isOnItsWay) && followsMessage(record, row),
  );
  if (previous && !previous.hasGapAfter) return toStoredMessage(record, previous);
  const isLastHeld = !!last?.messageId && (await hand.holds(last.messageId));
  // What is written in a new group stands behind the line that begins it, by whoever counts least.
  if (!record.from && !previous && (isLastHeld || !last?.messageId)) return toStoredMessage(record, {});
  // Far from its neighbours, a message says nothing of how far the others have counted since.
  if (!last?.messageId || last.messageId === record.messageId) return toStoredMessage(record, record.from ? previous : undefined);
  // One that is held was looked at above, and passed over if it is still on its way.
  if (followsMessage(record, last)) return toStoredMessage(record, isLastHeld ? previous : last);
  // Two who write at the same moment just after the sign-in hide nothing of each other; an edit that comes alone is older.
  const beginning = (await heldSince(hand.db)) + (record.isEdited ? MOST_CLOCK_ERROR_MS : 0);
  // Whatever is written in a group from the own entry on comes by itself.
  const mayHaveGapAfter = !isThreadReply(record) && !record.isEntry;
  const hasGapAfter = mayHaveGapAfter && (!isLastHeld || record.createAt < beginning);
  return { ...toStoredMessage(record, previous), ...(hasGapAfter && { hasGapAfter }) };
}

/**
 * For an own message that the relay has taken: it goes where everybody else puts it, behind what was written meanwhile. Answers
 * the row when that is another place.
 */
export function settlePlace(db: AppDatabase, messageId: string): Promise<RelayJson | undefined> {
  return db.transaction('rw', db.messages, db.versions, async () => {
    const message = await db.messages.get(messageId);
    if (!message?.isOnItsWay) return undefined;
    const { orderId, sortingId } = await withPlace(new MessagesInHand(db), { ...message, orderId: undefined, isOnItsWay: false });
    await db.messages.update(messageId, { orderId, sortingId, isOnItsWay: false });
    return orderId === message.orderId ? undefined : db.messages.get(messageId);
  });
}

/** Unless the message is held here, nothing joins on to those that stand before it. Answers the row that is now followed by a gap. */
export function markGapBefore(db: AppDatabase, message: RelayJson): Promise<RelayJson | undefined> {
  return db.transaction('rw', db.messages, async () => {
    if (await db.messages.get(message.messageId)) return undefined;
    const previous = await new MessagesInHand(db).newestBeside(message, (row) => standsAfter(toStoredMessage(message), row));
    return previous && !previous.hasGapAfter ? markGapAfter(db, previous.messageId) : undefined;
  });
}

export async function markGapAfter(db: AppDatabase, messageId: string): Promise<RelayJson | undefined> {
  await db.messages.update(messageId, { hasGapAfter: true });
  return db.messages.get(messageId);
}

/** The time that this device has been signed in, as long as its store was not emptied. */
export async function heldSince(db: AppDatabase): Promise<number> {
  const noted = await db.versions.get('heldSince');
  return noted?.id === 'heldSince' ? noted.time : 0;
}

/** What was written in the conversation until then has been deleted; 0 when nothing was. */
export async function deletedUntil(db: AppDatabase, conversationId: string): Promise<number> {
  const noted = await db.versions.get(`deleted_${conversationId}`);
  return noted && 'time' in noted ? noted.time : 0;
}

/** What one transaction stores together: each message sees those before it, and all are written at once. */
export class MessagesInHand {
  private readonly stored = new Map<string, RelayJson>();
  private readonly rows = new Map<string, RelayJson>();
  /** The newest stored message of each key, which stays the same until `write`. */
  private readonly ends = new Map<string, RelayJson | undefined>();

  constructor(readonly db: AppDatabase) {}

  /**
   * The record is a change of a message that is there no more: what has a place already, if only an empty one, was made from a
   * stored row. Only a deletion can follow a deletion.
   */
  isTooLate(record: RelayJson): boolean {
    const found = this.find(record);
    return !isTombstone(record) && (found ? isTombstone(found) : record.orderId !== undefined);
  }

  /** To be awaited before the first `put`, with the ids of all that will be put. */
  async open(ids: string[]): Promise<void> {
    for (const row of await this.db.messages.bulkGet(ids)) if (row) this.stored.set(row.messageId, row);
  }

  /** Answers the row that was there before, and what it has become. */
  put(row: RelayJson): { found?: RelayJson; merged: RelayJson } {
    const found = this.find(row);
    const merged = found ? mergeMessage(found, row) : row;
    this.rows.set(row.messageId, merged);
    return { found, merged };
  }

  private find({ messageId }: RelayJson): RelayJson | undefined {
    return this.rows.get(messageId) ?? this.stored.get(messageId);
  }

  /** Answers the rows as they are stored now. */
  async write(): Promise<RelayJson[]> {
    const rows = [...this.rows.values()];
    await this.db.messages.bulkPut(rows);
    return rows;
  }

  async holds(messageId: string): Promise<boolean> {
    return this.rows.has(messageId) || !!(await this.db.messages.get(messageId));
  }

  /** Of the messages beside which the record is stored, the newest that passes the test. */
  async newestBeside(record: RelayJson, test: (row: RelayJson) => boolean): Promise<RelayJson | undefined> {
    const base = sortingBase(record);
    const { lowerBound, upperBound } = messageRange(base);
    const inHand = [...this.rows.values()].filter(({ sortingId = '' }) => sortingId >= lowerBound && sortingId < upperBound);
    const stored = await this.newestStored(base, test);
    return [...inHand.filter(test), ...(stored ? [stored] : [])].reduce<RelayJson | undefined>(
      (newest, row) => (newest && indexKey(newest) > indexKey(row) ? newest : row),
      undefined,
    );
  }

  private async newestStored(base: string, test: (row: RelayJson) => boolean): Promise<RelayJson | undefined> {
    const newestFirst = () => bySortingId(this.db.messages, messageRange(base)).reverse();
    const isMeant = (row: RelayJson) => !this.rows.has(row.messageId) && test(row);
    if (!this.ends.has(base)) this.ends.set(base, await newestFirst().first());
    const end = this.ends.get(base);
    return !end || isMeant(end) ? end : newestFirst().filter(isMeant).first();
  }
}

/** In the store too, the id decides between two that have the same place. */
function indexKey({ sortingId, messageId }: RelayJson): string {
  return `${sortingId} ${messageId}`;
}

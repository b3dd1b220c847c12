import {
  followsMessage,
  generateMessageSortingId,
  isThreadReply,
  MessageContentType,
  orderIdBehind,
  quoteOf,
  QuoteType,
  type RelayJson,
  sortingBase,
  standsAfter,
} from '@core/records';
import { messageRange } from '../stores';
import type { AppDatabase } from './app-database';
import { bySortingId } from './queries';

/** What is known of the last message of a conversation, stored here or not. */
export type LastMessage = Partial<RelayJson>;

/** What the store settles of a message. */
export type StoredPlace = Pick<RelayJson, 'orderId' | 'sortingId' | 'hasGapAfter'>;

/** Clocks differ by less. What is older than its successor by more was held up on its way. */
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
 * A record that has a place keeps it; a new one goes behind the newest message that it follows. One that is older than all
 * that is held here has lost its neighbours: the phone alone knows what was written between it and the next message.
 */
export async function withPlace(db: AppDatabase, record: RelayJson, last: LastMessage | undefined): Promise<RelayJson> {
  if (record.orderId) return toStoredMessage(record);
  const previous = await newestWhere(
    db,
    record,
    (row) => row.messageId !== record.messageId && (!row.isOnItsWay || !!record.isOnItsWay) && followsMessage(record, row),
  );
  if (previous && !previous.hasGapAfter) return toStoredMessage(record, previous);
  // Far from its neighbours, a message says nothing of how far the others have counted since.
  if (!last?.messageId || last.messageId === record.messageId) return toStoredMessage(record, record.from ? previous : undefined);
  // One that is held was looked at above, and passed over if it is still on its way.
  if (followsMessage(record, last)) return toStoredMessage(record, (await db.messages.get(last.messageId)) ? previous : last);
  return { ...toStoredMessage(record, previous), ...(isFromBefore(record, last) && { hasGapAfter: true }) };
}

/**
 * For an own message that the relay has taken: it goes where everybody else puts it, behind what was written meanwhile. Answers
 * the row when that is another place.
 */
export async function settlePlace(db: AppDatabase, messageId: string): Promise<RelayJson | undefined> {
  const message = await db.messages.get(messageId);
  if (!message?.isOnItsWay) return undefined;
  const { orderId, sortingId } = await withPlace(db, { ...message, orderId: undefined, isOnItsWay: false }, undefined);
  await db.messages.update(messageId, { orderId, sortingId, isOnItsWay: false });
  return orderId === message.orderId ? undefined : db.messages.get(messageId);
}

/** Unless the message is held here, nothing joins on to those that stand before it. */
export async function markGapBefore(db: AppDatabase, message: RelayJson): Promise<void> {
  if (await db.messages.get(message.messageId)) return;
  const previous = await newestWhere(db, message, (row) => standsAfter(toStoredMessage(message), row));
  if (previous) await db.messages.update(previous.messageId, { hasGapAfter: true });
}

/** Replies have no part in it: a thread shows whatever is held of it. */
function isFromBefore(record: RelayJson, last: LastMessage): boolean {
  if (isThreadReply(record)) return false;
  return quoteOf(record).quoteType === QuoteType.edited || record.createAt < (last.createAt ?? 0) - MOST_CLOCK_ERROR_MS;
}

/** Among the messages beside which the record is stored. */
function newestWhere(db: AppDatabase, record: RelayJson, test: (row: RelayJson) => boolean): Promise<RelayJson | undefined> {
  return bySortingId(db.messages, messageRange(sortingBase(record)))
    .reverse()
    .filter(test)
    .first();
}

import {
  generateMessageOrderId,
  isThreadReply,
  isTombstone,
  MessageContentType,
  orderIdBehind,
  placedSequenceId,
  type RelayJson,
  sortingBase,
} from '@core/records';
import type { AppDatabase } from './app-database';
import { MOST_CLOCK_ERROR_MS, heldSince, markGapAfter } from './message-places';

interface Seen {
  id: string;
  conversationId: string;
  /** The messages beside which it is shown have the same one. */
  key: string;
  orderId: string;
  /** Under which it stands. */
  sequenceId: number;
  ownSequenceId: number;
  createAt: number;
  /** An own message or an arrival, not from a page of the phone's history. */
  isLive: boolean;
  isDeleted: boolean;
  isEdited: boolean;
  isReply: boolean;
  /** A line that already stands behind its neighbours. Its time tells only when this device heard of the event. */
  isPlacedLine: boolean;
}

/**
 * For rows of the time when each sender's own count gave a message its place, and for those of a new device that came before
 * the phone's list of conversations. Those that sank below clearly older ones are lifted. Where a message from before this
 * device's time was stored alone, the gap behind it is marked. And the phone is asked once more for whatever it was said to lack.
 */
export function repairOrder(db: AppDatabase): Promise<{ moved: number; gaps: RelayJson[] }> {
  return db.transaction('rw', db.messages, db.conversations, db.versions, async () => {
    const messages = await seenMessages(db);
    const [sunk, alone] = [
      sunkMessages(messages),
      storedAlone(messages, await heldSince(db), await endingElsewhere(db, messages)),
    ];

    for (const { id, key, sequenceId, createAt } of sunk) {
      const orderId = generateMessageOrderId(sequenceId, createAt);
      await db.messages.update(id, { orderId, sortingId: `${key}_${orderId}` });
    }
    const gaps = await Promise.all(alone.map(({ id }) => markGapAfter(db, id)));
    const broken = new Set(alone.map(({ conversationId }) => conversationId));
    await db.conversations.toCollection().modify((conversation) => {
      delete conversation.olderMessageNotFound;
      if (broken.has(conversation.id)) delete conversation.oldestMsgSyncCompleted;
    });
    return { moved: sunk.length, gaps: gaps.filter((row) => !!row) };
  });
}

/**
 * For messages that one device sent in the same moment, while all of them were given the same place: a page that ended there hid
 * the others.
 */
export function separatePlaces(db: AppDatabase): Promise<number> {
  return db.transaction('rw', db.messages, async () => {
    const messages = (await seenMessages(db)).sort(
      (a, b) => compare(a.key, b.key) || compare(a.orderId, b.orderId) || a.ownSequenceId - b.ownSequenceId,
    );
    let moved = 0;
    let before: Seen | undefined;
    for (const message of messages) {
      if (before?.key === message.key && before.orderId >= message.orderId) {
        message.orderId = orderIdBehind({ sequenceId: 0 }, before);
        await db.messages.update(message.id, { orderId: message.orderId, sortingId: `${message.key}_${message.orderId}` });
        moved++;
      }
      before = message;
    }
    return moved;
  });
}

function compare(one: string, other: string): number {
  return Number(one > other) - Number(one < other);
}

/** For an empty store that is about to receive, and for one of the time before this was noted. */
export function noteHeldSince(db: AppDatabase): Promise<void> {
  return db.transaction('rw', db.messages, db.versions, async () => {
    const time = Math.min(firstArrival(await seenMessages(db)), Date.now());
    await db.versions.put({ id: 'heldSince', time });
  });
}

async function seenMessages(db: AppDatabase): Promise<Seen[]> {
  const messages: Seen[] = [];
  await db.messages
    .where('sortingId')
    .above('')
    .each((row) => void messages.push(seen(row)));
  return messages;
}

/** With the sequence id under which each belongs: that of the highest among those clearly written before it. */
function sunkMessages(messages: Seen[]): Seen[] {
  const byKey = new Map<string, Seen[]>(messages.map(({ key }) => [key, []]));
  for (const message of messages) byKey.get(message.key)!.push(message);

  const sunk: Seen[] = [];
  for (const neighbours of byKey.values()) {
    neighbours.sort((a, b) => a.createAt - b.createAt);
    let [earlier, highest] = [0, 0];
    for (const message of neighbours) {
      while (neighbours[earlier].createAt < message.createAt - MOST_CLOCK_ERROR_MS)
        highest = Math.max(highest, neighbours[earlier++].sequenceId);
      if (message.sequenceId < highest && !message.isPlacedLine) sunk.push({ ...message, sequenceId: highest });
    }
  }
  return sunk;
}

/** An edit brings a message from before, and an own "Message was deleted" counts as live, whatever its message was. */
function firstArrival(messages: Seen[]): number {
  const arrivals = messages.filter(({ isLive, isEdited, isDeleted }) => isLive && !isEdited && !isDeleted);
  return arrivals.reduce((first, { createAt }) => Math.min(first, createAt), Infinity);
}

/** The conversations whose last message is known but not stored. */
async function endingElsewhere(db: AppDatabase, messages: Seen[]): Promise<Set<string>> {
  const ids = new Set(messages.map(({ id }) => id));
  const ending = await db.conversations
    .filter(
      ({ lastMessageObj: last }) =>
        !!last?.messageId && last.contentType !== MessageContentType.reaction && !ids.has(last.messageId),
    )
    .primaryKeys();
  return new Set(ending);
}

/** Where the phone's history has brought the next message, it has brought all between them as well. */
function storedAlone(messages: Seen[], since: number, endingElsewhere: Set<string>): Seen[] {
  const isFromBefore = ({ createAt, isEdited }: Seen) =>
    createAt < since + (isEdited ? MOST_CLOCK_ERROR_MS : -MOST_CLOCK_ERROR_MS);
  const alone: Seen[] = [];
  let next: Seen | undefined;
  for (const message of messages.filter(({ isDeleted }) => !isDeleted).toReversed()) {
    if (!message.isLive || message.isReply || !isFromBefore(message)) next = message;
    else if (next?.key === message.key ? next.isLive : endingElsewhere.has(message.key)) alone.push(message);
  }
  return alone;
}

function seen(row: RelayJson): Seen {
  return {
    id: row.messageId,
    conversationId: row.conversationRefId,
    key: sortingBase(row),
    orderId: row.orderId ?? '',
    sequenceId: placedSequenceId(row),
    ownSequenceId: row.sequenceId,
    createAt: row.createAt,
    isLive: !row.isSynced,
    isDeleted: isTombstone(row),
    isEdited: !!row.isEdited,
    isReply: isThreadReply(row),
    isPlacedLine: !row.from && row.orderId !== generateMessageOrderId(row.sequenceId, row.createAt),
  };
}

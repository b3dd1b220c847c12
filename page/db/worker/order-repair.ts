import { generateMessageOrderId, isThreadReply, isTombstone, placedSequenceId, type RelayJson, sortingBase } from '@core/records';
import type { AppDatabase } from './app-database';
import { MOST_CLOCK_ERROR_MS } from './message-places';

interface Seen {
  id: string;
  conversationId: string;
  /** The messages beside which it is shown have the same one. */
  key: string;
  sequenceId: number;
  createAt: number;
  /** An own message or an arrival, not from a page of the phone's history. */
  isLive: boolean;
  isDeleted: boolean;
  isEdited: boolean;
  isReply: boolean;
}

/**
 * For rows of the time when each sender's own count gave a message its place, and for those of a new device that came before
 * the phone's list of conversations. Those that sank below clearly older ones are lifted. Where an old message was stored for
 * its edit alone, the gap behind it is marked. And the phone is asked once more for whatever it was said to lack.
 */
export function repairOrder(db: AppDatabase): Promise<{ moved: number; gaps: number }> {
  return db.transaction('rw', db.messages, db.conversations, async () => {
    const messages: Seen[] = [];
    await db.messages
      .where('sortingId')
      .above('')
      .each((row) => void messages.push(seen(row)));
    const [sunk, alone] = [sunkMessages(messages), storedForTheirEdit(messages)];

    for (const { id, key, sequenceId, createAt } of sunk) {
      const orderId = generateMessageOrderId(sequenceId, createAt);
      await db.messages.update(id, { orderId, sortingId: `${key}_${orderId}` });
    }
    for (const { id } of alone) await db.messages.update(id, { hasGapAfter: true });
    const broken = new Set(alone.map(({ conversationId }) => conversationId));
    await db.conversations.toCollection().modify((conversation) => {
      delete conversation.olderMessageNotFound;
      if (broken.has(conversation.id)) delete conversation.oldestMsgSyncCompleted;
    });
    return { moved: sunk.length, gaps: alone.length };
  });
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
      if (message.sequenceId < highest) sunk.push({ ...message, sequenceId: highest });
    }
  }
  return sunk;
}

/**
 * Whatever came by itself was written after this device had signed in; only an edit brings a message from before. Where the
 * phone's history has brought the next message, it has brought all between them as well.
 */
function storedForTheirEdit(messages: Seen[]): Seen[] {
  // An own "Message was deleted" counts as live, whatever its message was.
  const kept = messages.filter(({ isDeleted }) => !isDeleted);
  const arrivals = kept.filter(({ isLive, isEdited }) => isLive && !isEdited);
  const signedInAt = arrivals.reduce((first, { createAt }) => Math.min(first, createAt), Infinity);
  if (signedInAt === Infinity) return [];
  const isOldEdit = ({ isLive, isEdited, isReply, createAt }: Seen) =>
    isLive && isEdited && !isReply && createAt < signedInAt - MOST_CLOCK_ERROR_MS;

  const alone: Seen[] = [];
  let next: Seen | undefined;
  for (const message of kept.toReversed()) {
    if (!isOldEdit(message)) next = message;
    else if (next?.key !== message.key || next.isLive) alone.push(message);
  }
  return alone;
}

function seen(row: RelayJson): Seen {
  return {
    id: row.messageId,
    conversationId: row.conversationRefId,
    key: sortingBase(row),
    sequenceId: placedSequenceId(row),
    createAt: row.createAt,
    isLive: !row.isSynced,
    isDeleted: isTombstone(row),
    isEdited: !!row.isEdited,
    isReply: isThreadReply(row),
  };
}

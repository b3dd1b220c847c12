/*
 * Each function only describes an index range as a Dexie collection; nothing is read until the
 * caller ends the chain, so one range can serve to list, reverse or delete.
 */
import { type Collection, Dexie, type Table } from 'dexie';
import type { KeyRange } from '../stores';

export function bySortingId<Row>(table: Table<Row, string>, { lowerBound, upperBound }: KeyRange): Collection<Row, string> {
  // Lower end included, upper end left out, as `newestBeside` tests the rows in hand.
  return table.where('sortingId').between(lowerBound, upperBound, true, false);
}

/** Leaves out empty prefixes, which every key would match. */
export function byPrefixes<Row>(table: Table<Row, string>, index: string, prefixes: readonly string[]): Collection<Row, string> {
  // With no prefix left, nothing matches.
  return table.where(index).startsWithAnyOf(prefixes.filter(Boolean));
}

/** A message's rows of every status, the two count rows included. */
export function statusesOfMessage<Row>(msgStatus: Table<Row, string>, messageId: string): Collection<Row, string> {
  // `between` leaves out its upper end by default: 3 still matches, 4 doesn't.
  return msgStatus.where('[messageId+messageStatus]').between([messageId, 0], [messageId, 4]);
}

export function statusesOfConversation<Row>(msgStatus: Table<Row, string>, conversationId: string): Collection<Row, string> {
  // A shorter array sorts before the longer ones it begins, so this spans every user and status.
  return msgStatus.where('[conversationRefId+userId+messageStatus]').between([conversationId], [conversationId, Dexie.maxKey]);
}

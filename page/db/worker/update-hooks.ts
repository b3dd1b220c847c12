import { isTombstone, joinedNote, MessageContentType, QuoteType, type ReactionRecord, type RelayJson } from '@core/records';
import type { Rows } from '../stores';

/** What is stored when a write meets a row of the same key. Stores without a hook take the write as it is. */
export const UPDATE_HOOKS: { [Name in keyof Rows]?: (stored: Rows[Name], written: Rows[Name]) => Rows[Name] } = {
  messages: mergeMessage,
  reactions: mergeReaction,
};

/** The store keeps its own message: the other one is older and brings no lower sequence id. But a deletion is final, whatever its time. */
function isStaleMessage(stored: RelayJson, written: RelayJson): boolean {
  if (isTombstone(stored) !== isTombstone(written)) return isTombstone(stored);
  // NaN makes every comparison with a missing value false.
  const storedTime = stored.modifyAt ?? NaN;
  const storedSequence = stored.sequenceId ?? NaN;
  const time = written.modifyAt || storedTime;
  return !(time >= storedTime || time < 0 || (written.sequenceId || storedSequence) < storedSequence);
}

/**
 * A sequence id only ever falls, a stored thumbnail stays marked present until its address changes, and what is marked about
 * a message's place stays until it is taken back. Of a note, all versions count.
 */
export function mergeMessage(stored: RelayJson, written: RelayJson): RelayJson {
  const kept = isTombstone(stored) ? { ...stored } : refuse(stored, written);
  const merged = isStaleMessage(stored, written) ? kept : { ...written };
  if (stored.isThumbExists && firstThumbUrl(stored) === firstThumbUrl(written)) merged.isThumbExists = true;
  if (stored.sequenceId && written.sequenceId) merged.sequenceId = Math.min(stored.sequenceId, written.sequenceId);
  for (const mark of ['hasGapAfter', 'isOnItsWay', 'isSynced'] as const) {
    const value = written[mark] ?? stored[mark];
    if (value !== undefined) merged[mark] = value;
  }
  return isNote(stored) && isNote(merged) ? { ...merged, ...joinedNote(stored, written) } : merged;
}

export function isNote(message: RelayJson): boolean {
  return message.contentType === MessageContentType.note && !isTombstone(message);
}

function firstThumbUrl(message: RelayJson): string {
  return message.thumbUrls?.[0] ?? '';
}

/** Only the reaction message that made a live reaction can take it back. */
function mergeReaction(stored: ReactionRecord, written: ReactionRecord): ReactionRecord {
  const isRemoval = stored.type === QuoteType.replied && written.type === QuoteType.deleted;
  const isByAnotherMessage = written.messageId !== undefined && written.messageId !== stored.messageId;
  return isRemoval && isByAnotherMessage ? refuse(stored, written) : written;
}

/** A refused write still adds the fields that the stored row lacks. */
function refuse<Row>(stored: Row, written: Row): Row {
  return { ...written, ...stored };
}

/** What may not be done to a message where it stands. */
import { environment } from '@core/environment';
import { normalizeContentType } from '@core/messages/content-json';
import { isTombstone, isUploadUnfinished, MessageContentType, type RelayJson } from '@core/records';

/** What the rules ask about a column. */
export interface ColumnFacts {
  isGroup: boolean;
  /** The user has left the group or blocked the peer, or the peer's account is gone. */
  isCutOff: boolean;
  isRestrictedGroup: boolean;
  /** The build has the information dialog, and the members send the receipts that it lists. */
  hasMessageInfo: boolean;
  /** The build lets new notes be written. */
  hasNoteEntry: boolean;
}

/** Hides the whole hover bar. All that is left to ask about a deleted message is its receipts. */
export function shouldDisableContextMenu(message: RelayJson, column: ColumnFacts): boolean {
  const type = normalizeContentType(message.contentType);
  if (type === MessageContentType.systemMessage || type === MessageContentType.call) return true;
  return isTombstone(message) && !(column.isGroup && column.hasMessageInfo);
}

export function shouldDisableContextMenuEmoji(message: RelayJson, column: ColumnFacts): boolean {
  return isTombstone(message) || isUploadUnfinished(message) || column.isCutOff;
}

export function shouldDisableReply(message: RelayJson, column: ColumnFacts): boolean {
  return shouldDisableContextMenuEmoji(message, column) || column.isRestrictedGroup;
}

/** Threads stay open to all, also where only admins may write. */
export function shouldDisableReplyInThread(message: RelayJson, isShownRoot: boolean, column: ColumnFacts): boolean {
  return isShownRoot || shouldDisableContextMenuEmoji(message, column);
}

export function canShowDragForwardHandle(message: RelayJson, column: ColumnFacts): boolean {
  if (environment.hiddenFeature || column.isCutOff) return false;
  return !isTombstone(message) && !shouldDisableContextMenu(message, column);
}

export function shouldDisableMessageInfo(message: RelayJson, isOwn: boolean, column: ColumnFacts): boolean {
  return !column.hasMessageInfo || message.contentType === MessageContentType.call || !(isOwn || column.isGroup);
}

/** Which entries the menu of a message has. */
import { type ColumnFacts, shouldDisableMessageInfo } from '@chat-thread/core';
import { addressOf } from '@core/files/attachment-transfer';
import { normalizeContentType } from '@core/messages/content-json';
import {
  contentOf,
  isTombstone,
  isUploadUnfinished,
  MediaType,
  MessageContentType as Type,
  quoteOf,
  type RelayJson,
} from '@core/records';
import { AppUtils } from '@core/utils';

/** By id, in the order in which they are shown. */
export const MessageContextMenuOptions = {
  copy: 'Copy',
  selectedCopy: 'Copy selection',
  copyWeblink: 'Copy link',
  forward: 'Forward',
  download: 'Download',
  showInFinder: 'Show in Finder',
  edit: 'Edit',
  info: 'Message info',
  markAsUnread: 'Mark as unread',
  goToSource: 'View original',
  createNote: 'Add to note',
  delete: 'Delete',
} as const;

export type MenuOptionId = keyof typeof MessageContextMenuOptions;

export interface MenuFacts extends ColumnFacts {
  isOwn: boolean;
  /** The user is the group's owner or one of its admins. */
  isAdmin: boolean;
  /** The message is attached to the note whose thread the column shows. */
  isNoteAttachment: boolean;
  /** This is the one message of its conversation that is marked as unread. */
  isMarkedUnread: boolean;
  /** It is the root of the thread that the column shows. */
  isShownRoot: boolean;
  /** Some of the message's text is selected. */
  hasSelection: boolean;
  /** The message's file was saved, and it is known where. */
  isDownloaded: boolean;
}

const EDITABLE: (Type | null)[] = [
  Type.text,
  Type.webLink,
  Type.image,
  Type.camera,
  Type.giphy,
  Type.video,
  Type.audio,
  Type.file,
];

/** Empty for a message that has no menu. */
export function buildContextMenuForMessage(message: RelayJson, facts: MenuFacts): MenuOptionId[] {
  const { isOwn, isCutOff } = facts;
  const type = normalizeContentType(message.contentType);
  const hasInfo = !shouldDisableMessageInfo(message, isOwn, facts);
  if (type === Type.systemMessage || (type === Type.call && isOwn)) return [];
  if (isTombstone(message)) return hasInfo ? ['info'] : [];
  if (isOwn && isUploadUnfinished(message)) return ['delete'];

  const isOffered: Record<MenuOptionId, boolean> = {
    copy: !!message.msg && type !== Type.call,
    selectedCopy: facts.hasSelection,
    copyWeblink: type === Type.webLink && !!contentOf(message).url,
    forward: type !== Type.call,
    download: hasFile(message) && !message.errorOccured,
    showInFinder: hasFile(message) && facts.isDownloaded,
    edit: isOwn && EDITABLE.includes(type) && !isCutOff && !facts.isRestrictedGroup,
    info: hasInfo,
    markAsUnread: !isOwn && type !== Type.call && !isCutOff && !facts.isMarkedUnread && !facts.isShownRoot,
    goToSource: !!quoteOf(message).forwardedSourceMessageId,
    createNote: facts.hasNoteEntry && type !== Type.call,
    delete: (isOwn || facts.isAdmin || type === Type.note || facts.isNoteAttachment) && !isCutOff,
  };
  return (Object.keys(MessageContextMenuOptions) as MenuOptionId[]).filter((id) => isOffered[id]);
}

export function labelOf(id: MenuOptionId, { isDownloaded }: MenuFacts): string {
  if (id === 'download' && isDownloaded) return 'Download again';
  if (id !== 'showInFinder' || AppUtils.isMacPlatform()) return MessageContextMenuOptions[id];
  return AppUtils.isWindowsPlatform() ? 'Show in File Explorer' : 'Show in Folder';
}

/** Whether there is something to save. */
export function hasFile(message: RelayJson): boolean {
  return message.contentType !== Type.note && !!addressOf(message, MediaType.content);
}

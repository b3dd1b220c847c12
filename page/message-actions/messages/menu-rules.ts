/** The menu of a message. A new entry is one record here: its label, when it is offered, and what it does. */
import type { ComposerSession } from '@chat-thread/composer';
import { type ColumnFacts, type ReadReceipts, shouldDisableMessageInfo } from '@chat-thread/core';
import type { ThreadNavigation } from '@chat-thread/navigation';
import type { MediaHydration } from '@chat-thread/render';
import { normalizeContentType } from '@core/messages/content-json';
import { messageKindOf } from '@core/messages/message-kinds';
import {
  addressOf,
  contentOf,
  isTombstone,
  isUploadUnfinished,
  MediaType,
  MessageContentType as Type,
  quoteOf,
  type RelayJson,
} from '@core/records';
import { isMacPlatform, isWindowsPlatform } from '@core/device/platform';
import type { UserState } from '@core/state/user-state';
import { copyMessage } from '@ui/markdown/message-clipboard';
import type { MessageDeletion } from './message-deletion';
import type { MessageOpeners } from './message-openers';

/** What the entries work with. */
export interface MenuServices {
  deletion: MessageDeletion;
  hydration: MediaHydration;
  navigation: ThreadNavigation;
  openers: MessageOpeners;
  receipts: ReadReceipts;
  session: ComposerSession;
  users: UserState;
}

export interface MenuEntry {
  label: string;
  isOffered: boolean;
  /** Takes the message as it is when the entry is chosen. */
  run: (message: RelayJson) => unknown;
  /** Takes the message away. */
  danger?: boolean;
  /** The arrow keys go on from the message; after all others the keyboard returns to the composer. */
  keepsSelection?: boolean;
}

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
  /** What is selected of the message's text. */
  selectedText: string;
  /** The message's file was saved, and it is known where. */
  isDownloaded: boolean;
  /** The message's file could not be loaded, and is not being tried again. */
  hasFailed: boolean;
}

/** Those that are offered, in the order in which they are shown. */
export function buildContextMenuForMessage(message: RelayJson, facts: MenuFacts, on: MenuServices): MenuEntry[] {
  const { isOwn, isCutOff, isDownloaded, selectedText } = facts;
  const type = normalizeContentType(message.contentType);
  const isCall = type === Type.call;
  const info: MenuEntry = {
    label: 'Message info',
    isOffered: !shouldDisableMessageInfo(message, isOwn, facts),
    run: (latest) => on.openers.openMessageInfo(latest),
  };
  const deletion: MenuEntry = {
    label: 'Delete',
    isOffered: (isOwn || facts.isAdmin || type === Type.note || facts.isNoteAttachment) && !isCutOff,
    run: (latest) => on.deletion.deleteMessage(latest),
    danger: true,
    keepsSelection: true,
  };
  if (type === Type.systemMessage || (isCall && isOwn)) return [];
  if (isTombstone(message)) return offered([info]);
  if (isOwn && isUploadUnfinished(message)) return [deletion];
  return offered([
    {
      label: 'Copy',
      isOffered: !!message.msg && !isCall,
      run: (latest) => copyMessage(latest.msg, (id) => on.users.getMentionName(id, latest.mentionUsers)),
      keepsSelection: true,
    },
    { label: 'Copy selection', isOffered: !!selectedText, run: () => copy(selectedText) },
    {
      label: 'Copy link',
      isOffered: type === Type.webLink && !!contentOf(message).url,
      run: (latest) => copy(contentOf(latest).url ?? ''),
    },
    { label: 'Forward', isOffered: !isCall, run: (latest) => on.openers.shareMediaFilesHandler(latest, 'forward') },
    {
      label: isDownloaded ? 'Download again' : 'Download',
      isOffered: hasFile(message) && !facts.hasFailed,
      run: (latest) => on.hydration.downloadFileToDirectory(latest),
    },
    {
      label: showInFolderLabel(),
      isOffered: hasFile(message) && isDownloaded,
      run: (latest) => on.hydration.showDownloadedMessageInFolder(latest),
    },
    {
      label: 'Edit',
      isOffered: isOwn && !!messageKindOf(message).isEditable && !isCutOff && !facts.isRestrictedGroup,
      run: (latest) => on.session.handleEditOptionSelection(latest),
    },
    info,
    {
      label: 'Mark as unread',
      isOffered: !isOwn && !isCall && !isCutOff && !facts.isMarkedUnread && !facts.isShownRoot,
      run: (latest) => on.receipts.markAsUnreadMessage(latest),
    },
    {
      label: 'View original',
      isOffered: !!quoteOf(message).forwardedSourceMessageId,
      run: (latest) => on.navigation.goToMessage(quoteOf(latest).forwardedSourceMessageId ?? '', latest),
    },
    { label: 'Add to note', isOffered: facts.hasNoteEntry && !isCall, run: (latest) => on.openers.onAddNoteClick(latest) },
    deletion,
  ]);
}

function offered(entries: MenuEntry[]): MenuEntry[] {
  return entries.filter(({ isOffered }) => isOffered);
}

function copy(text: string): Promise<void> {
  return navigator.clipboard.writeText(text);
}

function showInFolderLabel(): string {
  if (isMacPlatform()) return 'Show in Finder';
  return isWindowsPlatform() ? 'Show in File Explorer' : 'Show in Folder';
}

/** Whether there is something to save. */
export function hasFile(message: RelayJson): boolean {
  return message.contentType !== Type.note && !!addressOf(message, MediaType.content);
}

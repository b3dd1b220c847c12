import { DropActions } from '@message-actions/drag-forward';
import {
  DragSelection,
  DropTargets,
  MessageActions,
  MessageDeletion,
  MessageDrag,
  MessageMenu,
  MessageOpeners,
  MessagePopovers,
  MessageReactions,
} from '@message-actions/messages';
import { HeaderItems } from './column-header/header-items';
import {
  ComposerAttachments,
  ComposerDrafts,
  ComposerEditor,
  ComposerSession,
  ComposerState,
  LinkPreview,
  MessageSender,
  NoteSender,
} from './composer';
import {
  ChangeQueue,
  ChatThreadState,
  ColumnConversation,
  ColumnOutputs,
  ColumnScroll,
  LatestMessages,
  MessageHighlights,
  MessagePaging,
  MessageStatusDisplay,
  MessageWalk,
  MessageWindow,
  PhoneHistory,
  Presence,
  ReadReceipts,
  UnreadDivider,
} from './core';
import {
  ColumnPreferences,
  FetchAndScroll,
  MessageJump,
  OpeningScroll,
  ThreadLayout,
  ThreadNavigation,
  ThreadReplies,
  ThreadReturn,
} from './navigation';
import { MediaHydration, MessageResponses } from './render';

/** Each column has its own set of these. A feature injects only those that stand before it. */
export const COLUMN_FEATURES = [
  ChatThreadState,
  ColumnOutputs,
  MessageWindow,
  ColumnConversation,
  Presence,
  MessageHighlights,
  ColumnScroll,
  MessageWalk,
  UnreadDivider,
  MessageStatusDisplay,
  ReadReceipts,
  MessagePaging,
  PhoneHistory,
  LatestMessages,
  ChangeQueue,

  MessageResponses,
  MediaHydration,

  ComposerState,
  ComposerEditor,
  LinkPreview,
  ComposerAttachments,
  ComposerDrafts,
  ComposerSession,
  MessageSender,
  NoteSender,

  ColumnPreferences,
  ThreadReplies,
  ThreadLayout,
  MessageJump,
  OpeningScroll,
  FetchAndScroll,
  ThreadNavigation,
  ThreadReturn,

  MessagePopovers,
  MessageReactions,
  MessageDeletion,
  DragSelection,
  MessageOpeners,
  MessageMenu,
  DropActions,
  DropTargets,
  MessageDrag,
  MessageActions,

  HeaderItems,
];

import type { Conversation } from '../conversations/conversation';
import type { RelayJson } from '../records';

/** What a conversation's column can show. */
export enum ColumnType {
  Conversation,
  GroupInfo,
  ThreadList,
}

export enum SpecialColumnId {
  HIDDEN_CHATS = 'HIDDEN_CHATS',
  ALL_THREADS = 'ALL_THREADS',
}

export interface ConversationRequest {
  conversation: Conversation;
}

export interface GroupInfoRequest {
  /** The group or contact whose information is shown. */
  selectedConversationThreadInfo: { id: string; conversationRefId?: string | null };
}

export interface ThreadRequest {
  /** The thread's root. */
  currentSelectedMessage: RelayJson;
}

export interface ThreadListRequest {
  openedConversation: Conversation;
}

/** What to open. The first of these keys that is present decides. */
export type ColumnOpenRequest =
  ConversationRequest | GroupInfoRequest | ThreadListRequest | { openHiddenChats: true } | { openAllThreadAndNotes: true };

/** A hidden content keeps its view, and with it scroll place, draft and selection. */
type Content<Fields = unknown> = Readonly<Fields & { isHidden: boolean }>;

export interface ColumnContents {
  readonly conversationInfo?: Content<{ conversation: Conversation }>;
  readonly groupInfo?: Content<GroupInfoRequest>;
  readonly threadInfo?: Content<ThreadRequest>;
  readonly threadListInfo?: Content<ThreadListRequest>;
  readonly hiddenChats?: Content;
  readonly allThreadAndNotes?: Content;
}

export type ContentName = keyof ColumnContents;

/** One column of the chat area. It is never changed in place. */
export interface ChatColumn extends ColumnContents {
  /** Stays when another conversation takes the column over. */
  readonly id: string;
  /** What callers name the column by: a conversation id, a `SpecialColumnId` or a `dockedThreadColumnId`. */
  readonly key: string;
  readonly nonConversationColumn: boolean;
  readonly pinned: boolean;
  readonly isDisabled: boolean;
}

export const SIDE_PANELS = ['groupInfo', 'threadListInfo'] as const;
const CONTENT_NAMES = ['conversationInfo', ...SIDE_PANELS, 'threadInfo', 'hiddenChats', 'allThreadAndNotes'] as const;

const CONTENT_OF_TYPE: Record<ColumnType, ContentName> = {
  [ColumnType.Conversation]: 'conversationInfo',
  [ColumnType.GroupInfo]: 'groupInfo',
  [ColumnType.ThreadList]: 'threadListInfo',
};
const NO_SIDE_PANELS = { groupInfo: undefined, threadListInfo: undefined };
const SHOWN = { isHidden: false };

export function dockedThreadColumnId(conversationId: string, rootMessageId: string): string {
  return `thread-docked-${conversationId}-${rootMessageId}`;
}

export function newColumn(key: string): ChatColumn {
  return { id: crypto.randomUUID(), key, nonConversationColumn: false, pinned: false, isDisabled: false };
}

/** The column with nothing in it, under another key and in its old place. */
export function emptied({ id, isDisabled }: ChatColumn, key: string): ChatColumn {
  return { ...newColumn(key), id, isDisabled };
}

export function shows(column: ChatColumn, ...names: readonly ContentName[]): boolean {
  return names.some((name) => column[name]?.isHidden === false);
}

export function isColumnVisible(column: ChatColumn): boolean {
  return shows(column, ...CONTENT_NAMES);
}

/** The key of the column that a request goes to. */
export function targetOf(request: ColumnOpenRequest): string {
  if ('conversation' in request) return request.conversation.id;
  if ('selectedConversationThreadInfo' in request) {
    const { conversationRefId, id } = request.selectedConversationThreadInfo;
    return conversationRefId || id;
  }
  if ('openedConversation' in request) return request.openedConversation.id;
  return 'openHiddenChats' in request ? SpecialColumnId.HIDDEN_CHATS : SpecialColumnId.ALL_THREADS;
}

/** The column with the requested content in it. A conversation that is opened again drops its side panels. */
export function filled(column: ChatColumn, request: ColumnOpenRequest): ChatColumn {
  if ('conversation' in request) {
    return { ...column, ...(column.conversationInfo && NO_SIDE_PANELS), conversationInfo: { ...request, ...SHOWN } };
  }
  if ('selectedConversationThreadInfo' in request) return { ...column, groupInfo: { ...request, ...SHOWN } };
  if ('openedConversation' in request) return { ...column, threadListInfo: { ...request, ...SHOWN } };
  return { ...column, nonConversationColumn: true, ['openHiddenChats' in request ? 'hiddenChats' : 'allThreadAndNotes']: SHOWN };
}

/** The column showing one of its conversation and side panels, and hiding the others. */
export function showingOnly(column: ChatColumn, type: ColumnType): ChatColumn {
  return (['conversationInfo', ...SIDE_PANELS] as const).reduce(
    (result, name) => withHidden(result, name, name !== CONTENT_OF_TYPE[type]),
    column,
  );
}

export function withHidden(column: ChatColumn, name: ContentName, isHidden: boolean): ChatColumn {
  const content = column[name];
  return !content || content.isHidden === isHidden ? column : { ...column, [name]: { ...content, isHidden } };
}

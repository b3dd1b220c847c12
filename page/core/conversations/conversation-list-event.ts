import type { Conversation } from './conversation';

/** For services that act on a change. Views need none of these: the list and its conversations are tracked as signals. */
export interface ConversationListEvent {
  type: ConversationListChangeEvent;
  data: Conversation;
}

export enum ConversationListChangeEvent {
  ApplySort = 0,
  Archived = 1,
  BadgeCount = 2,
  /** `hasLeftGroup` changed, either way. */
  LeftGroup = 3,
  Added = 4,
  Deleted = 6,
  AddedContactIntoConversation = 7,
  LastMessageUpdated = 10,
}

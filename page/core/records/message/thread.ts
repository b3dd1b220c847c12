import type { RelayJson } from './message';

/** A reply thread, under the id of its root message. */
export interface ThreadRecord {
  id: string;
  type: 'thread';
  conversationRefId: string;
  name?: string;
  threadTitle?: string;
  threadAvatar?: string;
  lastMessage?: string;
  lastMessageId?: string;
  lastMessageObj?: RelayJson;
  lastMsgUpdateTime?: number;
  createdAt?: number;
  modifiedAt?: number;
  /** At least one reply that is not a reaction. */
  hasReplies?: boolean;
  muted?: boolean;
  pinned?: boolean;
  pinnedAt?: number | null;
  /** 0 in the store; the live count comes from the receipts. */
  unreadCount?: number;
  ownerId?: string;
  members?: string[];
  archived?: boolean;
  deleted?: boolean;
  isTranslationEnabled?: boolean;
  backgroundPhoto?: string | null;
  /** The root message; absent while it is not stored here. */
  threadInfo?: RelayJson | null;
  threadPreferencesFetched?: boolean;
  sortingId?: string;
}

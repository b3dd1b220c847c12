import type { RelayJson } from './message';

/** A reply thread, under the id of its root message. */
export interface ThreadRecord {
  id: string;
  type: 'thread';
  conversationRefId: string;
  /** What its replies say of a root that is not stored here, or that it was deleted. */
  threadTitle?: string;
  threadAvatar?: string;
  lastMessageId?: string;
  lastMessageObj?: RelayJson;
  lastMsgUpdateTime?: number;
  modifiedAt?: number;
  /** At least one reply that is not a reaction; or it is pinned, and listed all the same. */
  hasReplies?: boolean;
  muted?: boolean;
  pinned?: boolean;
  /** Not stored: it comes from the receipts. */
  unreadCount?: number;
  /** The root message; absent while it is not stored here, null once it was deleted. */
  threadInfo?: RelayJson | null;
  threadPreferencesFetched?: boolean;
  sortingId?: string;
}

/** A root that is not stored here has no sender, and is no more than its id and what its replies said of it. */
export function rootOfThread(
  thread: Pick<ThreadRecord, 'id' | 'conversationRefId' | 'threadInfo' | 'threadTitle' | 'threadAvatar'>,
): RelayJson {
  const { id: messageId, conversationRefId, threadInfo, threadTitle, threadAvatar } = thread;
  return threadInfo ?? ({ messageId, conversationRefId, threadTitle, threadAvatar } as RelayJson);
}

import type { MessagePayloadType, MessageStatus } from './message';

/** One device's receipt for one message. */
export interface AckPayload {
  type: MessagePayloadType.ackDeliver | MessagePayloadType.ackRead;
  messageId: string;
  from: string;
  fromLinkId?: string;
  msgOriginator: string;
  msgOriginatorLinkId?: string;
  /** Empty for a one-to-one message. */
  groupId: string;
  threadId?: string | null;
  messageThreadId?: string | null;
  sequenceId: number;
  /** Only on the local receipt that marks a message unread, which is never published. */
  markAsUnread?: boolean;
}

/** The back end's count of people for one message. */
export interface AckAggregate {
  message_id: string;
  read: number;
  /** Received and not read. */
  delivered: number;
}

/** How far one person has come with one message. Counts from the back end take a name in place of the link id. */
export interface MessageStatusRecord {
  id: string;
  messageId: string;
  /** The person's link id, like `userLinkId`. */
  userId: string;
  userLinkId: string;
  messageStatus: MessageStatus;
  conversationRefId: string;
  sequenceId: number | null;
  modifyAt: number;
  threadId: string | null;
  messageThreadId: string | null;
  count: number;
}

export const READ_COUNT = 'read_count';
export const DELIVERED_COUNT = 'delivered_count';

export function createMessageStatusRecord(
  messageId: string,
  linkId: string,
  messageStatus: MessageStatus,
  conversationRefId: string,
  sequenceId: number | null,
  threadId: string | null = null,
  count = 1,
): MessageStatusRecord {
  return {
    id: `${messageId}_${linkId}`,
    messageId,
    userId: linkId,
    userLinkId: linkId,
    messageStatus,
    conversationRefId,
    sequenceId,
    modifyAt: Date.now(),
    threadId,
    messageThreadId: threadId,
    count,
  };
}

/** The keys by which messages, conversations and threads are ordered. All of them compare as text. */
import { MessageLayout, type RelayJson } from './message';

type Placed = Pick<RelayJson, 'threadId' | 'orderId'> & { messageId?: string; id?: string; conversationRefId?: string };
/** A message in a thread: `threadId` is its root's. */
export type Reply = RelayJson & { threadId: string };
type Ranked = { pinned?: boolean | null; lastMsgUpdateTime?: number; modifiedAt?: number };

export function generateMessageOrderId(sequenceId: number, createAt: number): string {
  return `${String(sequenceId).padStart(16, '0')}_${String(createAt).padStart(16, '0')}`;
}

/** Replies lie under their root's id, everything else under the conversation's. */
export function generateMessageSortingId(message: Placed): string {
  return `${sortingBase(message)}_${message.orderId}`;
}

/** The key that the message gets when its sequence id is replaced. */
export function generateMessageSortingIdForUpdate(message: Placed & { createAt: number }, sequenceId: number): string {
  return `${sortingBase(message)}_${generateMessageOrderId(sequenceId, message.createAt)}`;
}

export function generateConversationSortingId(conversation: Ranked & { id: string }): string {
  return `${rank(conversation)}_${conversation.id}`;
}

export function generateThreadSortingId(thread: Ranked & { conversationRefId: string }): string {
  return `${thread.conversationRefId}-${rank(thread)}`;
}

/** A thread's root may carry its own id as `threadId`; that does not make it a reply. */
export function isThreadReply<M extends Placed>(message: M): message is M & { threadId: string } {
  return !!message.threadId && message.threadId !== (message.messageId ?? message.id);
}

/** Attached to a thread's root: it lies among the replies, but is shown apart from them. */
export function isThreadAttachmentMessage(message: Placed & Pick<RelayJson, 'layout'>): boolean {
  return message.layout === MessageLayout.note && isThreadReply(message);
}

function sortingBase(message: Placed): string {
  return (isThreadReply(message) ? message.threadId : message.conversationRefId) || 'null';
}

function rank({ pinned, lastMsgUpdateTime, modifiedAt }: Ranked): string {
  return `${pinned === true ? 1 : 0}-${lastMsgUpdateTime || 0}-${modifiedAt || 0}`;
}

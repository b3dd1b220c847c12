/** The keys by which messages, conversations and threads are ordered. All of them compare as text. */
import { MessageContentType, MessageLayout, type RelayJson } from './message';

type Placed = Pick<RelayJson, 'threadId' | 'orderId'> & { messageId?: string; id?: string; conversationRefId?: string };
type Written = Partial<Pick<RelayJson, 'orderId' | 'sequenceId' | 'createAt' | 'from' | 'contentType' | 'isEntry'>>;
/** A message in a thread: `threadId` is its root's. */
export type Reply = RelayJson & { threadId: string };
type Ranked = { pinned?: boolean | null; lastMsgUpdateTime?: number; modifiedAt?: number };

export function generateMessageOrderId(sequenceId: number, createAt: number): string {
  return `${String(sequenceId).padStart(16, '0')}_${String(createAt).padStart(16, '0')}`;
}

/**
 * Whether a message that has no place yet stands after one that has. It does when its author had seen that one, since a
 * sequence id is higher than all that its device has seen. An author who hadn't, such as a newcomer to a group, counts from
 * anywhere, and then the later time decides. What one device sends in the same moment stands as it has counted it. A line stands
 * after all that is there, but the one about the own entry only after what is older.
 */
export function followsMessage(message: Written, placed: Written): boolean {
  const { sequenceId = 0, createAt = 0 } = message;
  if (isLine(message)) return !message.isEntry || createAt >= placedTime(placed);
  const isFromSameDevice = !!message.from && message.from === placed.from;
  return (
    sequenceId > placedSequenceId(placed) ||
    createAt > placedTime(placed) ||
    (isFromSameDevice && sequenceId > (placed.sequenceId ?? 0))
  );
}

/** The place of a message behind the newest one that it follows. Once given it stays, whatever comes later. */
export function orderIdBehind(message: Written, previous: Written | undefined): string {
  const { sequenceId = 0, createAt = 0 } = message;
  if (!previous) return generateMessageOrderId(sequenceId, createAt);
  // A line or a reaction takes no sequence id of its own, or what is written beside it would sink below it.
  const isRemark = isLine(message) || message.contentType === MessageContentType.reaction;
  const last = placedSequenceId(previous);
  if (sequenceId > last && !isRemark) return generateMessageOrderId(sequenceId, createAt);
  const next = placedTime(previous) + 1;
  // Close behind, so that whatever follows the one before a line follows the line, whenever this device heard of the event.
  return generateMessageOrderId(last, isLine(message) ? next : Math.max(createAt, next));
}

/** Whether the first one stands after the second in their conversation. */
export function standsAfter(message: Written, placed: Written): boolean {
  return message.orderId ? message.orderId > orderIdOf(placed) : followsMessage(message, placed);
}

/** The sequence id under which a message stands: its own, or that of an earlier message that its author hadn't seen. */
export function placedSequenceId(message: Written): number {
  return parseInt(orderIdOf(message), 10);
}

/** When the message was written or last changed. */
export function resolveMessageTimestamp({ createAt, modifyAt }: { createAt?: number; modifyAt?: number }): number {
  return Math.max(Number(createAt) || 0, Number(modifyAt) || 0);
}

function placedTime(message: Written): number {
  return Number(orderIdOf(message).split('_')[1]);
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

/** The key under which a message is stored, beside those that it is shown with. */
export function sortingBase(message: Placed): string {
  return (isThreadReply(message) ? message.threadId : message.conversationRefId) || 'null';
}

/** It tells of what has just happened, and each device writes its own. */
function isLine({ from }: Written): boolean {
  return from === '';
}

function orderIdOf({ orderId, sequenceId = 0, createAt = 0 }: Written): string {
  return orderId || generateMessageOrderId(sequenceId, createAt);
}

function rank({ pinned, lastMsgUpdateTime, modifiedAt }: Ranked): string {
  return `${pinned === true ? 1 : 0}-${lastMsgUpdateTime || 0}-${modifiedAt || 0}`;
}

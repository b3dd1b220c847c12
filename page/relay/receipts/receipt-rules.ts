/** What a receipt says, and what it changes. */
import {
  type AckPayload,
  type ConversationRecord,
  GroupCategory,
  isJson,
  isThreadReply,
  MessagePayloadType,
  quoteOf,
  QuoteType,
  type RelayJson,
} from '@core/records';
import { isId } from '../record-shape';
import type { MessageRef } from './message-receipts';

export interface Identity {
  userId: string;
  linkId: string;
}

/** A receipt whose two people are known. */
export type ResolvedReceipt = AckPayload & { fromLinkId: string; msgOriginatorLinkId: string };

export type ReceiptEffect = 'none' | 'delivered' | 'read' | 'receivedHere' | 'readByMe';

export function receiptEffect(receipt: ResolvedReceipt, me: Identity): ReceiptEffect {
  const isRead = receipt.type === MessagePayloadType.ackRead;
  if (receipt.fromLinkId !== me.linkId) {
    // The author is none of the message's recipients, whatever the author's devices report.
    if (receipt.fromLinkId === receipt.msgOriginatorLinkId) return 'none';
    return isRead ? 'read' : 'delivered';
  }
  if (isRead) return 'readByMe';
  return receipt.from === me.userId && receipt.msgOriginatorLinkId !== me.linkId ? 'receivedHere' : 'none';
}

export function refOfReceipt(receipt: ResolvedReceipt, me: Identity): MessageRef {
  const peer = receipt.fromLinkId === me.linkId ? receipt.msgOriginatorLinkId : receipt.fromLinkId;
  return refOf({
    messageId: receipt.messageId,
    conversationRefId: receipt.groupId || peer,
    threadId: receipt.threadId || receipt.messageThreadId,
    sequenceId: receipt.sequenceId,
  });
}

/** A `threadId` that names the message itself or its conversation means the main line. */
export function refOf(
  message: Pick<RelayJson, 'messageId' | 'conversationRefId' | 'threadId'> & { sequenceId?: number | null },
): MessageRef {
  const { messageId, conversationRefId, sequenceId } = message;
  const threadId = isThreadReply(message) && message.threadId !== conversationRefId ? message.threadId : null;
  return { messageId, conversationRefId, threadId, sequenceId: sequenceId ?? null };
}

export function constructAckPayloadForMessage(message: RelayJson, type: AckPayload['type'], me: Identity): AckPayload {
  const { threadId } = refOf(message);
  return {
    type,
    messageId: message.messageId,
    from: me.userId,
    fromLinkId: me.linkId,
    msgOriginator: message.from,
    msgOriginatorLinkId: message.fromLinkId,
    groupId: message.groupId || '',
    threadId,
    messageThreadId: threadId,
    sequenceId: message.sequenceId,
  };
}

/**
 * The back end can't see the edit of an encrypted message, and goes on counting those who read the old text. Its counts
 * then serve only where there are no others.
 */
export function isCountedByBackEnd(message: RelayJson, conversation: ConversationRecord | undefined): boolean {
  if (conversation?.ackEnabled === false || conversation?.groupCategory === GroupCategory.large) return true;
  return quoteOf(message).quoteType !== QuoteType.edited;
}

export function isAckPayload(payload: unknown): payload is AckPayload {
  if (!isJson(payload)) return false;
  const isOptionalId = (key: string) => (payload[key] ?? '') === '' || isId(payload[key]);
  return (
    (payload['type'] === MessagePayloadType.ackDeliver || payload['type'] === MessagePayloadType.ackRead) &&
    [payload['messageId'], payload['from']].every(isId) &&
    ['fromLinkId', 'msgOriginator', 'msgOriginatorLinkId', 'groupId', 'threadId', 'messageThreadId'].every(isOptionalId)
  );
}

import {
  generateMessageOrderId,
  MessageContentType,
  parseContentAndQuoteJson,
  quoteOf,
  QuoteType,
  type ReactionRecord,
  type RelayJson,
  withoutLocalFields,
} from '@core/records';

/** The reactions to one message. */
export interface ReactionSummary {
  /** The link ids of those who reacted, by emoji. */
  readonly usersReaction: ReadonlyMap<string, ReadonlySet<string>>;
  /** The id of the user's own reaction message, by emoji. */
  readonly myReaction: ReadonlyMap<string, string>;
}

export const NO_REACTIONS: ReactionSummary = { usersReaction: new Map(), myReaction: new Map() };

/** Nothing for a record that is no reaction, or that names no message, emoji or sender. */
export function reactionRowOf(record: RelayJson): ReactionRecord | undefined {
  const { quoteType: type, sourceMessageId: sourceMsgId, contentText } = quoteOf(record);
  if (record.contentType !== MessageContentType.reaction || (type !== QuoteType.replied && type !== QuoteType.deleted))
    return undefined;
  const text = type === QuoteType.replied ? record.msg : contentText;
  const { messageId, from: senderId, fromLinkId: senderLinkId, conversationRefId: conversationId } = record;
  if (!sourceMsgId || !text || !senderLinkId) return undefined;
  const reactionId = sourceMsgId + text + senderLinkId;
  return { messageId, sourceMsgId, type, text, senderId, senderLinkId, conversationId, reactionId, id: reactionId };
}

/** Takes back the reaction that was sent under `messageId`. */
export function removalOf(addition: RelayJson, messageId: string): RelayJson {
  const quoteJson = { ...quoteOf(addition), quoteType: QuoteType.deleted, deleteForMe: false };
  return { ...addition, messageId, msg: '', nopush: true, quoteJson };
}

/** Without a sorting id, so that it is on no page of its conversation. */
export function storedReactionOf(record: RelayJson): RelayJson {
  return {
    ...withoutLocalFields(parseContentAndQuoteJson(record)),
    orderId: generateMessageOrderId(record.sequenceId, record.createAt),
  };
}

export function withReaction(summary: ReactionSummary, row: ReactionRecord, ownLinkId: string): ReactionSummary {
  const stands = row.type === QuoteType.replied;
  const people = new Set(summary.usersReaction.get(row.text));
  const usersReaction = new Map(summary.usersReaction);
  const myReaction = new Map(summary.myReaction);

  if (stands) people.add(row.senderLinkId);
  else people.delete(row.senderLinkId);
  if (people.size > 0) usersReaction.set(row.text, people);
  else usersReaction.delete(row.text);
  if (row.senderLinkId === ownLinkId) {
    if (stands) myReaction.set(row.text, row.messageId);
    else myReaction.delete(row.text);
  }
  return { usersReaction, myReaction };
}

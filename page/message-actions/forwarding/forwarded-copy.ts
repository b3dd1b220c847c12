import { contentOf, MessageContentType, MessageStatus, quoteOf, QuoteType, type RelayJson, toRelayJson } from '@core/records';
import type { Origin } from '@relay/outgoing/outgoing-records';

/**
 * A new message for a conversation's main line, with the source's words and the addresses and key of its files. Nothing
 * tells of the thread that the source stood in. Mentions and the sender's name are added by the caller.
 */
export function forwardedCopyOf(source: RelayJson, origin: Origin, sequenceId: number, now: number): RelayJson {
  const quoteJson = { ...quoteOf(source), quoteType: QuoteType.forwarded, forwardedSourceMessageId: source.messageId };
  // A row from the phone's history may bear it, and the copy would be the user's order to empty the chat that it goes to.
  delete quoteJson.deleteChat;
  const copy: RelayJson = {
    ...toRelayJson(source),
    messageId: crypto.randomUUID(),
    messageStatus: MessageStatus.pending,
    sequenceId,
    createAt: now,
    modifyAt: now,
    quoteJson,
    threadId: null,
    messageThreadId: null,
    ...(source.rootThreadTitle && { rootThreadTitle: source.rootThreadTitle }),
    ...(source.contentType === MessageContentType.note && {
      contentJson: { ...contentOf(source), followers: [], includes: undefined, changes: undefined },
    }),
  };
  delete copy.groupId;
  delete copy.threadTitle;
  delete copy.threadAvatar;
  // A copy names its group by `groupId` alone.
  return { ...copy, ...origin, isGroup: undefined };
}

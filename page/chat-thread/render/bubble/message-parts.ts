import { isSingleEmoji, normalizeContentType } from '@core/messages/content-json';
import { MessageContentType, noteContentOf, quoteOf, QuoteType, type RelayJson } from '@core/records';
import { blockOf, bubbleWidthOf } from '../content/content-layout';

/** What a bubble shows of a message, as far as the message alone decides it. */
export function partsOf(message: RelayJson) {
  const [type, quote, text] = [normalizeContentType(message.contentType), quoteOf(message), message.msg];
  const isDeleted = quote.quoteType === QuoteType.deleted;
  const block = blockOf(message);
  const hasContent = block !== 'text';
  const hasQuote = quote.quoteType === QuoteType.replied || !!quote.sourceMessageId;
  const note = type === MessageContentType.note ? noteContentOf(message) : null;
  // A note's words are its title and details.
  const body = note?.details ?? text;
  return {
    isSystemMessage: type === MessageContentType.systemMessage,
    isCall: type === MessageContentType.call,
    isDeleted,
    hasContent,
    hasQuote,
    note,
    body,
    senderId: message.fromLinkId || message.from,
    threadTitle: message.rootThreadTitle ?? '',
    isEmojiAlone: !hasContent && !hasQuote && isSingleEmoji(text),
    isPictureAlone: !isDeleted && !body && block === 'picture',
    /** A caption wraps to the width of what it describes. */
    width: hasContent && !isDeleted ? bubbleWidthOf(message) : null,
  };
}

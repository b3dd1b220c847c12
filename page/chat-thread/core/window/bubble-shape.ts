import { MessageContentType, quoteOf, QuoteType, type RelayJson } from '@core/records';
import { isSameDateAs } from '@core/utils/dates';

/** What a message's neighbours make of its bubble. A run is what one person wrote in a row. */
export interface BubbleShape {
  /** The first message of its day: the date stands above it. */
  isShowDateSection: boolean;
  /** Begins a run: it has room above, and shows avatar and name. */
  showAvatarName: boolean;
  endsRun: boolean;
}

const LABELLED = [QuoteType.forwarded, QuoteType.replied, QuoteType.edited];

export function bubbleShape(
  message: RelayJson,
  previous: RelayJson | undefined,
  next: RelayJson | undefined,
  unreadDividerId: string | null,
): BubbleShape {
  return {
    isShowDateSection: !previous || !isSameDateAs(previous.createAt, message.createAt),
    showAvatarName: !previous || !continuesRun(previous, message, unreadDividerId),
    endsRun: !next || !continuesRun(message, next, unreadDividerId),
  };
}

export function isSameShape(a: BubbleShape, b: BubbleShape): boolean {
  return a.isShowDateSection === b.isShowDateSection && a.showAvatarName === b.showAvatarName && a.endsRun === b.endsRun;
}

/** "Forwarded", "Replied" or "Edited" stands beside the sender's name, so such a message always shows it. */
export function messageHasDisplayMetadata(message: RelayJson): boolean {
  const { quoteType } = quoteOf(message);
  return !!quoteType && LABELLED.includes(quoteType);
}

function continuesRun(earlier: RelayJson, later: RelayJson, unreadDividerId: string | null): boolean {
  return (
    earlier.fromLinkId === later.fromLinkId &&
    isSameDateAs(earlier.createAt, later.createAt) &&
    later.messageId !== unreadDividerId &&
    !messageHasDisplayMetadata(later) &&
    !standsAlone(earlier) &&
    !standsAlone(later)
  );
}

function standsAlone({ contentType }: RelayJson): boolean {
  return contentType === MessageContentType.note || contentType === MessageContentType.systemMessage;
}

import { MessageContentType, quoteOf, QuoteType, type RelayJson } from '@core/records';
import { isSameDateAs } from '@core/utils/dates';

/** What a message's neighbours make of its bubble. A run is what one person wrote in a row. */
export interface BubbleShape {
  /** The first message of its day: the date stands above it. */
  isShowDateSection: boolean;
  /** The time that gives the message its day. */
  datedAt: number;
  /** Begins a run: it has room above, and shows avatar and name. */
  showAvatarName: boolean;
  endsRun: boolean;
}

const LABELLED = [QuoteType.forwarded, QuoteType.replied, QuoteType.edited];

/** The message at a distance from the one in question: 0 is that one itself, -1 the one before it. */
export type Neighbours = (distance: number) => RelayJson | undefined;

export function bubbleShape(message: RelayJson, rowAt: Neighbours, unreadDividerId: string | null): BubbleShape {
  const [previous, next] = [rowAt(-1), rowAt(1)];
  const datedAt = timeAt(0, rowAt) ?? message.createAt;
  return {
    isShowDateSection: !previous || !isSameDateAs(timeAt(-1, rowAt)!, datedAt),
    datedAt,
    showAvatarName: !previous || !continuesRun(previous, message, unreadDividerId),
    endsRun: !next || !continuesRun(message, next, unreadDividerId),
  };
}

export function isSameShape(a: BubbleShape, b: BubbleShape): boolean {
  return (Object.keys(a) as (keyof BubbleShape)[]).every((key) => a[key] === b[key]);
}

/** "Forwarded", "Replied" or "Edited" stands beside the sender's name, so such a message always shows it. */
export function messageHasDisplayMetadata(message: RelayJson): boolean {
  const { quoteType } = quoteOf(message);
  return !!quoteType && LABELLED.includes(quoteType);
}

/** A device may hear of an event days later, but its line is no younger than the message behind it. */
function timeAt(distance: number, rowAt: Neighbours): number | undefined {
  const row = rowAt(distance);
  if (row?.contentType !== MessageContentType.systemMessage) return row?.createAt;
  return Math.min(row.createAt, timeAt(distance + 1, rowAt) ?? Infinity);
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

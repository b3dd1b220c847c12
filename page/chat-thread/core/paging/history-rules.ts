import { isThreadReply, isTombstone, isUploadUnfinished, MessageContentType, quoteOf, type RelayJson } from '@core/records';

/** How many of the phone's records will show in a conversation's main line. */
export function numberOfNonReactionMessageInPayload(records: RelayJson[]): number {
  return records.filter((record) => record.contentType !== MessageContentType.reaction && !isThreadReply(record)).length;
}

/** The phone keeps neither what was deleted or has not been sent yet, nor the lines that this device wrote. */
export function isKnownToPhone(message: RelayJson): boolean {
  return !!message.from && !isTombstone(message) && !isUploadUnfinished(message) && !message.isOnItsWay;
}

/** Whether the phone's record says something that the stored one doesn't. */
export function checkIfAnyKeyHasChanged(record: RelayJson, stored: RelayJson): boolean {
  const differs = (given: string | undefined, held: string | undefined) => !!given && given !== held;
  return (
    !!stored.hasGapAfter ||
    record.msg !== stored.msg ||
    record.sequenceId !== stored.sequenceId ||
    record.contentType !== stored.contentType ||
    quoteOf(record).quoteType !== quoteOf(stored).quoteType ||
    differs(record.thumbUrls?.[0], stored.thumbUrls?.[0]) ||
    differs(record.contentUrls?.[0], stored.contentUrls?.[0]) ||
    differs(record.quoteThumbUrl, stored.quoteThumbUrl)
  );
}

import { copyMsgExtraKeys, isContentUrlChanged, resetWeblinkExtraKeys } from '@core/messages/message-facts';
import { shouldExistThumbInMediaDb, shouldSaveContentInMediaDb } from '@core/files/media-rules';
import {
  generateMessageOrderId,
  generateMessageSortingId,
  MessageContentType,
  parseContentAndQuoteJson,
  quoteOf,
  QuoteType,
  type RelayJson,
} from '@core/records';

/** The row for a received record. It keeps its place, if it has one, and what is known here of files that did not change. */
export function storedFormOf(record: RelayJson, stored: RelayJson | null | undefined): RelayJson {
  const keepsPlace = !!stored?.orderId && stored.sequenceId <= record.sequenceId;
  const row: RelayJson = {
    ...setFileIdAndThumbId(parseContentAndQuoteJson(record)),
    sequenceId: keepsPlace ? stored.sequenceId : record.sequenceId,
    // An empty place is given anew, and tells the store of the row from which this one was made.
    orderId: keepsPlace ? stored.orderId : stored ? '' : undefined,
    ...(quoteOf(record).quoteType === QuoteType.edited && { isEdited: true }),
  };
  delete row.messageStatus;
  delete row.readUsers;
  delete row.deliveredUsers;
  return withFileState(row, stored);
}

/**
 * The row for a message of the phone's history, complete for a bulk write. A stored copy that is newer stays. The phone says
 * where the message stands, unless it is held here between its neighbours. A line may have been written before there were any.
 */
export function updateMessageAfterSyncFromMobile(record: RelayJson, stored?: RelayJson | null): RelayJson {
  const isHeld = !!stored?.orderId && !stored.hasGapAfter && !!stored.from;
  const orderId = isHeld ? stored.orderId : (record.orderId ?? generateMessageOrderId(record.sequenceId, record.createAt));
  const isOutdated = stored && stored.modifyAt > record.modifyAt && record.modifyAt >= 0;
  const row = { ...(isOutdated ? stored : storedFormOf(record, stored)), orderId, hasGapAfter: false, isSynced: true };
  return { ...row, sortingId: generateMessageSortingId(row) };
}

function withFileState(row: RelayJson, stored: RelayJson | null | undefined): RelayJson {
  if (stored && !isContentUrlChanged(stored.contentUrls, row.contentUrls)) {
    const kept = copyMsgExtraKeys(row, stored);
    const hasNewPicture = row.contentType === MessageContentType.webLink && isContentUrlChanged(stored.thumbUrls, row.thumbUrls);
    return hasNewPicture ? { ...resetWeblinkExtraKeys(kept), isThumbExists: false } : kept;
  }
  return {
    ...row,
    ...(shouldSaveContentInMediaDb(row.contentType, row.contentUrls) && { isContentExists: false }),
    ...(shouldExistThumbInMediaDb(row.contentType) && { isThumbExists: false }),
  };
}

/** An expired address is renewed by its file's id; where the sender gave none, the address's path names the file. */
function setFileIdAndThumbId(record: RelayJson): RelayJson {
  const fileIds = (given?: string[], urls?: string[]) => (given?.length ? given : (urls ?? []).map(fileIdOf));
  return {
    ...record,
    contentRemoteFileIds: fileIds(record.contentRemoteFileIds, record.contentUrls),
    thumbRemoteFileIds: fileIds(record.thumbRemoteFileIds, record.thumbUrls),
  };
}

function fileIdOf(url: string): string {
  return URL.canParse(url) ? new URL(url).pathname.slice(1) : '';
}

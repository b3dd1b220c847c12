import { readFileAsync } from '@core/files/data-url';
import { appendThumbPrefix } from '@core/files/media-rules';
import { addressOf, type MediaRecord, MediaType, type RelayJson } from '@core/records';
import { setLastMediaDeleteTime } from '@core/device/stored-keys';
import { DataNotFoundError, InvalidBlobError } from '../../db-errors';
import { type KeyRange, TableName } from '../../stores';
import { WorkerTable } from '../worker-table';

/** Contents can be fetched again, so they are kept for a week; thumbnails stay. */
const CONTENT_LIFETIME_MS = 7 * 24 * 60 * 60 * 1000;

/**
 * The bytes of contents and thumbnails, under the ids of `appendThumbPrefix`. Reads by id pass a failure on, so
 * that a missing row can be told from a broken store. Object URLs are the caller's to release.
 */
export class MediaTable extends WorkerTable<TableName.mediaDB> {
  constructor() {
    super(TableName.mediaDB, 'MediaTable');
  }

  /**
   * Replaces the message's row of that kind. False when the message was deleted or got another file meanwhile. One without a place
   * is yet to be stored, and its file goes ahead.
   */
  async save(message: Partial<RelayJson> & { messageId: string }, attachment: Blob, type: MediaType): Promise<boolean> {
    if (this.warnsOfNothing(message)) return false;
    if (!message.messageId) {
      this.loggerService.error('MediaTable::saveMedia: messageId is missing');
      return false;
    }
    const query = { address: message.orderId ? addressOf(message, type) : undefined };
    const payload = mediaRowOf(message, attachment, type);
    return this.write('putFile', { query, payload }, 'MediaTable::Webworker Error occur while saving media into db');
  }

  getMediaByID(id: string): Promise<MediaRecord | undefined> {
    return this.send('get', { query: { id } }, 'MediaTable::Webworker Error occur while getting media by id from db');
  }

  /** An object URL. Fails with `DataNotFoundError` without a row, with `InvalidBlobError` for a row without bytes. */
  async getAttachmentAsDataUrl(id: string): Promise<string> {
    const row = await this.readFor('getAttachmentAsDataUrl', id);
    if (!row) throw new DataNotFoundError();
    return URL.createObjectURL(blobOf(row));
  }

  /** A base64 data URL, and the size in bytes. */
  async getAttachmentAsDataUrlV2(id: string): Promise<{ url: string; size: number } | undefined> {
    const row = await this.readFor('getAttachmentAsDataUrlV2', id);
    return row && { url: await readFileAsync(blobOf(row)), size: row.attachment.size };
  }

  async getAttachmentAsBlob(id: string): Promise<Blob | undefined> {
    return (await this.readFor('getAttachmentAsBlob', id))?.attachment;
  }

  /** An object URL of the first row whose id begins with one of the ids. */
  async getMediasBySrcMsgIds(ids: string[]): Promise<string | null> {
    const row = await this.send(
      'getMediasBySrcMsgIds',
      { query: { mediaIds: ids } },
      'MediaTableService: getMediasBySrcMsgIds error:',
    );
    return row ? URL.createObjectURL(blobOf(row)) : null;
  }

  /** One page of the contents saved last before that time, oldest first. */
  findMediasWithinCreateAtRange(time: number): Promise<MediaRecord[]> {
    return this.attempt(
      'findBySortingId',
      { query: { sortingId: contentsBefore(time) } },
      'MediaTableService: media find error: ',
      [],
    );
  }

  /** Passes a failure on. */
  deleteAttachment(id: string): Promise<void> {
    return this.send('delete', { query: { id } }, 'MediaTable:- error during delete attachment');
  }

  /** Deletes the contents older than a week and notes the time; after a failure it doesn't, so the next start tries again. */
  async deleteOldMediaFiles(): Promise<number | undefined> {
    const now = Date.now();
    const query = { sortingId: contentsBefore(now - CONTENT_LIFETIME_MS) };
    const count = await this.attempt(
      'deleteOldMediaFiles',
      { query },
      'MediaTableService: error during getting old media files',
      undefined,
    );
    if (count !== undefined) setLastMediaDeleteTime(now);
    return count;
  }

  private readFor(method: string, id: string): Promise<MediaRecord | undefined> {
    return this.send('get', { query: { id } }, `MediaTableService::${method} : media-db-attachment-get-error for id ${id}`);
  }
}

export function mediaRowOf({ messageId }: { messageId: string }, attachment: Blob, type: MediaType): MediaRecord {
  const createAt = Date.now();
  const sortingId = appendThumbPrefix(String(createAt), type);
  return { id: appendThumbPrefix(messageId, type), messageId, sortingId, type, createAt, attachment };
}

function contentsBefore(time: number): KeyRange {
  return { lowerBound: 'C', upperBound: appendThumbPrefix(String(time), MediaType.content) };
}

function blobOf({ attachment }: MediaRecord): Blob {
  if (!(attachment instanceof Blob)) throw new InvalidBlobError();
  return attachment;
}

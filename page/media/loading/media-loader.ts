import { inject, Injectable } from '@angular/core';
import { fileKeyOf } from '@core/files/attachment-transfer';
import { appendThumbPrefix, shouldDownloadQuoteThumb } from '@core/files/media-rules';
import { isTooLargeToDraw } from '@core/files/picture-size';
import { LoggerService } from '@core/logging/logger.service';
import { messageKindOf } from '@core/messages/message-kinds';
import {
  addressOf,
  isUploadUnfinished,
  type LocalMessageFields,
  MediaType,
  MessageContentType as Type,
  quoteOf,
  type RelayJson,
} from '@core/records';
import { DbOperationService } from '@db/db-operation.service';
import { ContentPrefetch } from '@relay/incoming/content-prefetch';
import { MediaFetchQueueService } from './media-fetch-queue.service';
import { MediaProcessorService } from './media-processor.service';
import { MediaThumbCacheService } from './media-thumb-cache.service';

const THUMB_STORED = { isThumbExists: true, isThumbDecrypted: true, isThumbDownloadCompleted: true };

/**
 * The plain bytes of a message's files: from the media store, else downloaded, decrypted and stored. The outcome of a
 * download is noted on the message's row. Nothing here rejects; a file that can't be had is null.
 */
@Injectable({ providedIn: 'root' })
export class MediaLoader {
  private readonly db = inject(DbOperationService);
  private readonly cache = inject(MediaThumbCacheService);
  private readonly lanes = inject(MediaFetchQueueService);
  private readonly processor = inject(MediaProcessorService);
  private readonly prefetch = inject(ContentPrefetch);
  private readonly loggerService = inject(LoggerService);

  thumbnail(message: RelayJson): Promise<Blob | null> {
    // Until its upload has ended it lies in the store alone, and can come there while an earlier read is under way.
    if (isUploadUnfinished(message)) return this.read(message.messageId, MediaType.thumb);
    return this.shared(message, MediaType.thumb, async () => {
      // After an edit the store may still hold the former picture.
      const isStored = hasStoredThumb(message) || !addressOf(message, MediaType.thumb);
      return (isStored && (await this.read(message.messageId, MediaType.thumb))) || this.fetchThumbnail(message);
    });
  }

  /** The picture of what a reply answers: the original's own when it is here, else the copy that came with the reply. */
  quoteThumbnail(reply: RelayJson): Promise<Blob | null> {
    const kind = MediaType.quoteThumb;
    return this.shared(reply, kind, async () => {
      const sourceId = quoteOf(reply).sourceMessageId ?? '';
      const stored = (await this.read(reply.messageId, kind)) ?? (await this.read(sourceId, MediaType.thumb));
      if (stored || !shouldDownloadQuoteThumb(reply)) return stored;
      const picture = await this.lanes.run(() => this.processor.downloadAndDecryptThumb(reply, kind));
      await this.db.mediaTable.save(reply, picture, kind);
      return picture;
    });
  }

  /** Contents leave the store after a week, so one that is marked as present may have to be fetched again. */
  async content(message: RelayJson, isAskedFor = false): Promise<Blob | null> {
    const { messageId } = message;
    // A file that is still on its way up has no address, and lies nowhere but in the store.
    if (!addressOf(message, MediaType.content) && message.uploadStatus) return this.read(messageId, MediaType.content);
    const isStored = message.isContentExists || (await this.db.messageTable.getById(messageId))?.isContentExists;
    const stored = isStored && (await this.read(messageId, MediaType.content));
    if (stored) return stored;
    return (await this.fetchContent(message, isAskedFor)) ? this.read(messageId, MediaType.content) : null;
  }

  /** What a bubble shows that moves: of a picture that is too large to be drawn, the thumbnail. */
  async drawableContent(message: RelayJson): Promise<Blob | null> {
    const content = await this.content(message);
    if (!content || !(await isTooLargeToDraw(content))) return content;
    // An empty picture shows as one that is of no kind known here.
    return (await this.thumbnail(message)) ?? new Blob();
  }

  /** A film takes long and was asked for by hand: it neither waits for thumbnails nor holds them up. */
  private async fetchContent(message: RelayJson, isAskedFor: boolean): Promise<boolean> {
    if (isAskedFor || message.contentType === Type.video) return this.prefetch.storeContentInMediaDb(message, true);
    const key = this.keyOf(message, MediaType.content);
    try {
      return await this.cache.getOrSet(key, () => this.lanes.run(() => this.prefetch.storeContentInMediaDb(message)));
    } catch {
      return false;
    } finally {
      this.cache.evict(key);
    }
  }

  private async fetchThumbnail(message: RelayJson): Promise<Blob> {
    // A film that came without one can still be played.
    const isFilmAlone = message.contentType === Type.video && !addressOf(message, MediaType.thumb);
    // Where the bubble is drawn from something else, it is an extra, whose failure leaves no mark.
    const isNeeded = messageKindOf(message).files?.[0] === MediaType.thumb && !isFilmAlone;
    try {
      const picture =
        (await this.thumbnailOfOriginal(message)) ??
        (await this.lanes.run(() => this.processor.downloadAndDecryptThumb(message, MediaType.thumb)));
      if (await this.db.mediaTable.save(message, picture, MediaType.thumb))
        await this.note(message, { ...THUMB_STORED, ...(isNeeded && { errorOccured: false }) });
      return picture;
    } catch (error) {
      if (isNeeded && (await this.isCurrent(message, MediaType.thumb))) await this.note(message, { errorOccured: true });
      throw error;
    }
  }

  /** A forwarded copy names the same file as its original, so it shows also without a connection. */
  private async thumbnailOfOriginal(copy: RelayJson): Promise<Blob | null> {
    const originalId = quoteOf(copy).forwardedSourceMessageId ?? '';
    const original = originalId ? await this.db.messageTable.getById(originalId) : null;
    if (!original || !hasStoredThumb(original)) return null;
    return addressOf(original, MediaType.thumb) === addressOf(copy, MediaType.thumb)
      ? this.read(originalId, MediaType.thumb)
      : null;
  }

  /** One load for all who ask. What came to nothing is tried again by the next. */
  private async shared(message: RelayJson, kind: MediaType, load: () => Promise<Blob | null>): Promise<Blob | null> {
    const key = this.keyOf(message, kind);
    try {
      const blob = await this.cache.getOrSet(key, load);
      if (!blob) this.cache.evict(key);
      return blob;
    } catch (error) {
      this.loggerService.warn(`MediaLoader: no ${kind} for message ${message.messageId}`, error);
      return null;
    }
  }

  private keyOf(message: RelayJson, kind: MediaType): string {
    return this.cache.buildKey('attachment', message.messageId, kind, fileKeyOf(message, kind), message.modifyAt);
  }

  /** A store that can't be read counts as empty; its table logs why. */
  private async read(messageId: string, kind: MediaType): Promise<Blob | null> {
    const id = appendThumbPrefix(messageId, kind);
    const blob = await this.lanes.run(() => this.db.mediaTable.getAttachmentAsBlob(id), { lane: 'db' }).catch(() => null);
    return blob ?? null;
  }

  /** False when the message was deleted or got another file meanwhile. */
  private async isCurrent(message: RelayJson, kind: MediaType): Promise<boolean> {
    const stored = await this.db.messageTable.getById(message.messageId);
    return !!stored && addressOf(stored, kind) === addressOf(message, kind);
  }

  private async note({ messageId }: RelayJson, flags: LocalMessageFields): Promise<void> {
    await this.db.messageTable.updateFieldsInMessageDB({ messageId, ...flags }).catch(() => undefined);
  }
}

export function hasStoredThumb({ isThumbExists, isThumbDecrypted }: RelayJson): boolean {
  return !!(isThumbExists || isThumbDecrypted);
}

/** Until its upload has ended, an own message's thumbnail has no address and lies in the store alone. */
export function hasThumbnail(message: RelayJson): boolean {
  return isUploadUnfinished(message) ? hasStoredThumb(message) : !!addressOf(message, MediaType.thumb);
}

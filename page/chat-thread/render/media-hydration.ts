import { DestroyRef, inject, Injectable, signal } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { shouldContentPresentBeforeRenderingUi, shouldExistThumbInMediaDb } from '@core/files/media-rules';
import { addressOf, isTombstone, isUploadUnfinished, MediaType, type RelayJson } from '@core/records';
import { DbOperationService } from '@db/db-operation.service';
import { FileDownloadService, hasStoredThumb, MediaLoader, MediaThumbCacheService } from '@media';
import { ConnectionState } from '@relay/connection/connection-state';
import { filter, map, merge } from 'rxjs';
import { MessageWindow } from '../core';

/**
 * Has the files of a column's messages fetched as they come into its window and whenever the connection is back, tries again on
 * request, and saves them.
 */
@Injectable()
export class MediaHydration {
  private readonly loader = inject(MediaLoader);
  private readonly downloads = inject(FileDownloadService);
  private readonly db = inject(DbOperationService);

  private readonly retryingIds = signal<readonly string[]>([]);

  constructor() {
    const window = inject(MessageWindow);
    const returns$ = inject(ConnectionState).mqttConnectionStatus$.pipe(filter(Boolean));
    merge(window.entered$, returns$.pipe(map(() => window.messagesWithRoot())))
      .pipe(takeUntilDestroyed())
      .subscribe((messages) => this.mediaDownloadAndDecryptHandler(messages));
    const cache = inject(MediaThumbCacheService);
    inject(DestroyRef).onDestroy(() => cache.trim());
  }

  /** The newest first, since the reader most likely stands there. One that failed earlier is tried again. */
  mediaDownloadAndDecryptHandler(messages: RelayJson[]): void {
    for (const message of [...messages].reverse()) {
      if (isTombstone(message)) continue;
      const { contentType, isContentExists } = message;
      if (shouldContentPresentBeforeRenderingUi(contentType) && !isContentExists) void this.loader.content(message);
      const hasThumb = shouldExistThumbInMediaDb(contentType) && !!addressOf(message, MediaType.thumb);
      if (hasThumb && !hasStoredThumb(message)) void this.loader.thumbnail(message);
    }
  }

  /** Whether the bubble shows the error mark. Tracked, like the question below. */
  hasFailed(message: RelayJson): boolean {
    return !!message.errorOccured && !this.isRetrying(message);
  }

  isRetrying({ messageId }: RelayJson): boolean {
    return this.retryingIds().includes(messageId);
  }

  /** Ends with the error mark, or without it and with the file stored that the bubble is drawn from. */
  async retryMedia(message: RelayJson): Promise<void> {
    if (this.isRetrying(message)) return;
    const { messageId, contentType } = message;
    this.retryingIds.update((ids) => [...ids, messageId]);
    const isShownFromContent = shouldContentPresentBeforeRenderingUi(contentType);
    const errorOccured = !(await (isShownFromContent ? this.loader.content(message, true) : this.loader.thumbnail(message)));
    // The table logs a failed write.
    await this.db.messageTable.updateFieldsInMessageDB({ messageId, errorOccured }).catch(() => undefined);
    this.retryingIds.update((ids) => ids.filter((id) => id !== messageId));
  }

  downloadFileToDirectory(message: RelayJson): void {
    if (!isUploadUnfinished(message)) this.downloads.downloadFileToDirectory(message);
  }

  isDownloaded(message: RelayJson): boolean {
    return !!this.downloads.getDownloadedLocation(message);
  }

  showDownloadedMessageInFolder(message: RelayJson): void {
    this.downloads.showInFolder(this.downloads.getDownloadedLocation(message));
  }
}

import { DestroyRef, inject, Injectable, signal } from '@angular/core';
import { fileKeyOf } from '@core/files/attachment-transfer';
import { appendThumbPrefix } from '@core/files/media-rules';
import { isTooLargeToDraw } from '@core/files/picture-size';
import { LoggerService } from '@core/logging/logger.service';
import { MediaType, type RelayJson } from '@core/records';
import { isYoutubeVideoUrl } from '@core/utils/youtube';
import { Subject } from 'rxjs';
import { MediaLoader } from '../loading/media-loader';
import { MediaThumbCacheService } from '../loading/media-thumb-cache.service';
import type { ImagePreviewInput } from './image-preview-input';

/** Finds what a viewer shows. A load that was overtaken by the next, or by the viewer's end, changes and reports nothing. */
@Injectable()
export class PreviewMedia {
  private readonly loader = inject(MediaLoader);
  private readonly cache = inject(MediaThumbCacheService);
  private readonly loggerService = inject(LoggerService);

  private mediaLoadToken = 0;
  private objectUrl = '';

  readonly imageSrc = signal('');
  readonly isLoading = signal(true);
  /** Drawing it would take more memory than the computer may have. */
  readonly isTooLarge = signal(false);
  readonly failed$ = new Subject<void>();

  constructor() {
    inject(DestroyRef).onDestroy(() => this.clear());
  }

  async loadMediaPreview({ msg, previewSrc, youtubeUrl, isVideo }: ImagePreviewInput): Promise<void> {
    this.clear();
    const token = this.mediaLoadToken;
    const file = msg && !youtubeUrl && !previewSrc ? await this.contentOf(msg) : null;
    const isTooLarge = !!file && !isVideo && (await isTooLargeToDraw(file));
    if (token !== this.mediaLoadToken) return;

    this.isTooLarge.set(isTooLarge);
    this.objectUrl = file ? URL.createObjectURL(file) : '';
    this.imageSrc.set(previewSrc ?? this.objectUrl);
    this.isLoading.set(false);
    if (this.imageSrc() || isYoutubeVideoUrl(youtubeUrl)) return;
    this.loggerService.error('ImageModalComponent: failed to load fullscreen media', msg?.messageId);
    this.failed$.next();
  }

  private clear(): void {
    this.mediaLoadToken++;
    if (this.objectUrl) URL.revokeObjectURL(this.objectUrl);
    this.objectUrl = '';
    this.imageSrc.set('');
    this.isLoading.set(true);
  }

  /** The key names the file and the message's version, so that an edit never shows the former picture. */
  private async contentOf(message: RelayJson): Promise<Blob | null> {
    const id = appendThumbPrefix(message.messageId, MediaType.content);
    const key = this.cache.buildKey('image-modal', id, fileKeyOf(message), message.modifyAt);
    const file = await this.cache.getOrSet(key, () => this.loader.content(message, true)).catch(() => null);
    if (!file) this.cache.evict(key);
    return file;
  }
}

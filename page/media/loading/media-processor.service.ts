import { inject, Injectable } from '@angular/core';
import { AttachmentTransfer } from '@core/files/attachment-transfer';
import { isTooLargeToDraw, MOST_PIXELS } from '@core/files/picture-size';
import { LoggerService } from '@core/logging/logger.service';
import { contentOf, MediaType, type RelayJson } from '@core/records';

/** Up to this size a thumbnail is not even looked at. */
const SMALL_THUMB_BYTES = 256 * 1024;
const MAX_THUMB_SIDE = 1024;
const JPEG_QUALITY = 0.85;
/** A thumbnail that hangs must not keep its place in the lane for ever. */
const THUMB_TIMEOUT_MS = 60_000;
const MOST_THUMB_BYTES = 8 * 1024 * 1024;

/** Turns the encrypted files of a message into plain media. Every failure rejects. */
@Injectable({ providedIn: 'root' })
export class MediaProcessorService {
  private readonly transfer = inject(AttachmentTransfer);
  private readonly loggerService = inject(LoggerService);

  async downloadAndDecryptThumb(message: RelayJson, kind: MediaType.thumb | MediaType.quoteThumb): Promise<Blob> {
    const picture = await this.transfer.download(message, kind, {
      signal: AbortSignal.timeout(THUMB_TIMEOUT_MS),
      isTooLarge: (bytes) => bytes > MOST_THUMB_BYTES,
    });
    if (await isTooLargeToDraw(picture, MOST_PIXELS.thumb)) throw new Error('The thumbnail has too many pixels');
    return kind === MediaType.thumb ? this.ensureImageConstraints(picture, message) : picture;
  }

  /** Scales a large thumbnail of a still picture down. Never rejects: what can't be scaled stays as it is. */
  async ensureImageConstraints(thumb: Blob, message: RelayJson): Promise<Blob> {
    const type = contentOf(message).type || thumb.type;
    if (thumb.size <= SMALL_THUMB_BYTES || !type.startsWith('image/') || type === 'image/gif') return thumb;
    let picture: ImageBitmap | undefined;
    try {
      picture = await createImageBitmap(thumb);
      const scale = MAX_THUMB_SIDE / Math.max(picture.width, picture.height);
      if (scale >= 1) return thumb;
      const [width, height] = [picture.width, picture.height].map((side) => Math.max(1, Math.round(side * scale)));
      const canvas = new OffscreenCanvas(width, height);
      canvas.getContext('2d')!.drawImage(picture, 0, 0, width, height);
      return await canvas.convertToBlob({ type, quality: type === 'image/jpeg' ? JPEG_QUALITY : undefined });
    } catch (error) {
      this.loggerService.warn('MediaProcessorService: failed to downscale thumbnail, using original blob', error);
      return thumb;
    } finally {
      picture?.close();
    }
  }
}

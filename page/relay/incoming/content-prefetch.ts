import { inject, Injectable } from '@angular/core';
import { downloadAndDecryptMedia } from '@core/files/attachment-cipher';
import { contactInfoParser } from '@core/files/contact-card';
import { convertHeicToJpeg, isHeic } from '@core/files/heic';
import { LoggerService } from '@core/logging/logger.service';
import { type LocalMessageFields, MediaType, MessageContentType, type RelayJson } from '@core/records';
import { AppUtils } from '@core/utils';
import { DbOperationService } from '@db/db-operation.service';

const SIDE_BY_SIDE = 3;
const JPEG_QUALITY = 0.5;
/** A download that hangs must not keep its place for ever. */
const TIMEOUT_MS = 10 * 60_000;

/** Fetches the pictures, sounds, films and contact cards of stored messages in the background, a few at a time. */
@Injectable({ providedIn: 'root' })
export class ContentPrefetch {
  private readonly db = inject(DbOperationService);
  private readonly loggerService = inject(LoggerService);

  private readonly waitingIds = new Set<string>();
  private running = 0;

  request(message: RelayJson): void {
    if (!lacksContent(message)) return;
    this.waitingIds.add(message.messageId);
    if (this.running < SIDE_BY_SIDE) void this.workOff();
  }

  /** Downloads, decrypts and stores the content, and notes the outcome on the message's row. Never rejects. */
  async storeContentInMediaDb(message: RelayJson): Promise<void> {
    if (!AppUtils.shouldSaveContentInMediaDb(message.contentType, message.contentUrls)) return;
    const { messageId } = message;
    const outcome = await this.fetchContent(message).catch((error: unknown): LocalMessageFields => {
      this.loggerService.error(
        'PayloadProcessorService: error occurred while downloading or decrypting content media',
        messageId,
        error,
      );
      return { errorOccured: true };
    });
    // The table logs a failed write.
    if (outcome) await this.db.messageTable.updateFieldsInMessageDB({ messageId, ...outcome }).catch(() => undefined);
  }

  private async workOff(): Promise<void> {
    this.running++;
    for (const messageId of this.waitingIds) {
      this.waitingIds.delete(messageId);
      const message = await this.db.messageTable.getById(messageId);
      if (message && lacksContent(message)) await this.storeContentInMediaDb(message);
    }
    this.running--;
  }

  /** Nothing when the message was deleted or got another file meanwhile. */
  private async fetchContent(message: RelayJson): Promise<LocalMessageFields | undefined> {
    const url = message.contentUrls![0];
    const bytes = await downloadAndDecryptMedia(message, url, AbortSignal.timeout(TIMEOUT_MS));
    const content = isHeic(bytes) ? await convertHeicToJpeg(bytes, JPEG_QUALITY) : new Blob([bytes]);
    if ((await this.db.messageTable.getById(message.messageId))?.contentUrls?.[0] !== url) return undefined;
    await this.db.mediaTable.save(message, content, MediaType.content);
    if (message.contentType !== MessageContentType.contact) return { isContentExists: true };
    const { name, phone } = contactInfoParser(new TextDecoder().decode(bytes));
    return { isContentExists: true, contactName: name, contactNumber: phone };
  }
}

function lacksContent({ contentType, contentUrls, isContentExists }: RelayJson): boolean {
  return !isContentExists && AppUtils.shouldSaveContentInMediaDb(contentType, contentUrls);
}

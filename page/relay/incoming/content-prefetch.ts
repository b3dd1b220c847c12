import { inject, Injectable } from '@angular/core';
import { decryptAttachment } from '@core/files/attachment-cipher';
import { addressOf, AttachmentTransfer } from '@core/files/attachment-transfer';
import { contactInfoParser } from '@core/files/contact-card';
import { convertHeicToJpeg, isHeic } from '@core/files/heic';
import { shouldContentPresentBeforeRenderingUi, shouldSaveContentInMediaDb } from '@core/files/media-rules';
import { LoggerService } from '@core/logging/logger.service';
import { type LocalMessageFields, MediaType, MessageContentType, type RelayJson } from '@core/records';
import { DbOperationService } from '@db/db-operation.service';

const SIDE_BY_SIDE = 3;
const JPEG_QUALITY = 0.5;
/** A download that hangs must not keep its place for ever. */
const TIMEOUT_MS = 10 * 60_000;

/** Fetches the pictures, sounds, films and contact cards of stored messages in the background, a few at a time. */
@Injectable({ providedIn: 'root' })
export class ContentPrefetch {
  private readonly db = inject(DbOperationService);
  private readonly transfer = inject(AttachmentTransfer);
  private readonly loggerService = inject(LoggerService);

  private readonly waitingIds = new Set<string>();
  /** By message id and address. */
  private readonly underWay = new Map<string, Promise<boolean>>();
  private running = 0;

  request(message: RelayJson): void {
    if (!lacksContent(message)) return;
    this.waitingIds.add(message.messageId);
    if (this.running < SIDE_BY_SIDE) void this.workOff();
  }

  /**
   * Downloads, decrypts and stores the content, and notes the outcome on the message's row. Whoever asks meanwhile shares
   * the download. Answers whether the content is stored; never rejects.
   */
  storeContentInMediaDb(message: RelayJson): Promise<boolean> {
    const key = `${message.messageId} ${addressOf(message, MediaType.content)}`;
    const storing = this.underWay.get(key) ?? this.store(message).finally(() => this.underWay.delete(key));
    this.underWay.set(key, storing);
    return storing;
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

  private async store(message: RelayJson): Promise<boolean> {
    const { messageId } = message;
    const outcome = await this.fetchContent(message).catch(async (error: unknown): Promise<LocalMessageFields | undefined> => {
      this.loggerService.error(
        'PayloadProcessorService: error occurred while downloading or decrypting content media',
        messageId,
        error,
      );
      return (await this.isCurrent(message)) ? { errorOccured: true, isContentExists: false } : undefined;
    });
    // The table logs a failed write.
    if (outcome) await this.db.messageTable.updateFieldsInMessageDB({ messageId, ...outcome }).catch(() => undefined);
    return !!outcome?.isContentExists;
  }

  private async fetchContent(message: RelayJson): Promise<LocalMessageFields | undefined> {
    const encrypted = await this.transfer.fetchEncrypted(message, MediaType.content, { signal: AbortSignal.timeout(TIMEOUT_MS) });
    const bytes = await decryptAttachment(new Uint8Array(encrypted), message);
    const content = isHeic(bytes) ? await convertHeicToJpeg(bytes, JPEG_QUALITY) : new Blob([bytes]);
    if (!(await this.isCurrent(message))) return undefined;
    await this.db.mediaTable.save(message, content, MediaType.content);
    // The error mark of a picture or a film may be its thumbnail's.
    if (!shouldContentPresentBeforeRenderingUi(message.contentType)) return { isContentExists: true };
    const shown = { isContentExists: true, errorOccured: false };
    if (message.contentType !== MessageContentType.contact) return shown;
    const { name, phone } = contactInfoParser(new TextDecoder().decode(bytes));
    return { ...shown, contactName: name, contactNumber: phone };
  }

  /** False when the message was deleted or got another file meanwhile. */
  private async isCurrent(message: RelayJson): Promise<boolean> {
    const stored = await this.db.messageTable.getById(message.messageId);
    return !!stored && addressOf(stored, MediaType.content) === addressOf(message, MediaType.content);
  }
}

function lacksContent({ contentType, contentUrls, isContentExists }: RelayJson): boolean {
  return !isContentExists && shouldSaveContentInMediaDb(contentType, contentUrls);
}

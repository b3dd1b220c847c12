import { inject, Injectable, signal } from '@angular/core';
import { AttachmentTransfer } from '@core/files/attachment-transfer';
import { contactInfoParser } from '@core/files/contact-card';
import { convertHeicToJpeg } from '@core/files/heic';
import { shouldContentPresentBeforeRenderingUi, shouldSaveContentInMediaDb } from '@core/files/media-rules';
import { isTooLargeToDraw } from '@core/files/picture-size';
import { isHeicFile } from '@core/files/pictures';
import { LoggerService } from '@core/logging/logger.service';
import { addressOf, contentOf, type LocalMessageFields, MediaType, MessageContentType, type RelayJson } from '@core/records';
import { DbOperationService } from '@db/db-operation.service';
import { KeyedQueue } from '../keyed-queue';

const JPEG_QUALITY = 0.5;
/** A line can die without a word. On one that lives, some more bytes have come by then. */
const LONGEST_SILENCE_MS = 2 * 60_000;
/** In one day, of all senders. They decide how large a file is, and need to store it only once to send it a thousand times. */
const MOST_UNASKED_BYTES = 512 * 1024 * 1024;
/** No file takes more of what is left of them, so that small ones come on such a day, too. */
const LARGEST_SHARE = 1 / 8;

interface Fetching {
  /** Somebody wants to see it now, whatever its size. */
  isAskedFor: boolean;
  isStored: Promise<boolean>;
}

interface UnaskedFile extends Pick<RelayJson, 'fromLinkId'> {
  size: number;
}

/** Fetches the pictures, sounds, films and contact cards of stored messages in the background. */
@Injectable({ providedIn: 'root' })
export class ContentPrefetch {
  private readonly db = inject(DbOperationService);
  private readonly transfer = inject(AttachmentTransfer);
  private readonly loggerService = inject(LoggerService);

  private readonly requests = new KeyedQueue();
  /** By message id and address. */
  private readonly underWay = new Map<string, Fetching>();
  private unasked = { day: '', files: [] as UnaskedFile[] };
  private readonly percentages = signal<Readonly<Record<string, number | undefined>>>({});

  /** Those of one kind one after another: a film holds up no picture, and many pictures not the thumbnails that somebody waits for. */
  request(message: RelayJson): void {
    if (lacksContent(message)) void this.requests.run(`${message.contentType}`, () => this.fetchMissing(message.messageId));
  }

  /**
   * Downloads, decrypts and stores the content, and notes the outcome on the message's row. Whoever asks meanwhile shares
   * the download. Answers whether the content is stored; never rejects. What nobody asked for is given up when it is large.
   */
  storeContentInMediaDb(message: RelayJson, isAskedFor = false): Promise<boolean> {
    const key = `${message.messageId} ${addressOf(message, MediaType.content)}`;
    const fetching = this.underWay.get(key) ?? this.begin(key, message);
    fetching.isAskedFor ||= isAskedFor;
    return fetching.isStored;
  }

  /** How much has come of what somebody waits for; 0 until the first bytes have. Tracked as a signal. */
  percentageOf(message: RelayJson | undefined): number {
    return this.percentages()[message?.messageId ?? ''] ?? 0;
  }

  private begin(key: string, message: RelayJson): Fetching {
    const fetching: Fetching = { isAskedFor: false, isStored: Promise.resolve(false) };
    this.underWay.set(key, fetching);
    fetching.isStored = this.store(message, fetching).finally(() => {
      this.underWay.delete(key);
      this.notePercentage(message, undefined);
    });
    return fetching;
  }

  private async fetchMissing(messageId: string): Promise<void> {
    const message = await this.db.messageTable.getById(messageId);
    if (message && lacksContent(message)) await this.storeContentInMediaDb(message);
  }

  private async store(message: RelayJson, fetching: Fetching): Promise<boolean> {
    const { messageId } = message;
    const outcome = await this.fetchContent(message, fetching).catch(
      async (error: unknown): Promise<LocalMessageFields | undefined> => {
        this.loggerService.error(
          'PayloadProcessorService: error occurred while downloading or decrypting content media',
          messageId,
          error,
        );
        // A picture or a film has its thumbnail to show, and is fetched anew when it is opened.
        if (!shouldContentPresentBeforeRenderingUi(message.contentType)) return undefined;
        return (await this.isCurrent(message)) ? { errorOccured: true, isContentExists: false } : undefined;
      },
    );
    // The table logs a failed write.
    if (outcome) await this.db.messageTable.updateFieldsInMessageDB({ messageId, ...outcome }).catch(() => undefined);
    return !!outcome?.isContentExists;
  }

  private async fetchContent(message: RelayJson, fetching: Fetching): Promise<LocalMessageFields | undefined> {
    const sent = await this.download(message, fetching);
    if (!fetching.isAskedFor) this.unaskedToday().push({ fromLinkId: message.fromLinkId, size: sent.size });
    const isConverted = (await isHeicFile(sent)) && !(await isTooLargeToDraw(sent));
    const content = isConverted ? await convertHeicToJpeg(await sent.arrayBuffer(), JPEG_QUALITY) : sent;
    if (!(await this.db.mediaTable.save(message, content, MediaType.content))) return undefined;
    // The error mark of a picture or a film may be its thumbnail's.
    if (!shouldContentPresentBeforeRenderingUi(message.contentType)) return { isContentExists: true };
    const shown = { isContentExists: true, errorOccured: false };
    if (message.contentType !== MessageContentType.contact) return shown;
    const { name, phone } = contactInfoParser(await sent.text());
    return { ...shown, contactName: name, contactNumber: phone };
  }

  private async download(message: RelayJson, fetching: Fetching): Promise<Blob> {
    const line = new AbortController();
    const giveUp = () => line.abort(new Error('Nothing has come for long'));
    let silence = setTimeout(giveUp, LONGEST_SILENCE_MS);
    const download = this.transfer.download(message, MediaType.content, {
      signal: line.signal,
      isTooLarge: (bytes) => !fetching.isAskedFor && bytes > this.unaskedLeftFor(message) * LARGEST_SHARE,
      onProgress: ({ loaded, total = Number(contentOf(message).size) }) => {
        clearTimeout(silence);
        silence = setTimeout(giveUp, LONGEST_SILENCE_MS);
        if (fetching.isAskedFor && total) this.notePercentage(message, Math.min(100, Math.floor((100 * loaded) / total)));
      },
    });
    return download.finally(() => clearTimeout(silence));
  }

  /** Somebody's own files count twice, so that nobody takes more than half of what the others leave. */
  private unaskedLeftFor({ fromLinkId }: RelayJson): number {
    const taken = this.unaskedToday().map((file) => file.size * (file.fromLinkId === fromLinkId ? 2 : 1));
    return taken.reduce((left, bytes) => left - bytes, MOST_UNASKED_BYTES);
  }

  private unaskedToday(): UnaskedFile[] {
    const day = new Date().toDateString();
    if (this.unasked.day !== day) this.unasked = { day, files: [] };
    return this.unasked.files;
  }

  private notePercentage({ messageId }: RelayJson, percentage: number | undefined): void {
    if (this.percentages()[messageId] !== percentage) this.percentages.update((all) => ({ ...all, [messageId]: percentage }));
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

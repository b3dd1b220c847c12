import { inject, Injectable } from '@angular/core';
import { type AttachmentSecret, createAttachmentSecret } from '@core/files/attachment-cipher';
import { LoggerService } from '@core/logging/logger.service';
import { extensionOf } from '@core/messages/file-icons';
import { contentOf, MediaType, MessageContentType as Type, type RelayJson } from '@core/records';
import { DbOperationService } from '@db/db-operation.service';
import { Alerts } from '@ui/overlays';
import { AttachmentRows } from './attachment-rows';
import { AttachmentPreparation, type PreparedFile } from './preparation/attachment-preparation';
import { ShellMedia } from './preparation/shell-media';
import { type FileType, type OnProgress, UploadAddresses } from './upload-addresses';
import { type UploadJob, UploadQueue } from './upload-queue';

/** Up to this size a document is copied into the store until it is up, so that a retry finds it whatever becomes of the original. */
const MAX_COPIED_BYTES = 32 * 1024 * 1024;
const FILE_TYPES: Partial<Record<Type, FileType>> = { [Type.image]: 'photo', [Type.video]: 'video' };

/** Sends a prepared file as a message: its bubble at once, then, when its turn comes, encryption, upload and publication. */
@Injectable({ providedIn: 'root' })
export class FileUploadService {
  private readonly queue = inject(UploadQueue);
  private readonly rows = inject(AttachmentRows);
  private readonly addresses = inject(UploadAddresses);
  private readonly preparation = inject(AttachmentPreparation);
  private readonly shell = inject(ShellMedia);
  private readonly db = inject(DbOperationService);
  private readonly alerts = inject(Alerts);
  private readonly loggerService = inject(LoggerService);

  /** Resolves once the bubble is stored, and rejects when it can't be. */
  uploadProcessedMedia(record: RelayJson, prepared: PreparedFile): Promise<void> {
    const { contentType, content, file, thumbnail, path, isShowable } = prepared;
    const copy = isShowable || !path || file.size <= MAX_COPIED_BYTES ? file : null;
    const waiting: RelayJson = { ...record, contentType, contentJson: content, uploadStatus: 'pending', absoluteFilePath: path };
    return this.queue.start({
      ...this.jobFor(waiting),
      begin: () => this.rows.begin(waiting, thumbnail, copy, isShowable),
      transfer: (row, signal, onProgress) => this.transfer(row, file, thumbnail, signal, onProgress),
    });
  }

  /** With a new key and new addresses. Also after a restart. */
  async retryUploadMedia(message: RelayJson): Promise<void> {
    const { messageId } = message;
    const begin = async () => (await this.db.messageTable.updateFieldsInMessageDB({ messageId, uploadStatus: 'pending' }))!;
    // A second press is refused. The table logs a failed write, and the bubble goes on offering the retry.
    await this.queue
      .start({ ...this.jobFor(message), begin, transfer: (...args) => this.transferAgain(...args) })
      .catch(() => undefined);
  }

  presentFailureAlert(fileName: string, id?: string): void {
    void this.alerts.present({ id, message: ["Couldn't upload file ", { bold: fileName }, '. Please try again.'] });
  }

  /** When the line is down and thirty files fail, one alert is enough: their bubbles tell the rest. */
  private jobFor(message: RelayJson): Omit<UploadJob, 'begin' | 'transfer'> {
    const onFailure = () => this.presentFailureAlert(contentOf(message).name ?? '', 'upload-failed');
    return { messageId: message.messageId, isQueued: true, onFailure };
  }

  /** From the store's copy, else from the disk. */
  private async transferAgain(row: RelayJson, signal: AbortSignal, onProgress: OnProgress): Promise<Partial<RelayJson>> {
    const [copy, thumbnail] = await Promise.all([this.rows.read(row, MediaType.content), this.rows.read(row, MediaType.thumb)]);
    if (copy) return this.transfer(row, copy, thumbnail, signal, onProgress);

    const [{ name = '', type = '' }, path] = [contentOf(row), row.absoluteFilePath];
    if (!path) throw new Error('The file is no longer here');
    // The row's name and type are those after the conversion.
    const original = new File([await this.shell.read(path)], name, { type: row.contentType === Type.file ? type : '' });
    const again = await this.preparation.prepare(original, false, path);
    const uploaded = await this.transfer(row, again.file, again.thumbnail, signal, onProgress);
    return { ...uploaded, contentType: again.contentType, contentJson: again.content };
  }

  private async transfer(
    row: RelayJson,
    file: Blob,
    thumbnail: Blob | null,
    signal: AbortSignal,
    onProgress: OnProgress,
  ): Promise<Partial<RelayJson>> {
    const secret = createAttachmentSecret();
    const fileType = FILE_TYPES[row.contentType] ?? 'upload';
    const extension = extensionOf(contentOf(row).name ?? '');
    const mainName = `${crypto.randomUUID()}_${Date.now()}${extension && `.${extension}`}`;
    const [main, thumb] = await Promise.all([
      this.addresses.getUploadUrls(mainName, fileType, row),
      thumbnail && this.addresses.getUploadUrls(`${crypto.randomUUID()}.jpeg`, fileType, row),
    ]);
    if (thumb && thumbnail) await this.addresses.upload(thumb, thumbnail, secret, signal);
    const quoteThumbUrl = await this.uploadQuoteThumb(row, secret, signal);
    await this.addresses.upload(main, file, secret, signal, onProgress);
    return {
      ...{ ...secret, quoteThumbUrl, contentUrls: [main.readUrl], contentRemoteFileIds: [main.fileId] },
      ...(thumb && { thumbUrls: [thumb.readUrl], thumbRemoteFileIds: [thumb.fileId] }),
    };
  }

  /** The quoted picture travels under this message's key. Empty when there is none, and when it doesn't get there. */
  private async uploadQuoteThumb(row: RelayJson, secret: AttachmentSecret, signal: AbortSignal): Promise<string> {
    const picture = await this.rows.read(row, MediaType.quoteThumb);
    if (!picture) return '';
    try {
      // The back end expects these as a group's, whatever the conversation.
      const target = { conversationRefId: row.conversationRefId, groupId: row.conversationRefId };
      const address = await this.addresses.getUploadUrls(`${crypto.randomUUID()}.jpeg`, 'photo', target);
      await this.addresses.upload(address, picture, secret, signal);
      return address.readUrl;
    } catch (error) {
      this.loggerService.warn(`FileUploadService: ${row.messageId} goes without its quote's thumbnail`, error);
      return '';
    }
  }
}

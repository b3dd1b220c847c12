import { inject, Injectable, signal } from '@angular/core';
import { type AttachmentSecret, createAttachmentSecret } from '@core/files/attachment-cipher';
import { LoggerService } from '@core/logging/logger.service';
import { extensionOf } from '@core/messages/file-icons';
import { contentOf, MediaType, MessageContentType as Type, type RelayJson } from '@core/records';
import { Alerts, type AlertText } from '@ui/overlays';
import { type LaneName, MediaFetchQueueService } from '../loading/media-fetch-queue.service';
import { AttachmentRows, type WaitingMessage } from './attachment-rows';
import { AttachmentPreparation } from './preparation/attachment-preparation';
import { isPlainFile, kindOfFile, preparationOf, previewAtHand, previewOf } from './preparation/chosen-files';
import { ShellMedia } from './preparation/shell-media';
import { type FileType, type OnProgress, UploadAddresses } from './upload-addresses';
import { SMALL_BYTES, type Transfer, UploadQueue } from './upload-queue';

/** Up to this size a document is copied into the store until it is up, so that a retry finds it whatever becomes of the original. */
const MAX_COPIED_BYTES = 32 * 1024 * 1024;
const FILE_TYPES: Partial<Record<Type, FileType>> = { [Type.image]: 'photo', [Type.video]: 'video' };

/** Sends a chosen file as a message: its bubble at once, then preparation and, when its turn comes, upload and publication. */
@Injectable({ providedIn: 'root' })
export class FileUploadService {
  private readonly queue = inject(UploadQueue);
  private readonly rows = inject(AttachmentRows);
  private readonly addresses = inject(UploadAddresses);
  private readonly preparation = inject(AttachmentPreparation);
  private readonly lanes = inject(MediaFetchQueueService);
  private readonly shell = inject(ShellMedia);
  private readonly alerts = inject(Alerts);
  private readonly loggerService = inject(LoggerService);

  /** Since the person last confirmed an alert. */
  private readonly failedNames = signal<readonly string[]>([]);

  /** Those that can be read. The others are named in an alert. What lies on the disk is looked at when it is prepared. */
  async readable(files: readonly File[]): Promise<File[]> {
    const isReadable = async (file: File) => {
      if (
        (await this.shell.pathOf(file)) ||
        (await file
          .slice(0, 1)
          .arrayBuffer()
          .catch(() => null))
      )
        return true;
      void this.presentFailureAlert(file.name);
      return false;
    };
    const answers = await Promise.all(files.map(isReadable));
    return files.filter((_, index) => answers[index]);
  }

  /** The message as which a file waits for its upload. What doesn't lie on the disk is stored with it. */
  async messageOf(record: RelayJson, file: File, isActualSize: boolean): Promise<WaitingMessage> {
    const absoluteFilePath = await this.shell.pathOf(file);
    // With its size, a picture's bubble has its final shape from the start.
    const { picture = null, width, height } = (await previewAtHand(file)) ?? {};
    const preparation = preparationOf(file, isActualSize);
    const waiting: RelayJson = {
      ...record,
      contentType: preparation === 'as it is' ? Type.file : kindOfFile(file),
      contentJson: { name: file.name, type: file.type, size: file.size, width, height },
      uploadStatus: 'pending',
      preparation,
      absoluteFilePath,
    };
    return this.rows.waiting(waiting, { thumbnail: picture, content: absoluteFilePath ? null : file });
  }

  /** Under a new key and new addresses, with the time of this attempt. */
  async retryUploadMedia(message: RelayJson): Promise<void> {
    // The table logs a failed write, and the bubble goes on offering the retry.
    const row = await this.rows.renew(message, 'pending').catch(() => null);
    if (row) this.start(row);
  }

  /** Prepares, uploads and publishes a stored message. Without the chosen file it goes on with what an earlier attempt has left. */
  start(row: RelayJson, chosen?: File): void {
    // As it was chosen: the conversion may give it another one.
    const { name = '' } = contentOf(row);
    this.queue.start(row, {
      isQueued: true,
      prepare: (signal) =>
        this.prepare(row, signal, chosen).catch((error: unknown) => {
          if (signal.aborted || !chosen || !row.absoluteFilePath) throw error;
          // Whoever saves a document once more before "Send" means that version, which can only be read by its path.
          return this.prepare(row, signal);
        }),
      onFailure: () => void this.presentFailureAlert(name),
    });
  }

  /** One alert names all files that have failed since the last one was confirmed. */
  async presentFailureAlert(fileName: string): Promise<void> {
    const isShown = this.failedNames().length > 0;
    this.failedNames.update((names) => [...names, fileName]);
    if (isShown) return;
    await this.alerts.present({ message: () => failureText(this.failedNames()) });
    this.failedNames.set([]);
  }

  /** A file that was prepared in an earlier attempt lies in the store. */
  private async prepare(row: RelayJson, signal: AbortSignal, chosen?: File): Promise<Transfer> {
    const copy = chosen ?? (await this.rows.read(row, MediaType.content));
    if (copy && !row.preparation) {
      const thumbnail = await this.rows.read(row, MediaType.thumb);
      return this.transferOf(row, copy, thumbnail);
    }
    const { name = '', type = '' } = contentOf(row);
    const path = row.absoluteFilePath ?? '';
    const read = async () => chosen ?? new File([copy ?? (await this.shell.read(path, signal))], name, { type });
    // A film takes long to convert, and has its picture meanwhile.
    if (chosen && row.contentType === Type.video && !row.isThumbExists)
      await this.rows.update(row, {}, { thumbnail: await previewOf(chosen) }, signal);
    const { preparation } = row;
    const prepare = () => this.preparation.prepare({ name, type, path, read }, preparation, signal);
    const prepared = await this.lanes.run(prepare, { lane: preparation === 'smaller' ? laneFor(type) : 'conversion' });
    const { contentType, content, file, thumbnail, isShowable } = prepared;
    const kept = isShowable || !path || file.size <= MAX_COPIED_BYTES ? file : null;
    const fields = { contentType, contentJson: content, preparation: undefined, isContentExists: !!kept && isShowable };
    const storing = this.rows.update(row, fields, { thumbnail, content: kept }, signal);
    storing.catch(() => undefined);
    // While it waits, the person may go on writing in the document, and what was chosen can't be read any more. A small file is
    // held, so that it can leave before it is stored.
    const isHeld = file.size <= SMALL_BYTES;
    const copyOfNow = isHeld ? await file.arrayBuffer() : kept && (await this.rows.read(await storing, MediaType.content));
    return this.transferOf({ ...row, ...fields }, copyOfNow ?? file, thumbnail, storing);
  }

  /** It has ended once the file has also been stored. */
  private transferOf(row: RelayJson, file: Blob | ArrayBuffer, thumbnail: Blob | null, storing?: Promise<unknown>): Transfer {
    const run: Transfer['run'] = async (signal, onProgress) => {
      const [uploaded] = await Promise.all([this.transfer(row, file, thumbnail, signal, onProgress), storing]);
      return uploaded;
    };
    return { bytes: file instanceof Blob ? file.size : file.byteLength, run };
  }

  private async transfer(
    row: RelayJson,
    file: Blob | ArrayBuffer,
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
    const [quoteThumbUrl] = await Promise.all([
      this.uploadQuoteThumb(row, secret, signal),
      thumb && thumbnail && this.addresses.upload(thumb, thumbnail, secret, signal),
      this.addresses.upload(main, file, secret, signal, onProgress),
    ]);
    return {
      ...secret,
      quoteThumbUrl,
      contentUrls: [main.readUrl],
      contentRemoteFileIds: [main.fileId],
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

/** A film that is made smaller takes minutes, which nothing else should wait for. */
function laneFor(type: string): LaneName {
  if (type.startsWith('video/') && !isPlainFile({ type })) return 'film';
  return type === 'image/jpeg' ? 'photo' : 'conversion';
}

function failureText(names: readonly string[]): AlertText {
  const list = names.flatMap((name, index) => [index > 0 ? ', ' : '', { bold: name }]);
  return [`Couldn't upload file${names.length > 1 ? 's' : ''} `, ...list, '. Please try again.'];
}

import { randomUUID } from 'node:crypto';
import { createReadStream, mkdirSync, rmSync } from 'node:fs';
import { copyFile, stat, writeFile } from 'node:fs/promises';
import { dirname, extname, join, parse } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { FILE_PIECE_BYTES, type FileReadRequest, type MediaCompressionRequest } from '@core/records';
import { eLogger } from '../../configuration/logger';
import type { SendToPage } from '../../configuration/page-link';
import { lastPathComponent } from '../file-names';
import { convert, getVideoMetadata, transcodingOptions } from './ffmpeg';
import { decodeHeic, isHeic } from './heic';

/** For what takes a second or two. A file that needs longer keeps its tool waiting for something that never comes. */
const QUICK_WORK_MS = 60_000;

/** A larger file would hold up whoever gets it as text. */
const MOST_BYTES_IN_ANSWER = 2 * 1024 * 1024;

/** As PNG, a GIF would not move, and a photo would be several times as large. By type or by name. */
const STAYS_AS_IT_IS = /^image\/(gif|jpe?g)$|\.(gif|jpe?g|jfif)$/i;

interface MediaFile {
  path: string;
  fileName: string;
  mimeType: string;
}

/** Prepares attachments for sending. Whatever cannot be converted goes to the page as it is. */
export class MediaService {
  /** By message id. */
  private readonly conversions = new Map<string, AbortController>();
  /** What the page has yet to fetch, by its address there. */
  private readonly pieces = new Map<string, Buffer>();

  constructor(
    private readonly readClipboardImage: () => Promise<Buffer | undefined>,
    private readonly send: SendToPage,
    /** Nobody else writes there. */
    private readonly workplace: () => string,
  ) {}

  compressVideo(request: MediaCompressionRequest): Promise<void> {
    return this.compress(request, 'video', async (source, folder, signal) => {
      const { video } = await getVideoMetadata(source.path, soon(signal));
      const path = join(folder, `converted${extname(lastPathComponent(source.fileName))}`);
      await convert(source.path, path, transcodingOptions(video), signal);
      return { ...source, path };
    });
  }

  /** Without a path, the picture is the one on the clipboard. */
  compressImage(request: MediaCompressionRequest): Promise<void> {
    return this.compress(request, 'image', async (source, folder, signal) => {
      if (STAYS_AS_IT_IS.test(source.mimeType) || STAYS_AS_IT_IS.test(source.path)) return source;
      const path = join(folder, 'converted.png');
      // Where it lies, a name like "photo%d.png" would stand for a whole series of files.
      const readable = join(folder, `original${isHeic(source.path) ? '.pam' : extname(source.path)}`);
      if (isHeic(source.path)) await decodeHeic(source.path, readable);
      else await copyFile(source.path, readable);
      await convert(readable, path, [], soon(signal));
      return { path, fileName: `${parse(source.path).name}.png`, mimeType: 'image/png' };
    });
  }

  /** Answers with an address at which the page finds the piece. */
  async readFile(request: FileReadRequest): Promise<void> {
    const { filePath, offset } = request;
    try {
      const bytes = await read(filePath, offset);
      const address = `/file-piece/${randomUUID()}`;
      this.pieces.set(address, bytes);
      this.send('file-read-complete', { ...request, data: address });
      const folder = dirname(filePath);
      if (bytes.length < FILE_PIECE_BYTES && dirname(folder) === this.workplace()) remove(folder);
    } catch (error) {
      eLogger.error('Error on reading file data :', request.messageId, error);
      this.send('file-read-error', { data: (error as Error).message, messageId: request.messageId });
    }
  }

  /** Gives it once. */
  takePiece(url: string): Buffer | undefined {
    const { pathname } = new URL(url);
    const piece = this.pieces.get(pathname);
    this.pieces.delete(pathname);
    return piece;
  }

  cancel(messageId: string): void {
    this.conversions.get(messageId)?.abort();
  }

  /** Also clears away what a run that was killed has left. */
  cancelAll(): void {
    for (const conversion of this.conversions.values()) conversion.abort();
    this.pieces.clear();
    remove(this.workplace());
  }

  /** The work is done in a folder that only the user can enter, and that goes once the page has the result. */
  private async compress(
    request: MediaCompressionRequest,
    kind: 'video' | 'image',
    conversion: (source: MediaFile, folder: string, signal: AbortSignal) => Promise<MediaFile>,
  ): Promise<void> {
    const { filePath = '', contentType = '', mimeType = contentType, ...echoed } = request;
    let source: MediaFile = { path: filePath, fileName: request.fileName, mimeType };
    let converted: MediaFile | undefined;
    let folder: string | undefined;
    const stop = new AbortController();
    this.conversions.set(request.messageId, stop);
    try {
      folder = join(this.workplace(), randomUUID());
      mkdirSync(folder, { recursive: true, mode: 0o700 });
      if (kind === 'image' && !filePath) source = await this.saveClipboardImage(folder, request.fileName);
      converted = await conversion(source, folder, stop.signal);
    } catch (error) {
      eLogger.error(`error in compressing ${kind}:`, request.messageId, error);
      eLogger.info(`Sending original ${kind}`);
    }
    this.conversions.delete(request.messageId);
    const toBeRead = !stop.signal.aborted && (await this.sendCompressedVideoDataToApp(echoed, converted ?? source, source.path));
    if (folder && !(toBeRead && toBeRead.startsWith(folder))) remove(folder);
  }

  private async saveClipboardImage(folder: string, wantedName: string): Promise<MediaFile> {
    const image = await this.readClipboardImage();
    if (!image) throw new Error('The clipboard holds no picture');
    const cleanName = (lastPathComponent(wantedName ?? '') || 'clipboard.png').replace(/[\0<>:"|?*]/g, '_');
    const fileName = `${randomUUID()}-${cleanName}${/\.png$/i.test(cleanName) ? '' : '.png'}`;
    const path = join(folder, fileName);
    await writeFile(path, image);
    return { path, fileName, mimeType: 'image/png' };
  }

  /** Gives the path of a file that is too large for the answer, and that the page has yet to read. */
  private async sendCompressedVideoDataToApp(echoed: MediaCompressionRequest, file: MediaFile, absoluteFilePath: string) {
    const answer = { ...echoed, fileName: file.fileName, mimeType: file.mimeType, absoluteFilePath };
    try {
      const isLarge = (await stat(file.path)).size > MOST_BYTES_IN_ANSWER;
      const content = isLarge
        ? { data: '', largeFilePath: file.path }
        : { data: dataUrlOf(await read(file.path), file.mimeType) };
      this.send('compression:complete', { ...answer, ...content });
      eLogger.info('compressed file data url generated', echoed.messageId);
      return content.largeFilePath;
    } catch (error) {
      eLogger.error('error reading file:', echoed.messageId, error);
      this.send('compression:error', { ...answer, data: '' });
      return undefined;
    }
  }
}

function remove(folder: string): void {
  // On Windows, ffmpeg holds its file for a moment after it was killed.
  rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 });
}

function soon(signal: AbortSignal): AbortSignal {
  return AbortSignal.any([signal, AbortSignal.timeout(QUICK_WORK_MS)]);
}

/** One piece, or without an offset the whole file. */
function read(path: string, offset?: number): Promise<Buffer> {
  return buffer(createReadStream(path, offset === undefined ? {} : { start: offset, end: offset + FILE_PIECE_BYTES - 1 }));
}

function dataUrlOf(bytes: Buffer, type: string): string {
  return `data:${type};base64,${bytes.toString('base64')}`;
}

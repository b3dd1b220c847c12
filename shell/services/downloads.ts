import { createDecipheriv, type DecipherGCM } from 'node:crypto';
import { closeSync, createWriteStream, mkdirSync, openSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import type { DownloadRequest } from '@core/records';
import { eLogger } from '../configuration/logger';
import type { SendToPage } from '../configuration/page-link';
import { lastPathComponent } from './file-names';
import { request } from './http-client';
import { writePrivateFile } from './storage/private-file';

const TAG_LENGTH = 16;
/** Lets the next chunks be decrypted while the disk is busy with the last ones. */
const WRITE_BUFFER_BYTES = 1024 * 1024;
const LONGEST_SILENCE_MS = 60_000;
/** Of a file's name, in UTF-8. */
const MAX_NAME_BYTES = 255;

interface RunningDownload {
  isEncrypted: boolean;
  /** Where it lies as long as it isn't whole, so that even a crash leaves no file that looks so; at last its own place, too. */
  paths: string[];
  stop: AbortController;
}

/** Saves files into the Downloads folder, decrypting them as they arrive. One that does not complete leaves no file. */
export class Downloads {
  private readonly downloadState = new Map<string, RunningDownload>();

  constructor(
    private readonly folder: () => string,
    /** The path of a file that names those which aren't whole yet. */
    private readonly note: () => string,
    /** The back end's origins. A file's address comes from its sender, and may lead to nothing else that is private. */
    private readonly endpoints: readonly string[],
    private readonly send: SendToPage,
    private readonly longestSilenceMs = LONGEST_SILENCE_MS,
  ) {}

  /** After a crash. */
  removeLeftovers(): void {
    const note = this.note();
    // The note goes as well: another program may use such a name next.
    removeFiles([...partsNamedIn(note), note]);
  }

  /** Settles when the download has ended; how it ended goes to the page. */
  async start({ url, attachmentKey, attachmentIV, properties }: DownloadRequest): Promise<void> {
    const { downloadId, filename, srcPreview } = properties;
    if (this.downloadState.has(downloadId)) return; // the answer to the running one serves both
    let download: RunningDownload | undefined;
    try {
      const decipher = attachmentKey ? createDecipheriv('aes-256-gcm', bytesOf(attachmentKey), bytesOf(attachmentIV)) : undefined;
      const [folder, name] = [this.folder(), lastPathComponent(filename) || 'download'];
      mkdirSync(folder, { recursive: true });
      const part = createUniqueFile(folder, `${name}.part`);
      const file = createWriteStream(part.path, { fd: part.descriptor, highWaterMark: WRITE_BUFFER_BYTES });
      download = { isEncrypted: !!decipher, paths: [part.path], stop: new AbortController() };
      this.downloadState.set(downloadId, download);
      this.noteParts();
      eLogger.info('download-info-properties', { downloadId, isEncrypted: download.isEncrypted });

      const { signal } = download.stop;
      await pipeline(decipher ? this.decrypted(url, decipher, downloadId, signal) : this.plain(url, signal), file, { signal });
      signal.throwIfAborted();
      const { path: filePath, descriptor } = createUniqueFile(folder, name);
      download.paths.push(filePath);
      closeSync(descriptor);
      renameSync(part.path, filePath);
      this.downloadState.delete(downloadId);
      this.noteParts();
      markAsForeign(filePath);
      this.send('download complete', { uri: filePath, downloadId, srcPreview });
      eLogger.info('Finished downloading', downloadId);
    } catch (error) {
      if (download?.stop.signal.aborted) return;
      eLogger.error('EDownload: download error', downloadId, error);
      this.discard(downloadId);
      this.send('download-aborted', { downloadId, clear: false, error: (error as Error).message || 'The download failed' });
    }
  }

  /** Ends a running decrypting download; does nothing for any other id. */
  abortDownload(downloadId: string, clear = false): void {
    if (!this.downloadState.get(downloadId)?.isEncrypted) return;
    this.discard(downloadId);
    this.send('download-aborted', { downloadId, clear });
  }

  cancelAll(): void {
    for (const [downloadId, { isEncrypted }] of this.downloadState) {
      this.discard(downloadId);
      if (isEncrypted) this.send('download-aborted', { downloadId, clear: false });
      else this.send('download not saved', downloadId);
    }
  }

  private discard(downloadId: string): void {
    const download = this.downloadState.get(downloadId);
    if (!download) return;
    this.downloadState.delete(downloadId);
    download.stop.abort();
    removeFiles(download.paths);
    this.noteParts();
  }

  private noteParts(): void {
    const paths = [...this.downloadState.values()].flatMap((download) => download.paths);
    try {
      writePrivateFile(this.note(), JSON.stringify(paths));
    } catch (error) {
      eLogger.warn('EDownload: a crash would leave unfinished files', error);
    }
  }

  /** The body ends with the tag, so its last bytes so far are always held back. */
  private async *decrypted(url: string, decipher: DecipherGCM, downloadId: string, signal: AbortSignal): AsyncGenerator<Buffer> {
    const { response } = await this.request(url, signal);
    const length = response.headers['content-length'];
    const total = length === undefined ? undefined : Number(length);
    let heldBack: Buffer = Buffer.alloc(0);
    let loaded = 0;

    for await (const chunk of response as AsyncIterable<Buffer>) {
      signal.throwIfAborted();
      loaded += chunk.length;
      this.send('download-progress', { downloadId, progress: { loaded, total } });
      const bytes = Buffer.concat([heldBack, chunk]);
      heldBack = bytes.subarray(-TAG_LENGTH);
      yield decipher.update(bytes.subarray(0, -TAG_LENGTH));
    }
    if (heldBack.length < TAG_LENGTH) throw new Error('The file is too short');
    yield decipher.setAuthTag(heldBack).final();
  }

  private async *plain(url: string, signal: AbortSignal): AsyncGenerator<Buffer> {
    const dataStart = /^data:[^,]*;base64,/.exec(url)?.[0].length;
    if (dataStart) yield bytesOf(url.slice(dataStart));
    else if (url.startsWith('data:')) yield Buffer.from(await (await fetch(url)).arrayBuffer());
    else yield* (await this.request(url, signal)).response;
  }

  private request(address: string, signal: AbortSignal) {
    return request(address, { signal, timeout: this.longestSilenceMs }, ({ origin }) => this.endpoints.includes(origin));
  }
}

/** Another program may hold one, such as a virus scanner. That must not keep the shell from going on. */
function removeFiles(paths: string[]): void {
  for (const path of paths) {
    try {
      rmSync(path, { force: true });
    } catch (error) {
      eLogger.warn('EDownload: an unfinished file stays', (error as NodeJS.ErrnoException).code);
    }
  }
}

function partsNamedIn(note: string): string[] {
  try {
    return JSON.parse(readFileSync(note, 'utf8')) as string[];
  } catch {
    return []; // nothing has been downloaded yet
  }
}

/** Creating the file is what reserves its name. */
function createUniqueFile(folder: string, fileName: string): { path: string; descriptor: number } {
  for (let copy = 0; ; copy++) {
    const path = join(folder, nameOfCopy(fileName, copy));
    try {
      return { path, descriptor: openSync(path, 'wx') };
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
    }
  }
}

/** "report.pdf", "report (1).pdf" and so on; a name that begins with its only dot has no extension. Names from other systems can be too long for this one's disk. */
function nameOfCopy(fileName: string, copy: number): string {
  const extension = /(?<=.)(\.[^.]{0,32})?$/.exec(fileName)![0];
  const end = copy === 0 ? extension : ` (${copy})${extension}`;
  const stem = Buffer.from(fileName.slice(0, fileName.length - extension.length));
  // As a stream, the decoder leaves out a letter that is cut in two.
  return new TextDecoder().decode(stem.subarray(0, MAX_NAME_BYTES - Buffer.byteLength(end)), { stream: true }) + end;
}

/** Windows and its programs then open the file with care. macOS marks every file that the program writes. */
function markAsForeign(filePath: string): void {
  if (process.platform !== 'win32') return;
  try {
    writeFileSync(`${filePath}:Zone.Identifier`, '[ZoneTransfer]\r\nZoneId=3\r\n');
  } catch {
    // The disk keeps no such marks.
  }
}

const bytesOf = (base64: string) => Buffer.from(base64, 'base64');

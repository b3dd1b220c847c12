import { inject, Injectable, Injector } from '@angular/core';
import { addressOf, MediaType, type RelayJson } from '../records';
import { download, type DownloadAnswer, DownloadError, type DownloadJob, type DownloadProgress } from './work/download';

/** The back end's help with a read address that has expired. */
export abstract class FileAddresses {
  abstract regenerateFileUrl(conversationId: string, remoteFileId: string): Promise<{ url: string }>;
}

export interface TransferOptions {
  signal?: AbortSignal;
  onProgress?: (progress: DownloadProgress) => void;
  /** Asked when the storage tells the size, and again whenever bytes have come. True ends the download. */
  isTooLarge?: (bytes: number) => boolean;
}

/** Tells one file from another. It lacks the address's signature, so it survives a renewal and may be logged. */
export function fileKeyOf(message: RelayJson, kind = MediaType.content): string {
  return addressOf(message, kind).split('?')[0];
}

/** Brings a message's files from the storage, decrypted. */
@Injectable({ providedIn: 'root' })
export class AttachmentTransfer {
  private readonly injector = inject(Injector);

  /**
   * An address that has expired is renewed once. Rejects on every other failure, and when a single byte was changed. The result
   * has no type: the one that a peer names must not decide how the browser treats the bytes.
   */
  async download(message: RelayJson, kind: MediaType, { signal, onProgress, isTooLarge }: TransferOptions = {}): Promise<Blob> {
    const limit = new AbortController();
    const stopped = AbortSignal.any([limit.signal, ...(signal ? [signal] : [])]);
    const report = (progress: DownloadProgress) => {
      const { loaded, total = 0 } = progress;
      if (isTooLarge?.(Math.max(loaded, total))) limit.abort(new Error('The file is larger than it may be'));
      else onProgress?.(progress);
    };
    // The browser copies what comes fast on the thread that has asked for it. A thumbnail is too small for that to be felt.
    const load = kind === MediaType.content ? downloadInWorker : download;
    const { attachmentKey, attachmentIV } = message;
    const from = (address: string) => load({ address, secret: { attachmentKey, attachmentIV } }, report, stopped);
    try {
      return await from(addressOf(message, kind));
    } catch (error) {
      stopped.throwIfAborted();
      if (!(error instanceof DownloadError) || error.reason !== 'unanswered') throw error;
      return from(await this.renewAddress(message, kind));
    }
  }

  async renewAddress(message: RelayJson, kind: MediaType): Promise<string> {
    const fileId = remoteFileIdOf(message, kind);
    if (!fileId) throw new Error(`The message names no ${kind} file`);
    return (await this.injector.get(FileAddresses).regenerateFileUrl(message.conversationRefId, fileId)).url;
  }
}

function downloadInWorker(
  job: DownloadJob,
  onProgress: (progress: DownloadProgress) => void,
  signal: AbortSignal,
): Promise<Blob> {
  signal.throwIfAborted();
  const worker = new Worker(new URL('./work/download.worker', import.meta.url), { type: 'module' });
  return new Promise<Blob>((resolve, reject) => {
    signal.addEventListener('abort', () => reject(signal.reason as Error));
    worker.onerror = () => reject(new DownloadError('The worker could not be started'));
    worker.onmessage = ({ data }: MessageEvent<DownloadAnswer>) => {
      if ('progress' in data) onProgress(data.progress);
      else if ('file' in data) resolve(data.file);
      else reject(new DownloadError(data.failure.message, data.failure.reason));
    };
    worker.postMessage(job);
  }).finally(() => worker.terminate());
}

function remoteFileIdOf({ contentRemoteFileIds, thumbRemoteFileIds }: RelayJson, kind: MediaType): string | undefined {
  return { content: contentRemoteFileIds, thumb: thumbRemoteFileIds, quoteThumb: undefined }[kind]?.[0];
}

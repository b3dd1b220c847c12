import { inject, Injectable, Injector } from '@angular/core';
import { MediaType, type RelayJson } from '../records';

/** The back end's help with a read address that has expired. */
export abstract class FileAddresses {
  abstract regenerateFileUrl(conversationId: string, remoteFileId: string): Promise<{ url: string }>;
}

export interface TransferOptions {
  signal?: AbortSignal;
  /** Bytes; `total` is missing when the storage doesn't tell it. */
  onProgress?: (progress: { loaded: number; total?: number }) => void;
  /** Asked when the storage tells the size, and again whenever bytes have come. True ends the download. */
  isTooLarge?: (bytes: number) => boolean;
}

export class FileTooLarge extends Error {}

const EXPIRED = 403;
const PIECE_BYTES = 1024 * 1024;

/** Where a message's file lies in the storage; empty when it has no such file. */
export function addressOf(message: RelayJson, kind: MediaType): string {
  const { contentUrls, thumbUrls, quoteThumbUrl } = message;
  const address: unknown = { content: contentUrls?.[0], thumb: thumbUrls?.[0], quoteThumb: quoteThumbUrl }[kind];
  return typeof address === 'string' ? address.trim() : '';
}

/** Tells one file from another. It lacks the address's signature, so it survives a renewal and may be logged. */
export function fileKeyOf(message: RelayJson, kind = MediaType.content): string {
  return addressOf(message, kind).split('?')[0];
}

/** Brings a message's files from the storage, still encrypted. */
@Injectable({ providedIn: 'root' })
export class AttachmentTransfer {
  private readonly injector = inject(Injector);

  /** An address that has expired is renewed once. Rejects on every other failure. */
  async fetchEncrypted(message: RelayJson, kind: MediaType, options: TransferOptions = {}): Promise<Blob> {
    const { signal } = options;
    // A refusal without the cross-origin header looks like no answer at all.
    let response = await request(addressOf(message, kind), signal).catch(() => null);
    signal?.throwIfAborted();
    if (!response || response.status === EXPIRED) response = await request(await this.renewAddress(message, kind), signal);
    if (!response.ok) throw new Error(`Storage answered ${response.status}`);
    return bodyOf(response, options);
  }

  async renewAddress(message: RelayJson, kind: MediaType): Promise<string> {
    const fileId = remoteFileIdOf(message, kind);
    if (!fileId) throw new Error(`The message names no ${kind} file`);
    return (await this.injector.get(FileAddresses).regenerateFileUrl(message.conversationRefId, fileId)).url;
  }
}

/** The address comes from a peer, so it gets neither token nor cookie. A body that failed to decrypt must not come again from a cache. */
async function request(address: string, signal?: AbortSignal): Promise<Response> {
  if (!/^https?:\/\//i.test(address)) throw new Error('Not a web address');
  return fetch(address, { credentials: 'omit', cache: 'no-store', signal });
}

/**
 * Counts the bytes as they come, since a storage may tell a false size, or none. They are all read into the same piece of
 * memory, and the browser takes them from there, so that the page never holds a large file.
 */
async function bodyOf({ headers, body }: Response, { onProgress, isTooLarge }: TransferOptions): Promise<Blob> {
  const total = Number(headers.get('content-length')) || undefined;
  const pieces: Blob[] = [];
  const reader = body?.getReader({ mode: 'byob' });
  let [memory, filled, loaded] = [new ArrayBuffer(PIECE_BYTES), 0, 0];
  try {
    for (;;) {
      if (isTooLarge?.(Math.max(loaded, total ?? 0))) throw new FileTooLarge('The file is larger than it may be');
      const part = await reader?.read(new Uint8Array(memory, filled));
      if (part?.value) {
        memory = part.value.buffer;
        filled += part.value.length;
        loaded += part.value.length;
      }
      const isWhole = !part || part.done;
      if (isWhole || filled === PIECE_BYTES) {
        pieces.push(new Blob([new Uint8Array(memory, 0, filled)]));
        filled = 0;
      }
      if (isWhole) return new Blob(pieces);
      onProgress?.({ loaded, total });
    }
  } finally {
    reader?.cancel().catch(() => undefined);
  }
}

function remoteFileIdOf({ contentRemoteFileIds, thumbRemoteFileIds }: RelayJson, kind: MediaType): string | undefined {
  return { content: contentRemoteFileIds, thumb: thumbRemoteFileIds, quoteThumb: undefined }[kind]?.[0];
}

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
}

const EXPIRED = 403;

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
  async fetchEncrypted(message: RelayJson, kind: MediaType, { signal, onProgress }: TransferOptions = {}): Promise<ArrayBuffer> {
    // A refusal without the cross-origin header looks like no answer at all.
    let response = await request(addressOf(message, kind), signal).catch(() => null);
    signal?.throwIfAborted();
    if (!response || response.status === EXPIRED) response = await request(await this.renewAddress(message, kind), signal);
    if (!response.ok) throw new Error(`Storage answered ${response.status}`);
    return (onProgress ? withProgress(response, onProgress) : response).arrayBuffer();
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

function withProgress(response: Response, report: NonNullable<TransferOptions['onProgress']>): Response {
  const total = Number(response.headers.get('content-length')) || undefined;
  let loaded = 0;
  const counter = new TransformStream<Uint8Array, Uint8Array>({
    transform(chunk, output) {
      loaded += chunk.length;
      report({ loaded, total });
      output.enqueue(chunk);
    },
  });
  return new Response(response.body?.pipeThrough(counter));
}

function remoteFileIdOf({ contentRemoteFileIds, thumbRemoteFileIds }: RelayJson, kind: MediaType): string | undefined {
  return { content: contentRemoteFileIds, thumb: thumbRemoteFileIds, quoteThumb: undefined }[kind]?.[0];
}

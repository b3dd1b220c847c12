import type { Provider } from '@angular/core';
import { FileAddresses } from '@core/files/attachment-transfer';
import { DownloadWorker } from '@core/files/testing/download-worker';
import { MessageContentType, type RelayJson } from '@core/records';
import { testMessage } from '@db/testing/rows';
import { vi } from 'vitest';

/** How the storage answers one request; a number is a status. "huge" claims a size of 1 GB, "endless" claims none. */
export type StorageAnswer = 'file' | 'changed-byte' | 'no-answer' | 'huge' | 'endless' | number | Promise<'file'>;

const [KEY, IV] = [new Uint8Array(32).fill(7), new Uint8Array(12).fill(9)];
const base64Of = (bytes: Uint8Array) => btoa(String.fromCharCode(...bytes));

/** Takes the place of `fetch`, of a download's worker, and of the renewal of addresses. Undo it with `vi.unstubAllGlobals`. */
export class TestStorage {
  /** The last parts of the addresses that were asked for. */
  readonly asked: string[] = [];
  readonly provider: Provider = {
    provide: FileAddresses,
    useValue: { regenerateFileUrl: (_: string, id: string) => Promise.resolve({ url: `https://storage.example/new-${id}` }) },
  };

  /** The answers are used up in order; after them it gives the file. */
  constructor(
    private readonly answers: StorageAnswer[] = [],
    private readonly file = new Uint8Array(100),
  ) {
    vi.stubGlobal('Worker', DownloadWorker);
    vi.stubGlobal('fetch', (address: string) => this.answer(address));
  }

  private async answer(address: string): Promise<Response> {
    this.asked.push(address.replace(/^.*\//, ''));
    const answer = await (this.answers.shift() ?? 'file');
    if (answer === 'no-answer') throw new TypeError('Failed to fetch');
    if (typeof answer === 'number') return new Response(null, { status: answer });
    const key = await crypto.subtle.importKey('raw', KEY, 'AES-GCM', false, ['encrypt']);
    const body = new Uint8Array(await crypto.subtle.encrypt({ name: 'AES-GCM', iv: IV }, key, this.file));
    if (answer === 'changed-byte') body[0] ^= 1;
    if (answer === 'endless') {
      return new Response(new ReadableStream({ type: 'bytes', pull: (output) => output.enqueue(new Uint8Array(1e6)) }));
    }
    return new Response(body, { headers: answer === 'huge' ? { 'content-length': '1000000000' } : {} });
  }
}

/** A message whose files "content" and "thumb" lie in the test storage. */
export function fileMessage(contentType = MessageContentType.file, fields: Partial<RelayJson> = {}): RelayJson {
  return testMessage(1, {
    contentType,
    contentJson: { name: 'plan.pdf', size: 100 },
    attachmentKey: base64Of(KEY),
    attachmentIV: base64Of(IV),
    contentUrls: ['https://storage.example/content'],
    contentRemoteFileIds: ['content'],
    thumbUrls: ['https://storage.example/thumb'],
    thumbRemoteFileIds: ['thumb'],
    ...fields,
  });
}

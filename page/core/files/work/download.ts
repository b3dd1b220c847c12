import type { AttachmentSecret } from '../attachment-cipher';
import { bytesOf } from '../data-url';
import { PIECE_BYTES, PiecewiseDecryption, TAG_BYTES } from './piecewise-cipher';

export interface DownloadJob {
  address: string;
  secret: AttachmentSecret;
}

/** Bytes; `total` is missing when the storage doesn't tell it. */
export interface DownloadProgress {
  loaded: number;
  total?: number;
}

/** "unanswered": the address may have expired. "undecipherable": the file is not what was encrypted, or the key is malformed. */
export type DownloadFailure = 'unanswered' | 'undecipherable';

export class DownloadError extends Error {
  constructor(
    message: string,
    readonly reason?: DownloadFailure,
  ) {
    super(message);
  }
}

const EXPIRED = 403;

/**
 * Fetches a file and decrypts it as it comes, always through the same piece of memory. The bytes are counted, since a storage may
 * tell a false size, or none.
 */
export async function download(
  { address, secret }: DownloadJob,
  onProgress: (progress: DownloadProgress) => void,
  signal: AbortSignal,
): Promise<Blob> {
  // A refusal without the cross-origin header looks like no answer at all.
  const response = await request(address, signal).catch(() => null);
  if (!response || response.status === EXPIRED) throw new DownloadError('The storage gave no file', 'unanswered');
  if (!response.ok || !response.body) throw new DownloadError(`Storage answered ${response.status}`);
  const total = Number(response.headers.get('content-length')) || undefined;
  const reader = response.body.getReader({ mode: 'byob' });
  try {
    const decryption = await genuine(() =>
      PiecewiseDecryption.begin(bytesOf(secret.attachmentKey), bytesOf(secret.attachmentIV)),
    );
    let [memory, filled, loaded] = [new ArrayBuffer(PIECE_BYTES + TAG_BYTES), 0, 0];
    for (;;) {
      onProgress({ loaded, total });
      signal.throwIfAborted();
      const { value, done } = await reader.read(new Uint8Array(memory, filled));
      if (!value) throw new DownloadError('The download was ended');
      memory = value.buffer;
      filled += value.length;
      loaded += value.length;
      if (!done && filled < memory.byteLength) continue;
      // What came last may be the tag.
      const read = new Uint8Array(memory, 0, filled);
      await decryption.add(read.subarray(0, -TAG_BYTES));
      const rest = read.slice(-TAG_BYTES);
      if (done) return await genuine(() => decryption.end(rest));
      new Uint8Array(memory).set(rest);
      filled = rest.length;
    }
  } finally {
    reader.cancel().catch(() => undefined);
  }
}

/** What a worker tells of its download. Progress comes until one of the others does. */
export type DownloadAnswer =
  { progress: DownloadProgress } | { file: Blob } | { failure: Pick<DownloadError, 'message' | 'reason'> };

export function answerDownload(
  job: DownloadJob,
  answer: (answer: DownloadAnswer) => void,
  signal = new AbortController().signal,
): void {
  download(job, (progress) => answer({ progress }), signal).then(
    (file) => answer({ file }),
    ({ message, reason }: DownloadError) => answer({ failure: { message, reason } }),
  );
}

/** The address comes from a peer, so it gets neither token nor cookie. A body that failed to decrypt must not come again from a cache. */
async function request(address: string, signal: AbortSignal): Promise<Response> {
  if (!/^https?:\/\//i.test(address)) throw new Error('Not a web address');
  return fetch(address, { credentials: 'omit', cache: 'no-store', signal });
}

async function genuine<Result>(decrypt: () => Result | Promise<Result>): Promise<Result> {
  try {
    return await decrypt();
  } catch (error) {
    throw new DownloadError(String(error), 'undecipherable');
  }
}

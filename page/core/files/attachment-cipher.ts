import { bytesOf } from './data-url';
import { askWorker, type OnShareDone } from './work/ask-worker';
import type { EncryptionJob } from './work/encryption.worker';

/** The cipher of every file that travels with a message: AES-256-GCM, the 16-byte tag after the ciphertext. */
export const ATTACHMENT_ALGORITHM = 'AES-GCM';

/** Base64 of 32 and of 12 bytes, as a message carries them. */
export interface AttachmentSecret {
  attachmentKey?: string;
  attachmentIV?: string;
}

/** Web Crypto holds a file three times over and copies it on the page's thread, so a larger one goes piecewise in a worker. */
const MAX_WHOLE_BYTES = 8 * 1024 * 1024;

/** A new key and IV, in the fields of a message. They serve that message's files and no later version of them. */
export function createAttachmentSecret(): Required<AttachmentSecret> & { attachmentAlgorithm: string } {
  const random = (length: number) => btoa(String.fromCharCode(...crypto.getRandomValues(new Uint8Array(length))));
  return { attachmentAlgorithm: ATTACHMENT_ALGORITHM, attachmentKey: random(32), attachmentIV: random(12) };
}

/** Rejects when the file can't be read. Only of a large one is it told how far it is. */
export async function encryptAttachment(
  file: Blob | ArrayBuffer,
  secret: AttachmentSecret,
  signal?: AbortSignal,
  onShareDone?: OnShareDone,
): Promise<Blob> {
  const [key, iv] = [bytesOf(secret.attachmentKey), bytesOf(secret.attachmentIV)];
  const plain = file instanceof Blob && file.size <= MAX_WHOLE_BYTES ? await file.arrayBuffer() : file;
  const encrypted = await (plain instanceof Blob
    ? encryptInWorker({ file: plain, key, iv }, signal, onShareDone)
    : crypto.subtle.encrypt({ name: ATTACHMENT_ALGORITHM, iv }, await keyOf(key), plain));
  return new Blob([encrypted], { type: 'application/octet-stream' });
}

function encryptInWorker(job: EncryptionJob, signal?: AbortSignal, onShareDone?: OnShareDone): Promise<Blob> {
  const worker = new Worker(new URL('./work/encryption.worker', import.meta.url), { type: 'module' });
  return askWorker(worker, job, signal, onShareDone);
}

function keyOf(rawKey: Uint8Array<ArrayBuffer>): Promise<CryptoKey> {
  return crypto.subtle.importKey('raw', rawKey, ATTACHMENT_ALGORITHM, false, ['encrypt']);
}

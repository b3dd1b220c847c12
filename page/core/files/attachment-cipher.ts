import { bytesOf } from './data-url';
import { askWorker } from './work/ask-worker';
import type { CipherJob } from './work/cipher.worker';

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

/** Rejects when the file can't be read. */
export async function encryptAttachment(file: Blob, secret: AttachmentSecret, signal?: AbortSignal): Promise<Blob> {
  const [key, iv] = [bytesOf(secret.attachmentKey), bytesOf(secret.attachmentIV)];
  const encrypted = await (file.size > MAX_WHOLE_BYTES
    ? inWorker({ file, key, iv, isEncrypted: false }, signal)
    : crypto.subtle.encrypt({ name: ATTACHMENT_ALGORITHM, iv }, await keyOf(secret), await file.arrayBuffer()));
  return new Blob([encrypted], { type: 'application/octet-stream' });
}

/**
 * Rejects when the key is malformed or a single byte was changed. The result has no type: the one that a peer names must not
 * decide how the browser treats the bytes.
 */
export async function decryptAttachment(encrypted: Blob, secret: AttachmentSecret): Promise<Blob> {
  const [key, iv] = [bytesOf(secret.attachmentKey), bytesOf(secret.attachmentIV)];
  if (encrypted.size > MAX_WHOLE_BYTES) return inWorker({ file: encrypted, key, iv, isEncrypted: true });
  const bytes = new Uint8Array(await encrypted.arrayBuffer());
  return new Blob([await crypto.subtle.decrypt({ name: ATTACHMENT_ALGORITHM, iv }, await keyOf(secret), bytes)]);
}

function inWorker(job: CipherJob, signal?: AbortSignal): Promise<Blob> {
  return askWorker(new Worker(new URL('./work/cipher.worker', import.meta.url), { type: 'module' }), job, signal);
}

function keyOf({ attachmentKey }: AttachmentSecret): Promise<CryptoKey> {
  return crypto.subtle.importKey('raw', bytesOf(attachmentKey), ATTACHMENT_ALGORITHM, false, ['encrypt', 'decrypt']);
}

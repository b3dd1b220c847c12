/** The cipher of every file that travels with a message: AES-256-GCM, the 16-byte tag after the ciphertext. */
export const ATTACHMENT_ALGORITHM = 'AES-GCM';

/** Base64 of 32 and of 12 bytes, as a message carries them. */
export interface AttachmentSecret {
  attachmentKey?: string;
  attachmentIV?: string;
}

/** Rejects when the key is malformed or a single byte was changed. */
export async function decryptAttachment(encrypted: BufferSource, secret: AttachmentSecret): Promise<ArrayBuffer> {
  const key = await crypto.subtle.importKey('raw', bytesOf(secret.attachmentKey), ATTACHMENT_ALGORITHM, false, ['decrypt']);
  return crypto.subtle.decrypt({ name: ATTACHMENT_ALGORITHM, iv: bytesOf(secret.attachmentIV) }, key, encrypted);
}

function bytesOf(base64 = ''): Uint8Array<ArrayBuffer> {
  return Uint8Array.from(atob(base64), (character) => character.charCodeAt(0));
}

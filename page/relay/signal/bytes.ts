import { ProtocolError } from './protocol-error';

/** Bytes in standard base64 with padding: the form in which keys and messages are stored and travel. */
export type Base64 = string;

/** Few enough to be the arguments of one call. */
const SLICE_LENGTH = 1024;

export function toBase64(bytes: Uint8Array): Base64 {
  let binary = '';
  for (let start = 0; start < bytes.length; start += SLICE_LENGTH) {
    binary += String.fromCharCode(...bytes.subarray(start, start + SLICE_LENGTH));
  }
  return btoa(binary);
}

/** Refuses what is no base64 as "malformed". */
export function fromBase64(text: Base64): Uint8Array<ArrayBuffer> {
  let binary: string;
  try {
    binary = atob(text);
  } catch {
    throw new ProtocolError('malformed');
  }
  const bytes = new Uint8Array(binary.length);
  for (let index = 0; index < bytes.length; index++) bytes[index] = binary.charCodeAt(index);
  return bytes;
}

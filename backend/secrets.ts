/*
 * Makes random secrets, and digests and compares them by SHA-256.
 */
import { createHash, randomBytes, timingSafeEqual } from 'node:crypto';

/** Unguessable, and safe in an address: letters, digits, "_" and "-". */
export function randomSecret(bytes = 24): string {
  return randomBytes(bytes).toString('base64url');
}

export function digestOf(secret: string): string {
  return createHash('sha256').update(secret).digest('base64url');
}

export function isSameSecret(given: string, known: string): boolean {
  // timingSafeEqual throws when the lengths differ. Digests are 43 characters each, whatever was
  // given.
  return timingSafeEqual(Buffer.from(digestOf(given)), Buffer.from(digestOf(known)));
}

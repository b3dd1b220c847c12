/*
 * Encrypts a text under a key that scrypt derives from a shared password. Salt and IV are random
 * for each call and travel behind the ciphertext, so whoever has the password can derive the key
 * again.
 */
import { Injectable } from '@angular/core';

/**
 * The result does not carry these numbers: whoever decrypts must use the same. 32 bytes make the
 * key one for AES-256.
 */
const SCRYPT = { N: 16_384, r: 8, p: 1, dkLen: 32 };
const SALT_BYTES = 16;
const IV_BYTES = 16;

@Injectable({ providedIn: 'root' })
export class CryptographyService {
  /** Gives the base64 of: AES-GCM ciphertext with its tag, the salt of the key, the IV. */
  async aes256Encrypt(plainText: string, base64Password: string): Promise<string> {
    const iv = crypto.getRandomValues(new Uint8Array(IV_BYTES));
    const salt = crypto.getRandomValues(new Uint8Array(SALT_BYTES));
    const password = Uint8Array.from(atob(base64Password), (character) => character.charCodeAt(0));

    const { scryptAsync } = await import('@noble/hashes/scrypt.js');
    const keyBytes = new Uint8Array(await scryptAsync(password, salt, SCRYPT));
    const key = await crypto.subtle.importKey('raw', keyBytes, 'AES-GCM', false, ['encrypt']);
    const sealed = await crypto.subtle.encrypt({ name: 'AES-GCM', iv }, key, new TextEncoder().encode(plainText));
    // The reader cuts from the end, 16 bytes of IV and 16 of salt, as only the ciphertext varies
    // in length.
    return btoa(String.fromCharCode(...new Uint8Array(sealed), ...salt, ...iv));
  }
}

import { inject, Injectable } from '@angular/core';
import { gcm } from '@noble/ciphers/aes.js';
import { ProtectedStorage } from '@core/shell/protected-storage';
import { fromBase64, toBase64 } from '../signal';

interface SealedValue {
  iv: Uint8Array;
  sealed: Uint8Array;
}

const STORAGE_KEY = 'signal_store_key';

const encoder = new TextEncoder();
const decoder = new TextDecoder();

/** From here on the browser's own cipher is the faster one. It answers later, which takes several times as long for small values. */
const LARGE_BYTES = 50_000;

/** Enciphers the values of the Signal table under a key from protected storage. A value opens only under its own row id. */
@Injectable({ providedIn: 'root' })
export class RowSealer {
  private readonly protectedStorage = inject(ProtectedStorage);

  /** Seals under the key of this moment, whatever becomes of the storage meanwhile. */
  start(): (id: string, value: unknown) => SealedValue | Promise<SealedValue> {
    const key = fromBase64(this.protectedStorage.getItem(STORAGE_KEY) ?? this.drawSecret());
    return (id, value) => {
      const iv = crypto.getRandomValues(new Uint8Array(12));
      const [owner, bytes] = [encoder.encode(id), encoder.encode(JSON.stringify(value))];
      return bytes.length < LARGE_BYTES ? { iv, sealed: gcm(key, iv, owner).encrypt(bytes) } : sealLarge(key, iv, owner, bytes);
    };
  }

  /** A value that was stored in the clear comes back as it is. Throws when the value was changed or the key is another. */
  open(id: string, stored: unknown): unknown {
    if (!isSealed(stored)) return stored;
    const key = fromBase64(this.protectedStorage.getItem(STORAGE_KEY) ?? '');
    return JSON.parse(decoder.decode(gcm(key, stored.iv, encoder.encode(id)).decrypt(stored.sealed)));
  }

  private drawSecret(): string {
    const secret = toBase64(crypto.getRandomValues(new Uint8Array(32)));
    this.protectedStorage.setItem(STORAGE_KEY, secret);
    return secret;
  }
}

async function sealLarge(key: BufferSource, iv: Uint8Array<ArrayBuffer>, additionalData: BufferSource, bytes: BufferSource) {
  const cipherKey = await crypto.subtle.importKey('raw', key, 'AES-GCM', false, ['encrypt']);
  return { iv, sealed: new Uint8Array(await crypto.subtle.encrypt({ name: 'AES-GCM', iv, additionalData }, cipherKey, bytes)) };
}

function isSealed(value: unknown): value is SealedValue {
  return typeof value === 'object' && value !== null && 'sealed' in value;
}

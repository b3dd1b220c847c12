import { inject, Injectable } from '@angular/core';
import { ProtectedStorage } from '@core/shell/protected-storage';
import { fromBase64, toBase64 } from '../signal';

interface SealedValue {
  iv: Uint8Array<ArrayBuffer>;
  sealed: Uint8Array<ArrayBuffer>;
}

const STORAGE_KEY = 'signal_store_key';
const ALGORITHM = 'AES-GCM';

const encoder = new TextEncoder();
const decoder = new TextDecoder();

/** Enciphers the values of the Signal table under a key from protected storage. A value opens only under its own row id. */
@Injectable({ providedIn: 'root' })
export class RowSealer {
  private readonly protectedStorage = inject(ProtectedStorage);
  private imported?: { secret: string; key: Promise<CryptoKey> };

  async seal(id: string, value: unknown): Promise<SealedValue> {
    const iv = crypto.getRandomValues(new Uint8Array(12));
    const plain = encoder.encode(JSON.stringify(value));
    const sealed = await crypto.subtle.encrypt(parameters(id, iv), await this.key(), plain);
    return { iv, sealed: new Uint8Array(sealed) };
  }

  /** A value that was stored in the clear comes back as it is. Rejects when the value was changed or the key is another. */
  async open(id: string, stored: unknown): Promise<unknown> {
    if (!isSealed(stored)) return stored;
    const plain = await crypto.subtle.decrypt(parameters(id, stored.iv), await this.key(), stored.sealed);
    return JSON.parse(decoder.decode(plain));
  }

  /** Asks the storage every time, since signing out empties it. */
  private key(): Promise<CryptoKey> {
    const secret = this.protectedStorage.getItem(STORAGE_KEY) ?? this.drawSecret();
    if (this.imported?.secret !== secret) {
      this.imported = {
        secret,
        key: crypto.subtle.importKey('raw', fromBase64(secret), ALGORITHM, false, ['encrypt', 'decrypt']),
      };
    }
    return this.imported.key;
  }

  private drawSecret(): string {
    const secret = toBase64(crypto.getRandomValues(new Uint8Array(32)));
    this.protectedStorage.setItem(STORAGE_KEY, secret);
    return secret;
  }
}

function parameters(id: string, iv: SealedValue['iv']): AesGcmParams {
  return { name: ALGORITHM, iv, additionalData: encoder.encode(id) };
}

function isSealed(value: unknown): value is SealedValue {
  return typeof value === 'object' && value !== null && 'sealed' in value;
}

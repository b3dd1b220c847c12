import { existsSync, readFileSync, renameSync } from 'node:fs';
import { safeStorage } from 'electron';
import { eLogger } from '../../configuration/logger';
import { writePrivateFile } from './private-file';

type Items = Record<string, string>;
type Stored = { encrypted: string } | { items: Items };

/** Secrets in a file that only the user can read, encrypted with the system's key store where there is one. */
export class SecretFile {
  constructor(private readonly path: string) {}

  /** The file is whole, but the system's key store is locked, was refused, or has lost the key. */
  isLocked(): boolean {
    let stored: Partial<{ encrypted: string }> | undefined;
    try {
      stored = JSON.parse(readFileSync(this.path, 'utf8')) as typeof stored;
      if (stored?.encrypted) decrypted(stored.encrypted);
      return false;
    } catch {
      return !!stored;
    }
  }

  /** A file that cannot be read counts as empty, and is put aside. */
  read(): Items {
    if (!existsSync(this.path)) return {};
    try {
      const stored = JSON.parse(readFileSync(this.path, 'utf8')) as Stored;
      if ('items' in stored) return stored.items;
      return JSON.parse(decrypted(stored.encrypted)) as Items;
    } catch (error) {
      eLogger.error('Protected storage could not be read:', (error as Error).name); // a parser's message quotes the text
      renameSync(this.path, `${this.path}.unreadable`);
      return {};
    }
  }

  write(items: Items): void {
    const stored: Stored = safeStorage.isEncryptionAvailable()
      ? { encrypted: safeStorage.encryptString(JSON.stringify(items)).toString('base64') }
      : { items };
    writePrivateFile(this.path, JSON.stringify(stored));
  }
}

const decrypted = (base64: string) => safeStorage.decryptString(Buffer.from(base64, 'base64'));

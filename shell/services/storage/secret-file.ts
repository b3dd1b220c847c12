import { existsSync, readFileSync, renameSync, statSync } from 'node:fs';
import { safeStorage } from 'electron';
import { eLogger } from '../../configuration/logger';
import { writePrivateFile } from './private-file';

type Items = Record<string, string>;
type Stored = { encrypted: string } | { items: Items };

/**
 * Secrets in a file that only the user can read, encrypted with the system's key store where there is one. A second file holds
 * the same, so that damage to one of them costs nothing.
 */
export class SecretFile {
  private readonly paths: readonly string[];

  constructor(path: string) {
    this.paths = [path, `${path}.copy`];
  }

  /** Something is stored and cannot be read: it is damaged, or the system's key store is locked, was refused, or lost the key. */
  isLocked(): boolean {
    return this.existing().length > 0 && !this.readable();
  }

  /** Another value whenever somebody has changed the files. */
  state(): string {
    return this.existing()
      .map((path) => `${path} ${statSync(path).mtimeMs}`)
      .join();
  }

  /** Files that cannot be read count as empty, and are put aside. */
  read(): Items {
    const items = this.readable();
    if (items) return items;
    for (const path of this.existing()) renameSync(path, `${path}.unreadable`);
    return {};
  }

  write(items: Items): void {
    const stored: Stored = safeStorage.isEncryptionAvailable()
      ? { encrypted: safeStorage.encryptString(JSON.stringify(items)).toString('base64') }
      : { items };
    for (const path of this.paths) writePrivateFile(path, JSON.stringify(stored));
  }

  private existing(): string[] {
    return this.paths.filter((path) => existsSync(path));
  }

  private readable(): Items | undefined {
    for (const path of this.existing()) {
      try {
        const stored = JSON.parse(readFileSync(path, 'utf8')) as Stored;
        return 'items' in stored ? stored.items : (JSON.parse(decrypted(stored.encrypted)) as Items);
      } catch (error) {
        eLogger.error('Protected storage could not be read:', (error as Error).name); // a parser's message quotes the text
      }
    }
    return undefined;
  }
}

const decrypted = (base64: string) => safeStorage.decryptString(Buffer.from(base64, 'base64'));

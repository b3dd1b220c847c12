import { existsSync, rmSync } from 'node:fs';
import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { type StoredPayload, tryParse } from '@core/records';
import { eLogger } from '../../configuration/logger';
import type { SendToPage } from '../../configuration/page-link';
import { writePrivateFile } from './private-file';

const SECOND_LOOK_MS = 1000;

/** Pending payloads of one family, each in a file named by its id, which begins with the family's name. */
export class PayloadFiles {
  constructor(
    private readonly folder: string,
    private readonly family: 'message-payload' | 'ack-payload',
    private readonly send: SendToPage,
  ) {}

  save(record: StoredPayload): void {
    const file = this.fileOf(record.id);
    if (!file) return;
    try {
      writePrivateFile(file, JSON.stringify(record));
    } catch (error) {
      eLogger.error(`save-${this.family} error`, error);
    }
  }

  /** A file that is not there yet is looked for once more, since its save may still be on the way. */
  remove(id: string): void {
    const file = this.fileOf(id);
    if (!file) return;
    if (existsSync(file)) {
      rmSync(file);
      return;
    }
    if (this.family === 'ack-payload') eLogger.info('The ack-payload file is not found', file);
    setTimeout(() => rmSync(file, { force: true }), SECOND_LOOK_MS);
  }

  /** One message for each record, and none to mark the end. */
  async sendAll(): Promise<void> {
    const channel = `${this.family}-response` as const;
    const names = await readdir(this.folder).catch(() => undefined);
    if (!names) {
      eLogger.error(`Error on retrieving the ${this.family} folder`);
      this.send(channel, { data: [] });
      return;
    }
    for (const name of names.filter((name) => name.startsWith(this.family))) {
      try {
        const { value, isValid } = tryParse(await readFile(join(this.folder, name), 'utf8'));
        if (isValid) this.send(channel, { data: [value as StoredPayload] });
      } catch (error) {
        eLogger.error(`Error on reading the ${this.family} data`, error);
      }
    }
  }

  private fileOf(id: unknown): string | undefined {
    const isPlainName = typeof id === 'string' && !/^\.{0,2}$|[/\\\0]/.test(id);
    return isPlainName ? join(this.folder, `${id}.json`) : undefined;
  }
}

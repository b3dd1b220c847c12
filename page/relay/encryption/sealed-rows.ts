import { inject, Injectable } from '@angular/core';
import { LoggerService } from '@core/logging/logger.service';
import { DbOperationService } from '@db/db-operation.service';
import { RowSealer } from './row-sealer';
import { TimeSlices } from './time-slices';

/**
 * The Signal table, held in memory whole. Reading and changing take no time, so nothing can come between a look at whether a
 * session has moved on and the keeping of its next state. `flush` writes all changes made so far in one transaction: the table
 * always holds a state that the memory once had, wherever the program ends.
 */
@Injectable({ providedIn: 'root' })
export class SealedRows {
  private readonly table = inject(DbOperationService).signalTable;
  private readonly sealer = inject(RowSealer);
  /** Apart from those of the messages, which may be many: a copy leaves once its session is written. */
  private readonly slices = new TimeSlices();
  private readonly logger = inject(LoggerService);

  /** Rows that were asked for and could not be deciphered. */
  unreadableIds: string[] = [];

  private values = new Map<string, unknown>();
  /** Rows that nobody has asked for yet, as they are stored: a start needs few of them. */
  private sealed = new Map<string, unknown>();
  private changedIds = new Set<string>();
  private opened?: Promise<void>;
  private lastWrite: Promise<unknown> = Promise.resolve();
  private nextWrite?: Promise<void>;

  /** To be awaited before anything else. A table that cannot be read rejects: it is never taken for an empty one. */
  open(): Promise<void> {
    return (this.opened ??= this.load().catch((error: unknown) => {
      this.opened = undefined;
      throw error;
    }));
  }

  get<Value>(id: string): Value | undefined {
    if (this.sealed.has(id)) this.decipher(id);
    return this.values.get(id) as Value | undefined;
  }

  /** Deciphers many rows ahead of their use, while the page goes on. */
  async prepare(isMeant: (id: string) => boolean): Promise<void> {
    for (const id of [...this.sealed.keys()].filter(isMeant)) await this.slices.run(() => this.get(id));
  }

  ids(): string[] {
    return [...this.values.keys(), ...this.sealed.keys()];
  }

  put(id: string, value: NonNullable<unknown>): void {
    if (!this.opened) throw new Error('The Signal table is not open');
    if (this.get(id) === value) return;
    this.values.set(id, value);
    this.changedIds.add(id);
  }

  remove(id: string): void {
    this.values.delete(id);
    this.sealed.delete(id);
    this.changedIds.add(id);
  }

  /** Resolves once all changes so far are durable. Those that could not be written go with the next write. */
  flush(): Promise<void> {
    if (!this.nextWrite) {
      this.nextWrite = this.lastWrite.then(() => {
        this.nextWrite = undefined;
        return this.writeChanges();
      });
      this.lastWrite = this.nextWrite.catch((error: unknown) => this.logger.error('SealedRows: write failed', error));
    }
    return this.nextWrite;
  }

  /** Empties the memory, unwritten changes included, and takes none until it is opened again. The table is not touched. */
  forget(): void {
    this.values = new Map();
    this.sealed = new Map();
    this.changedIds = new Set();
    this.opened = undefined;
  }

  private async load(): Promise<void> {
    const { sealed } = this;
    this.unreadableIds = [];
    for (const { id, value } of await this.table.getAllSignalData()) sealed.set(id, value);
  }

  private decipher(id: string): void {
    const stored = this.sealed.get(id);
    this.sealed.delete(id);
    try {
      this.values.set(id, this.sealer.open(id, stored));
    } catch {
      this.unreadableIds.push(id);
      this.logger.error('SealedRows: a row cannot be deciphered');
    }
  }

  private async writeChanges(): Promise<void> {
    const { values, changedIds } = this;
    if (changedIds.size === 0) return;
    const ids = [...changedIds];
    const [kept, deletes] = [ids.filter((id) => values.has(id)), ids.filter((id) => !values.has(id))];
    const state = kept.map((id) => ({ id, value: values.get(id) }));
    changedIds.clear();
    try {
      const seal = this.sealer.start();
      const puts = await Promise.all(state.map(({ id, value }) => this.slices.run(() => ({ id, value: seal(id, value) }))));
      // Nothing may be written after the account has signed out.
      if (this.values === values) await this.table.commit(puts, deletes);
    } catch (error) {
      for (const id of ids) changedIds.add(id);
      throw error;
    }
  }
}

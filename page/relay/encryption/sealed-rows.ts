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

  private readonly values = new Map<string, unknown>();
  /** Rows that nobody has asked for yet, as they are stored: a start needs few of them. */
  private readonly sealed = new Map<string, unknown>();
  private readonly changedIds = new Set<string>();
  private isClosed = false;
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
    if (this.isClosed) throw new Error('The Signal table is closed');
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

  /** Empties the memory, unwritten changes included. For the rest of the page's life nothing more is read or written. */
  close(): void {
    this.isClosed = true;
    this.opened = new Promise(() => undefined);
    for (const memory of [this.values, this.sealed, this.changedIds]) memory.clear();
  }

  private async load(): Promise<void> {
    this.unreadableIds = [];
    for (const { id, value } of await this.table.getAllSignalData()) this.sealed.set(id, value);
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
    if (this.isClosed || changedIds.size === 0) return;
    const ids = [...changedIds];
    const [kept, deletes] = [ids.filter((id) => values.has(id)), ids.filter((id) => !values.has(id))];
    const state = kept.map((id) => ({ id, value: values.get(id) }));
    changedIds.clear();
    try {
      const seal = this.sealer.start();
      const puts = await Promise.all(
        state.map(({ id, value }) => this.slices.run(async () => ({ id, value: await seal(id, value) }))),
      );
      if (!this.isClosed) await this.table.commit(puts, deletes);
    } catch (error) {
      for (const id of ids) changedIds.add(id);
      throw error;
    }
  }
}

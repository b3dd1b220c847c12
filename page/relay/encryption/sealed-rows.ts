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

  /** Rows that were found at the opening and could not be deciphered. */
  unreadableIds: string[] = [];

  private values = new Map<string, unknown>();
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
    return this.values.get(id) as Value | undefined;
  }

  ids(): string[] {
    return [...this.values.keys()];
  }

  put(id: string, value: NonNullable<unknown>): void {
    if (!this.opened) throw new Error('The Signal table is not open');
    if (this.values.get(id) === value) return;
    this.values.set(id, value);
    this.changedIds.add(id);
  }

  remove(id: string): void {
    this.values.delete(id);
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
    this.changedIds = new Set();
    this.opened = undefined;
  }

  private async load(): Promise<void> {
    const { values } = this;
    this.unreadableIds = [];
    for (const { id, value } of await this.table.getAllSignalData()) {
      await this.slices.run(() => values.set(id, this.sealer.open(id, value))).catch(() => this.unreadableIds.push(id));
    }
    if (this.unreadableIds.length > 0) this.logger.error(`SealedRows: ${this.unreadableIds.length} rows cannot be deciphered`);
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

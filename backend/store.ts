import { closeSync, existsSync, mkdirSync, openSync, readFileSync, renameSync, writeFileSync, writeSync } from 'node:fs';
import { join } from 'node:path';
import { tryParse } from '@core/records';

type Change = [table: string, key: string, value?: unknown];

/**
 * Named tables in memory. Given a folder, each change is appended to a journal there before the call returns, so that
 * killing the process loses nothing. The journal is replayed and shortened at the next start.
 */
export class Store {
  private readonly tables = new Map<string, Map<string, unknown>>();
  private journal?: number;

  constructor(folder?: string) {
    if (!folder) return;
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    const path = join(folder, 'state.jsonl');
    if (existsSync(path)) this.replay(path);
    this.writeSnapshot(path);
    this.journal = openSync(path, 'a');
  }

  table<Value>(name: string): Table<Value> {
    return new Table(this.rowsOf(name) as Map<string, Value>, (key, value) => {
      if (this.journal !== undefined) writeSync(this.journal, line(value === undefined ? [name, key] : [name, key, value]));
    });
  }

  /** A value that is made at the first start and stays. */
  constant<Value>(name: string, make: () => Value): Value {
    const constants = this.table<Value>('constants');
    return constants.get(name) ?? constants.set(name, make());
  }

  close(): void {
    if (this.journal !== undefined) closeSync(this.journal);
    this.journal = undefined;
  }

  private rowsOf(name: string): Map<string, unknown> {
    if (!this.tables.has(name)) this.tables.set(name, new Map());
    return this.tables.get(name)!;
  }

  private replay(path: string): void {
    for (const text of readFileSync(path, 'utf8').split('\n')) {
      const { value: change, isValid } = tryParse(text);
      if (!isValid) continue; // the last line of a killed process
      const [table, key, value] = change as Change;
      if (value === undefined) this.rowsOf(table).delete(key);
      else this.rowsOf(table).set(key, value);
    }
  }

  private writeSnapshot(path: string): void {
    const lines = [...this.tables].flatMap(([name, rows]) => [...rows].map(([key, value]) => line([name, key, value])));
    writeFileSync(`${path}.new`, lines.join(''), { mode: 0o600 });
    renameSync(`${path}.new`, path);
  }
}

/** Rows in the order of their first writing. A row is replaced, never changed in place. */
export class Table<Value> {
  constructor(
    private readonly rows: Map<string, Value>,
    private readonly record: (key: string, value?: Value) => void,
  ) {}

  get(key: string): Value | undefined {
    return this.rows.get(key);
  }

  set(key: string, value: Value): Value {
    this.record(key, value);
    this.rows.set(key, value);
    return value;
  }

  delete(key: string): void {
    if (this.rows.delete(key)) this.record(key);
  }

  deleteWhere(test: (value: Value) => boolean): void {
    for (const [key, value] of this.rows) if (test(value)) this.delete(key);
  }

  entries(): [string, Value][] {
    return [...this.rows];
  }

  values(): Value[] {
    return [...this.rows.values()];
  }
}

function line(change: Change): string {
  return `${JSON.stringify(change)}\n`;
}

import { Dexie, type DexieOptions, type Table } from 'dexie';
import { DATABASE_NAME, type Rows, TableName } from '../stores';
import { UPDATE_HOOKS } from './update-hooks';

/** The primary key and the indexes of each store. A database of an older version is given what it lacks; its rows stay as they are. */
const SCHEMA: Record<keyof Rows, string> = {
  messages: 'messageId, sortingId, orderId, uploadStatus',
  conversations: 'id',
  contacts: 'id',
  users: 'id',
  medias: 'id, sortingId',
  versions: 'id',
  downloads: 'id',
  msgStatus: 'id, [messageId+messageStatus], [conversationRefId+userId+messageStatus], [userId+messageStatus]',
  pendingTasks: 'id',
  signalStore: 'id',
  reactions: 'id, sourceMsgId',
  threads: 'id, sortingId, modifiedAt',
  teams: 'id',
  teamMembers: 'id, teamId, memberLinkId',
  searchIndex: 'id, messageId, conversationRefId, key',
  conversationLabels: 'id, conversationRefId, messageId, label',
  drafts: 'id',
};
/** Rises with every change of the schema. */
const SCHEMA_VERSION = 13;

/** One connection to the database. Rows that may exist already are written with `putRows` or `updateRow`, which run the hooks. */
export class AppDatabase extends Dexie {
  declare readonly messages: Table<Rows['messages'], string>;
  declare readonly threads: Table<Rows['threads'], string>;
  declare readonly conversations: Table<Rows['conversations'], string>;
  declare readonly users: Table<Rows['users'], string>;
  declare readonly medias: Table<Rows['medias'], string>;
  declare readonly versions: Table<Rows['versions'], string>;
  declare readonly msgStatus: Table<Rows['msgStatus'], string>;
  declare readonly pendingTasks: Table<Rows['pendingTasks'], string>;
  declare readonly signalStore: Table<Rows['signalStore'], string>;
  declare readonly reactions: Table<Rows['reactions'], string>;
  declare readonly searchIndex: Table<Rows['searchIndex'], string>;
  declare readonly conversationLabels: Table<Rows['conversationLabels'], string>;
  declare readonly drafts: Table<Rows['drafts'], string>;

  constructor(options: DexieOptions = {}) {
    super(DATABASE_NAME, { ...options, cache: 'disabled' });
    this.version(SCHEMA_VERSION).stores(SCHEMA);
    // Nobody uses live queries, for whose sake every write would be broadcast to all other workers.
    this.unuse({ stack: 'dbcore', name: 'Observability' });
    this.use({
      stack: 'dbcore',
      name: 'OneWriter',
      create: (core) => ({
        transaction: (stores, mode, options) =>
          core.transaction(mode === 'readwrite' ? writeScope(stores) : stores, mode, options),
      }),
    });
  }

  /** Opens the connection at its first use, and again after the database was deleted or could not be opened. */
  async ensureOpen(): Promise<void> {
    if (!this.isOpen()) await this.open();
  }

  /** Inserts or replaces all of the rows, or none. Answers the rows that a hook found under their keys. */
  putRows<Row>(name: TableName, rows: Row[]): Promise<(Row | undefined)[]> {
    const table = this.table<Row, string>(name);
    const hook = hookOf<Row>(name);
    return this.transaction('rw', table, async () => {
      if (!hook) return table.bulkPut(rows).then(() => []);

      const keyPath = table.schema.primKey.keyPath as keyof Row;
      const keys = rows.map((row) => row[keyPath] as string);
      const found = await table.bulkGet(keys);
      // A key may come twice in one list; its second row then meets the first.
      const merged = new Map<string, Row>();
      rows.forEach((row, place) => {
        const stored = merged.get(keys[place]) ?? found[place];
        merged.set(keys[place], stored ? hook(stored, row) : row);
      });
      await table.bulkPut([...merged.values()]);
      return found;
    });
  }

  /** Sets the fields that `change` gives for the stored row; nothing when it gives none or there is no row. */
  updateRow<Row>(name: TableName, id: string, change: (stored: Row) => Partial<Row> | undefined): Promise<RowUpdate<Row>> {
    const table = this.table<Row, string>(name);
    return this.transaction('rw', table, async () => {
      const before = await table.get(id);
      const fields = before && change(before);
      if (!before || !fields) return { before };

      const written = { ...before, ...fields };
      const after = hookOf<Row>(name)?.(before, written) ?? written;
      await table.put(after);
      return { before, after };
    });
  }
}

/**
 * The stores to name for a write. Every write names one small store in common, so that no two are ever open together:
 * when Chromium is killed with two open, it takes the database for corrupt at its next start and deletes all of it.
 */
export function writeScope(stores: readonly string[]): string[] {
  return [...new Set([...stores, TableName.versionDB])];
}

export interface RowUpdate<Row> {
  before?: Row;
  /** Absent when nothing was written. */
  after?: Row;
}

function hookOf<Row>(name: TableName) {
  return UPDATE_HOOKS[name] as ((stored: Row, written: Row) => Row) | undefined;
}

/*
 * Builds the operations that need nothing but a store's name, so that one set serves different
 * stores. Puts and updates go through the database's own row methods, while adds and deletions by
 * id go straight to the table. Emptying goes through emptyStores, which also resets the holdings
 * noted of those rows.
 */
import { type KeyRange, PAGE_SIZE, type TableName } from '../stores';
import type { AppDatabase } from './app-database';
import { emptyStores } from './holdings';
import { bySortingId } from './queries';

/** What works on any store. Writes answer nothing that the sender has already. */
export function genericOperations<Row>(db: AppDatabase, dbName: TableName) {
  const table = db.table<Row, string>(dbName);
  return {
    add: async ({ payload }: { payload: Row }) => void (await table.add(payload)),
    // Within a transaction one duplicate key undoes the whole batch; a bare bulkAdd would keep the
    // rows that went in.
    bulkAdd: async ({ payload }: { payload: Row[] }) => void (await db.transaction('rw', table, () => table.bulkAdd(payload))),
    put: async ({ payload }: { payload: Row }) => void (await db.putRows(dbName, [payload])),
    bulkPut: async ({ payload }: { payload: Row[] }) => void (await db.putRows(dbName, payload)),

    /** Never creates a row. Answers the row as it is stored afterwards. */
    update: async ({ query, payload }: { query: { id: string }; payload: Partial<Row> }) =>
      (await db.updateRow<Row>(dbName, query.id, () => payload)).after,

    get: ({ query }: { query: { id: string } }) => table.get(query.id),
    getAll: () => table.toArray(),

    /** The rows nearest to the upper bound, ascending. */
    findBySortingId: async ({ query }: { query: { sortingId: KeyRange; limit?: number } }) => {
      // The limit has to count from the top: of rows 1 to 500, a limit of 100 reads 500 down to
      // 401, answered as 401 to 500.
      const highestFirst = await bySortingId(table, query.sortingId)
        .reverse()
        .limit(query.limit ?? PAGE_SIZE)
        .toArray();
      return highestFirst.reverse();
    },

    delete: ({ query }: { query: { id: string } }) => table.delete(query.id),
    bulkDelete: ({ query }: { query: { idList: string[] } }) => table.bulkDelete(query.idList),
    clear: () => emptyStores(db, [dbName]),
    clearStores: ({ query }: { query: { stores: TableName[] } }) => emptyStores(db, query.stores),

    deleteDb: async () => {
      // Dexie's delete otherwise switches auto-open off, and a request arriving before open()
      // would fail.
      await db.delete({ disableAutoOpen: false });
      await db.open();
      return true;
    },
  };
}

import type { SignalStoreRecord } from '@core/records';
import { TableName } from '../stores';
import { type AppDatabase, writeScope } from './app-database';

export function signalOperations(db: AppDatabase) {
  return {
    /**
     * Deletes, then writes, in one transaction that has reached the disk when it answers. Dexie sets durability only for a
     * whole connection, hence the platform's own interface.
     */
    commitSignalData: ({ query, payload }: { query: { idList: string[] }; payload: SignalStoreRecord[] }) =>
      new Promise<void>((resolve, reject) => {
        const transaction = db
          .backendDB()
          .transaction(writeScope([TableName.signalStoreDB]), 'readwrite', { durability: 'strict' });
        transaction.oncomplete = () => resolve();
        transaction.onabort = () => reject(transaction.error ?? new Error('The transaction was aborted.'));
        try {
          const store = transaction.objectStore(TableName.signalStoreDB);
          for (const id of query.idList) store.delete(id);
          for (const row of payload) store.put(row);
        } catch (error) {
          transaction.abort();
          throw error;
        }
      }),
  };
}

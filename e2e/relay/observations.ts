import type { Page } from 'playwright-core';
import { quoteOf } from '@core/records';
import type { Backend } from '../../backend/server';

/** Every copy that the person's device has deciphered, in the order of arrival. */
export async function textsAt(backend: Backend, prefix: string, person: string, on?: 'desktop'): Promise<string[]> {
  const received = await backend.control.received({ person, on });
  return received.filter((record) => record.msg.startsWith(prefix) && !quoteOf(record).quoteType).map(({ msg }) => msg);
}

/** Only reads. The column shows a window of the messages, and this is all of them. */
export function storedRows<Row>(page: Page, store: string, index?: string): Promise<Row[]> {
  return page.evaluate(
    async ({ store, index }) => {
      const resultOf = <Result>(request: IDBRequest<Result>) =>
        new Promise<Result>((resolve) => (request.onsuccess = () => resolve(request.result)));
      const database = await resultOf(indexedDB.open('VelmoraDB'));
      const rows = database.transaction(store).objectStore(store);
      return resultOf((index ? rows.index(index) : rows).getAll() as IDBRequest<Row[]>).finally(() => database.close());
    },
    { store, index },
  );
}

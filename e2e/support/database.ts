/** A look into the local database, and trouble for it, made inside the workers that are running. */
import type { HoldingsRecord } from '@core/records';
import type { Page } from 'playwright-core';

const DATABASE_NAME = 'VelmoraDB';

/** As it would be found after a crash. */
export function storedRow(page: Page, storeName: string, id: string): Promise<unknown> {
  return page.evaluate(
    async ([database, store, key]) => {
      const opening = indexedDB.open(database);
      await new Promise((resolve) => (opening.onsuccess = resolve));
      const reading = opening.result.transaction(store).objectStore(store).get(key);
      await new Promise((resolve) => (reading.onsuccess = resolve));
      opening.result.close();
      return reading.result as unknown;
    },
    [DATABASE_NAME, storeName, id],
  );
}

/** What the program has noted of its rows as a whole. */
export async function holdings(page: Page): Promise<Partial<HoldingsRecord>> {
  return ((await storedRow(page, 'versions', 'holdings')) as HoldingsRecord | undefined) ?? {};
}

/** As the weekly clean-up does. */
export function deleteStoredRow(page: Page, storeName: string, id: string): Promise<void> {
  return page.evaluate(
    async ([database, store, key]) => {
      const opening = indexedDB.open(database);
      await new Promise((resolve) => (opening.onsuccess = resolve));
      const deletion = opening.result.transaction(store, 'readwrite');
      deletion.objectStore(store).delete(key);
      await new Promise((resolve) => (deletion.oncomplete = resolve));
      opening.result.close();
    },
    [DATABASE_NAME, storeName, id],
  );
}

/** Has a worker begin a write to all stores that never ends: from then on every request of every worker waits. */
export async function holdDatabase(page: Page): Promise<void> {
  await page.workers()[0].evaluate(async (name) => {
    const opening = indexedDB.open(name);
    await new Promise((resolve) => (opening.onsuccess = resolve));
    const stores = [...opening.result.objectStoreNames];
    const store = opening.result.transaction(stores, 'readwrite').objectStore(stores[0]);
    await new Promise<void>((isHeld) => {
      const goOn = () =>
        (store.get('').onsuccess = () => {
          isHeld();
          goOn();
        });
      goOn();
    });
  }, DATABASE_NAME);
}

/** Makes the writes to one store fail as on a full disk. Gives the function that frees space again. */
export async function fillDisk(page: Page, storeName: string): Promise<() => Promise<void>> {
  const workers = page.workers();
  const isFull = (name: string) => {
    const { prototype } = IDBObjectStore;
    const sound = Object.getOwnPropertyDescriptors(prototype);
    for (const method of ['add', 'put'] as const) {
      prototype[method] = function (this: IDBObjectStore, ...row) {
        if (this.name === name) throw new DOMException('No space left', 'QuotaExceededError');
        return sound[method].value!.apply(this, row);
      };
    }
    return () => void Object.assign(prototype, { add: sound.add.value, put: sound.put.value });
  };
  const remedies = await Promise.all(workers.map((worker) => worker.evaluateHandle(isFull, storeName)));
  return async () => void (await Promise.all(remedies.map((remedy) => remedy.evaluate((free) => free()))));
}

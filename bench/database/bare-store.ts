import { MessageStatus, type MessageStatusRecord, type RelayJson } from '@core/records';
import { DATABASE_NAME, PAGE_SIZE, TableName } from '@db/stores';

/** The tables' work, done straight on the browser's store from the page: no worker, no library, no hooks. */
export class BareStore {
  private constructor(private readonly db: IDBDatabase) {}

  static async open(): Promise<BareStore> {
    return new BareStore(await resultOf(indexedDB.open(DATABASE_NAME)));
  }

  close(): void {
    this.db.close();
  }

  async pageBelow(conversationId: string, cursor: string): Promise<RelayJson[]> {
    const range = IDBKeyRange.bound(conversationId, cursor, false, true);
    // The types don't know yet that a browser can read a list backwards in one request.
    const options = { query: range, count: PAGE_SIZE, direction: 'prev' } as unknown as IDBKeyRange;
    return (
      await resultOf(this.store(TableName.messageDB).index('sortingId').getAll(options) as IDBRequest<RelayJson[]>)
    ).reverse();
  }

  put(messages: RelayJson[]): Promise<unknown> {
    const store = this.store(TableName.messageDB, 'readwrite');
    for (const message of messages) store.put(message);
    return new Promise((resolve, reject) => Object.assign(store.transaction, { oncomplete: resolve, onabort: reject }));
  }

  unread(linkId: string): Promise<MessageStatusRecord[]> {
    const index = this.store(TableName.messageStatusDB).index('[userId+messageStatus]');
    return resultOf(index.getAll([linkId, MessageStatus.delivered]) as IDBRequest<MessageStatusRecord[]>);
  }

  /** Without an index, a search reads everything. */
  async search(beginning: string): Promise<RelayJson[]> {
    const pattern = new RegExp(`\\b${beginning}`, 'i');
    const hits: RelayJson[] = [];
    for (let after: string | undefined = ''; after !== undefined;) {
      const batch: RelayJson[] = await resultOf(
        this.store(TableName.messageDB).getAll(IDBKeyRange.lowerBound(after, true), 2000) as IDBRequest<RelayJson[]>,
      );
      hits.push(...batch.filter(({ msg }) => pattern.test(msg)));
      after = batch.at(-1)?.messageId;
    }
    return hits.sort((a, b) => b.createAt - a.createAt);
  }

  private store(name: TableName, mode?: IDBTransactionMode): IDBObjectStore {
    return this.db.transaction(name, mode).objectStore(name);
  }
}

function resultOf<Result>(request: IDBRequest<Result>): Promise<Result> {
  return new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error ?? new Error('The request failed.'));
  });
}

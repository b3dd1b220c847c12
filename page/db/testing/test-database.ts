import { DestroyRef, inject, type Provider } from '@angular/core';
import { IDBFactory, IDBKeyRange } from 'fake-indexeddb';
import { DbPlatform } from '../channel/db-platform';
import { type Call, serve, type ServingPort } from '../channel/serve';
import { TableChannel } from '../channel/table-channel';
import type { WorkerPort } from '../channel/worker-channel';
import { createSearchServer } from '../search/search-operations';
import { AppDatabase } from '../worker/app-database';
import { createDbServer, type DbRequest } from '../worker/operations';

/**
 * Gives a test the real tables and operations, run on its own thread over an empty database in memory. A second `TestBed`
 * that is handed the `indexedDB` of the first finds what that one stored, as the program does at its next start.
 *
 * The database works through `setImmediate`: with fake timers, leave that one real.
 */
export function provideTestDatabase(indexedDB: IDBFactory = new IDBFactory()): Provider[] {
  return [
    { provide: TestDatabase, useFactory: () => new TestDatabase(indexedDB) },
    { provide: DbPlatform, useExisting: TestDatabase },
  ];
}

export class TestDatabase implements DbPlatform {
  readonly tables = new TableChannel(() => this.startTableWorker());
  private readonly workers: WorkerPort[] = [];

  /** Requests for which this answers true fail as on a full disk. */
  failsWhen: (request: DbRequest) => boolean = () => false;

  /** Requests for which this answers true can't be unpacked by their worker, nor can what travels with them. */
  isUnreadable: (request: DbRequest) => boolean = () => false;

  constructor(readonly indexedDB: IDBFactory) {
    inject(DestroyRef).onDestroy(() => this.workers.forEach((worker) => worker.terminate()));
  }

  private startTableWorker(): WorkerPort {
    return this.startWorker<DbRequest>((db) => {
      const server = createDbServer(db);
      return (request) =>
        this.failsWhen(request) ? Promise.reject(new DOMException('The disk is full.', 'QuotaExceededError')) : server(request);
    });
  }

  startSearchWorker(): WorkerPort {
    return this.startWorker(createSearchServer);
  }

  private startWorker<Request>(createServer: (db: AppDatabase) => (request: Request) => Promise<unknown>): WorkerPort {
    const db = new AppDatabase({ indexedDB: this.indexedDB, IDBKeyRange });
    let hasEnded = false;
    const inside: ServingPort<Request> = {
      onmessage: null,
      postMessage: (answers) => hasEnded || outside.onmessage?.(new MessageEvent('message', { data: answers })),
    };
    const outside: WorkerPort = {
      onmessage: null,
      onerror: null,
      postMessage: (calls) => {
        const isReadable = !(calls as Call<DbRequest>[]).some(({ request }) => this.isUnreadable(request));
        const data = isReadable ? (structuredClone(calls) as Call<Request>[]) : null;
        inside.onmessage?.(new MessageEvent('message', { data }));
      },
      terminate: () => {
        hasEnded = true;
        db.close();
        // A worker that has ended runs none of the requests that still wait in it.
        db.ensureOpen = () => new Promise(() => undefined);
      },
    };
    serve(inside, createServer(db));
    this.workers.push(outside);
    return outside;
  }
}

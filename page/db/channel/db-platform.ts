import { Injectable } from '@angular/core';
import { startTableWorker } from './table-worker';
import type { WorkerPort } from './worker-channel';

/** What the database takes from the browser. Tests replace it: see `provideTestDatabase`. */
@Injectable({ providedIn: 'root' })
export class DbPlatform {
  get indexedDB(): IDBFactory {
    return indexedDB;
  }

  startTableWorker(): WorkerPort {
    return startTableWorker();
  }

  startSearchWorker(): WorkerPort {
    return new Worker(new URL('../search/search.worker', import.meta.url), { type: 'module' });
  }
}

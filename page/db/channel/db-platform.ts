import { Injectable } from '@angular/core';
import type { WorkerPort } from './worker-channel';

/** What the database takes from the browser. Tests replace it: see `provideTestDatabase`. */
@Injectable({ providedIn: 'root' })
export class DbPlatform {
  get indexedDB(): IDBFactory {
    return indexedDB;
  }

  startTableWorker(): WorkerPort {
    return new Worker(new URL('../worker/db.worker', import.meta.url), { type: 'module' });
  }

  startSearchWorker(): WorkerPort {
    return new Worker(new URL('../search/search.worker', import.meta.url), { type: 'module' });
  }
}

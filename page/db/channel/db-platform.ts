import { Injectable } from '@angular/core';
import { type TableChannel, tableChannel } from './table-channel';
import type { WorkerPort } from './worker-channel';

/** What the database takes from the browser. Tests replace it: see `provideTestDatabase`. */
@Injectable({ providedIn: 'root' })
export class DbPlatform {
  get indexedDB(): IDBFactory {
    return indexedDB;
  }

  get tables(): TableChannel {
    return tableChannel;
  }

  startSearchWorker(): WorkerPort {
    return new Worker(new URL('../search/search.worker', import.meta.url), { type: 'module' });
  }
}

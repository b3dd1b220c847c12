import { inject, Injectable } from '@angular/core';
import { Subject } from 'rxjs';
import { DatabaseDeletedError } from '../db-errors';
import type { DbRequest } from '../worker/operations';
import { DbPlatform } from './db-platform';
import { WorkerChannel } from './worker-channel';

export interface WriteFailure {
  isDiskFull: boolean;
}

/** What all tables share: the register of their workers, and the report of failed writes. */
@Injectable({ providedIn: 'root' })
export class DbWorkers {
  private readonly platform = inject(DbPlatform);
  private readonly channels: WorkerChannel<DbRequest>[] = [];

  readonly writeFailed$ = new Subject<WriteFailure>();
  /** The workers were stopped: whatever was derived from the database is void. */
  readonly stopped$ = new Subject<void>();

  createChannel(): WorkerChannel<DbRequest> {
    const channel = new WorkerChannel<DbRequest>(() => this.platform.startTableWorker());
    this.channels.push(channel);
    return channel;
  }

  /** Drops all waiting requests, which would otherwise write into the empty database that follows a deletion. */
  stopAll(): void {
    for (const channel of this.channels) channel.stop(new DatabaseDeletedError());
    this.stopped$.next();
  }

  reportFailedWrite(error: unknown): void {
    if (error instanceof DatabaseDeletedError) return;
    this.writeFailed$.next({ isDiskFull: error instanceof Error && error.name === 'QuotaExceededError' });
  }
}

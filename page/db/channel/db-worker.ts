import { inject, Injectable } from '@angular/core';
import { Subject } from 'rxjs';
import { DatabaseDeletedError, isDiskFull, isOfDeletedMessage } from '../db-errors';
import type { DbRequest } from '../worker/operations';
import { DbPlatform } from './db-platform';

export interface WriteFailure {
  isDiskFull: boolean;
}

/** What all tables share: the worker that serves them, and the report of failed writes. */
@Injectable({ providedIn: 'root' })
export class DbWorker {
  private readonly channel = inject(DbPlatform).tables;

  readonly writeFailed$ = new Subject<WriteFailure>();
  /** The worker was stopped: whatever was derived from the database is void. */
  readonly stopped$ = new Subject<void>();

  private isClosed = false;

  send(request: DbRequest): Promise<unknown> {
    return this.isClosed ? Promise.reject(new DatabaseDeletedError()) : this.channel.send(request);
  }

  /** For the rest of the page's life nothing more is read or written. */
  close(): void {
    this.isClosed = true;
    this.stop();
  }

  /** Drops all waiting requests, which would otherwise write into the empty database that follows a deletion. */
  stop(): void {
    this.channel.stop(new DatabaseDeletedError());
    this.stopped$.next();
  }

  reportFailedWrite(error: unknown): void {
    if (error instanceof DatabaseDeletedError || isOfDeletedMessage(error)) return;
    this.writeFailed$.next({ isDiskFull: isDiskFull(error) });
  }
}

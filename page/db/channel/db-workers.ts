import { inject, Injectable } from '@angular/core';
import { Subject } from 'rxjs';
import { DatabaseDeletedError } from '../db-errors';
import type { DbRequest } from '../worker/operations';
import { DbPlatform } from './db-platform';
import { WorkerChannel } from './worker-channel';
import { TableName } from '../stores';

/** Some writes of messages take their pending tasks along, so the requests to both keep one order. */
const SERVED_WITH: Partial<Record<TableName, TableName>> = { [TableName.pendingTaskDB]: TableName.messageDB };

export interface WriteFailure {
  isDiskFull: boolean;
}

/** What all tables share: the register of their workers, and the report of failed writes. */
@Injectable({ providedIn: 'root' })
export class DbWorkers {
  private readonly platform = inject(DbPlatform);
  private readonly channels = new Map<TableName, WorkerChannel<DbRequest>>();

  readonly writeFailed$ = new Subject<WriteFailure>();
  /** The workers were stopped: whatever was derived from the database is void. */
  readonly stopped$ = new Subject<void>();

  channelOf(table: TableName): WorkerChannel<DbRequest> {
    const key = SERVED_WITH[table] ?? table;
    const channel = this.channels.get(key) ?? new WorkerChannel<DbRequest>(() => this.platform.startTableWorker());
    this.channels.set(key, channel);
    return channel;
  }

  /** Drops all waiting requests, which would otherwise write into the empty database that follows a deletion. */
  stopAll(): void {
    for (const channel of this.channels.values()) channel.stop(new DatabaseDeletedError());
    this.stopped$.next();
  }

  reportFailedWrite(error: unknown): void {
    if (error instanceof DatabaseDeletedError) return;
    this.writeFailed$.next({ isDiskFull: error instanceof Error && error.name === 'QuotaExceededError' });
  }
}

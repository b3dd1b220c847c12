import { inject, signal } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import type { Holdings, RecentDeletionsRecord, VersionRecord } from '@core/records';
import { DbWorker } from '../../channel/db-worker';
import { TableName } from '../../stores';
import { WorkerTable } from '../worker-table';

/** The version of the stored data; its worker also serves what concerns the whole database. All failures are passed on. */
export class VersionTable extends WorkerTable<TableName.versionDB> {
  private readonly lastHoldings = signal<Holdings>({});
  /** As of the last call of `readHoldings` or `noteHoldings`. */
  readonly holdings = this.lastHoldings.asReadonly();

  constructor() {
    super(TableName.versionDB, 'VersionTable');
    inject(DbWorker)
      .stopped$.pipe(takeUntilDestroyed())
      .subscribe(() => this.lastHoldings.set({}));
  }

  async readHoldings(): Promise<void> {
    const row = await this.send('get', { query: { id: 'holdings' } }, 'VersionTable:- error in readHoldings');
    this.lastHoldings.set(row?.id === 'holdings' ? row : {});
  }

  /** Changes the given fields. To be called after the rows are written, unless they are in the same step. */
  async noteHoldings(changes: Holdings): Promise<void> {
    if (Object.entries(changes).every(([name, value]) => this.lastHoldings()[name as keyof Holdings] === value)) return;
    const holdings = await this.write('noteHoldings', { payload: changes }, 'VersionTable:- error in noteHoldings');
    this.lastHoldings.set(holdings);
  }

  /** 0 in a new database. */
  async getInstalledDbVersion(): Promise<number> {
    const row = await this.send('get', { query: { id: 'dbVersion' } }, 'VersionTable:- error in getInstalledDbVersion took');
    return row?.id === 'dbVersion' ? row.version : 0;
  }

  updateDBVersion(version: number): Promise<VersionRecord> {
    return this.putRow({ id: 'dbVersion', version }, 'VersionTable::Webworker Error occur while updating db version');
  }

  /** Since when this device holds whatever is written; 0 while that isn't known. */
  async getHeldSince(): Promise<number> {
    const row = await this.send('get', { query: { id: 'heldSince' } }, 'VersionTable:- error in getHeldSince');
    return row?.id === 'heldSince' ? row.time : 0;
  }

  async getRecentDeletions(): Promise<RecentDeletionsRecord['deleters']> {
    const row = await this.send('get', { query: { id: 'recentDeletions' } }, 'VersionTable:- error in getRecentDeletions');
    return row?.id === 'recentDeletions' ? row.deleters : [];
  }

  /** For a deletion that takes no row along: any other stores them itself. */
  async saveRecentDeletions(deletions: RecentDeletionsRecord): Promise<void> {
    await this.putRow(deletions, 'VersionTable:- error in saveRecentDeletions');
  }

  /** Empties all of the stores, or none. */
  clearStores(...stores: TableName[]): Promise<void> {
    return this.write('clearStores', { query: { stores } }, 'VersionTable:- error during clearing stores');
  }

  async deleteDatabase(): Promise<void> {
    await this.send('deleteDb', {}, 'VersionTable:- error during delete database');
  }
}

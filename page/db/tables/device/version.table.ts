import type { VersionRecord } from '@core/records';
import { TableName } from '../../stores';
import { WorkerTable } from '../worker-table';

/** The version of the stored data; its worker also serves what concerns the whole database. All failures are passed on. */
export class VersionTable extends WorkerTable<TableName.versionDB> {
  constructor() {
    super(TableName.versionDB, 'VersionTable');
  }

  /** 0 in a new database. */
  async getInstalledDbVersion(): Promise<number> {
    const row = await this.send('get', { query: { id: 'dbVersion' } }, 'VersionTable:- error in getInstalledDbVersion took');
    return row?.id === 'dbVersion' ? row.version : 0;
  }

  updateDBVersion(version: number): Promise<VersionRecord> {
    return this.putRow({ id: 'dbVersion', version }, 'VersionTable::Webworker Error occur while updating db version');
  }

  /** Empties all of the stores, or none. */
  clearStores(...stores: TableName[]): Promise<void> {
    return this.write('clearStores', { query: { stores } }, 'VersionTable:- error during clearing stores');
  }

  async deleteDatabase(): Promise<void> {
    await this.send('deleteDb', {}, 'VersionTable:- error during delete database');
  }
}

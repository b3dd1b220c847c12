import type { SignalStoreRecord } from '@core/records';
import { TableName } from '../../stores';
import { WorkerTable } from '../worker-table';

const READ_FAILED = 'SignalStoreTable:- error during getting signal data';

/**
 * Keys, sessions and the inbox journal. A write has reached the disk when it resolves. Reads pass a failure on: taken for
 * "no row", it would have a good session or identity replaced.
 */
export class SignalStoreTable extends WorkerTable<TableName.signalStoreDB> {
  constructor() {
    super(TableName.signalStoreDB, 'SignalStoreTable');
  }

  /** Deletes and writes in one transaction: all of it happens, or nothing. */
  commit(puts: readonly SignalStoreRecord[], deleteIds: readonly string[] = []): Promise<void> {
    return this.write(
      'commitSignalData',
      { query: { idList: [...deleteIds] }, payload: [...puts] },
      'SignalStoreTable::Webworker Error occur while saving signal data into db',
    );
  }

  async save(row: SignalStoreRecord): Promise<SignalStoreRecord> {
    await this.commit([row]);
    return row;
  }

  getSignalData(id: string): Promise<SignalStoreRecord | undefined> {
    return this.send('get', { query: { id } }, `${READ_FAILED} ${id}`);
  }

  getAllSignalData(): Promise<SignalStoreRecord[]> {
    return this.send('getAll', {}, 'SignalStoreTable::Webworker Error occur while getting all signal data from db');
  }

  /** A failure is only logged. */
  deleteSignalData(id: string): Promise<void> {
    const failureText = `SignalStoreTable:- error during delete signal data ${id}`;
    return this.attempt('commitSignalData', { query: { idList: [id] }, payload: [] }, failureText, undefined);
  }
}

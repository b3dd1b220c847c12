import type { DraftRecord } from '@core/records';
import { TableName } from '../../stores';
import { WorkerTable } from '../worker-table';

export class DraftTable extends WorkerTable<TableName.draftDB> {
  constructor() {
    super(TableName.draftDB, 'DraftTable');
  }

  save(draft: DraftRecord): Promise<DraftRecord> {
    return this.putRow(draft, 'DraftTable:- error while saving a draft');
  }

  /** Passes a failure on. */
  getAllDrafts(): Promise<DraftRecord[]> {
    return this.send('getAll', {}, 'DraftTable:- error while getting all drafts');
  }

  /** A failure is only logged. */
  deleteById(id: string): Promise<void> {
    return this.deleteRow(id, 'DraftTable:- error while deleting a draft');
  }
}

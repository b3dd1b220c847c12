import type { DownloadState } from '@core/records';
import { TableName } from '../../stores';
import { WorkerTable } from '../worker-table';

/** Downloads that are finished or cancelled. */
export class DownloadTable extends WorkerTable<TableName.downloadDb> {
  constructor() {
    super(TableName.downloadDb, 'DownloadTable');
  }

  async save(state: DownloadState): Promise<DownloadState> {
    if (this.warnsOfNothing(state)) return state;
    const row = { ...state };
    delete row.abortController;
    return this.putRow(row, 'DownloadTable::Webworker Error occur while saving download into db');
  }

  /** Passes a failure on. */
  getAllDownloads(): Promise<DownloadState[]> {
    return this.send('getAll', {}, 'DownloadTable::Webworker Error occur while getting all downloads from db');
  }

  deleteDownload({ id }: Pick<DownloadState, 'id'>): Promise<void> {
    return this.deleteRow(id, 'DownloadTable:- error during delete download');
  }
}

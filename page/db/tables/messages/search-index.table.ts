/*
 * Stores, reads and deletes the search index rows through the helpers of `WorkerTable`, handing
 * rows on as they are given. Failures reach the caller in two ways: what goes through `send`
 * rejects, what goes through `attempt` answers undefined.
 */
import type { SearchIndexRecord } from '@core/records';
import { type RowFields, TableName } from '../../stores';
import { WorkerTable } from '../worker-table';

/** The field values of notes, one row each. The full-text search is `TextSearchService`. */
export class SearchIndexTable extends WorkerTable<TableName.searchIndexDB> {
  constructor() {
    super(TableName.searchIndexDB, 'SearchIndex');
  }

  save(row: SearchIndexRecord): Promise<SearchIndexRecord> {
    return this.putRow(row, 'SearchIndex::Webworker Error occurs when saving the searchIndex into db');
  }

  bulkPut(rows: readonly SearchIndexRecord[]): Promise<void> {
    return this.putRows(rows, 'SearchIndex::Webworker Error occurs when saving the search index list into db');
  }

  updateFieldsInSearchIndexDB(fields: RowFields<SearchIndexRecord>): Promise<SearchIndexRecord | undefined> {
    return this.updateRow(fields, 'SearchIndex::Webworker Error occur while updating searchIndex fields of searchIndex db');
  }

  /** Passes a failure on. */
  getAllSearchIndex(): Promise<SearchIndexRecord[]> {
    // An empty list therefore means that the store holds no rows, never that reading them failed.
    return this.send('getAll', {}, 'SearchIndexTable::Webworker Error occur while getting all search index rows from db');
  }

  /** Passes a failure on. */
  getById(id: string): Promise<SearchIndexRecord | undefined> {
    return this.send(
      'get',
      { query: { id } },
      'SearchIndexTable::Webworker Error occur while getting search index by id from db',
    );
  }

  /** Nothing after a failure. */
  getSearchIndexListByMessageId(messageId: string): Promise<SearchIndexRecord[] | undefined> {
    // Undefined rather than an empty list, so a caller can tell a failure from a message without
    // rows, but has to check before looping over the answer.
    const failureText = 'SearchIndexTable:- error during getting search index';
    return this.attempt('getSearchIndexListByMessageId', { query: { messageId } }, failureText, undefined);
  }

  /**
   * Takes one row only; other rows of the same message stay. `deleteSearchIndexByMessageId` is the
   * one that goes by message.
   */
  deleteById(id: string): Promise<void> {
    return this.deleteRow(id, 'SearchIndex:- error during delete search index');
  }

  deleteSearchIndexByMessageId(messageId: string): Promise<number | undefined> {
    const failureText = 'SearchIndexTable:- error during deleting search index';
    // A number, 0 included, means that the deletion went through; undefined means that it failed.
    return this.attempt('deleteSearchIndexByMessageId', { query: { messageId } }, failureText, undefined);
  }
}

import type { ContactRecord } from '@core/records';
import { TableName } from '../../stores';
import { WorkerTable } from '../worker-table';

export class ContactTable extends WorkerTable<TableName.contactDB> {
  constructor() {
    super(TableName.contactDB, 'ContactTable');
  }

  save(contact: ContactRecord): Promise<ContactRecord> {
    return this.putRow(contact, 'ContactTable::Webworker Error occur while saving contact into db');
  }

  bulkPut(contacts: readonly ContactRecord[]): Promise<void> {
    return this.putRows(contacts, 'ContactTable Error occur while saving contact list into db');
  }

  /** Passes a failure on. */
  getAllContacts(): Promise<ContactRecord[]> {
    return this.send('getAll', {}, 'ContactTable::Webworker Error occur while getting all contacts from db');
  }

  /** Null after a failure. */
  getByID(id: string): Promise<ContactRecord | null | undefined> {
    return this.attempt(
      'get',
      { query: { id } },
      'ContactTable::Webworker Error occur while getting contact by id from db',
      null,
    );
  }

  getUserByID(id: string): Promise<ContactRecord | null | undefined> {
    return this.getByID(id);
  }

  deleteById(id: string): Promise<void> {
    return this.deleteRow(id, 'ContactTable:- error during delete contact');
  }
}

import { type Observable, Subject } from 'rxjs';
import type { User } from '@core/records';
import { type RowFields, TableName } from '../../stores';
import { WorkerTable } from '../worker-table';

/** One row for each registration of a person. Lookups answer null after a failure. */
export class UserTable extends WorkerTable<TableName.userDB> {
  private readonly changes$ = new Subject<User>();

  constructor() {
    super(TableName.userDB, 'UserTable');
  }

  /** What `save` has stored; updates and bulk writes are not announced. */
  onUserChanges(): Observable<User> {
    return this.changes$.asObservable();
  }

  async save(user: User): Promise<User> {
    if (this.warnsOfNothing(user)) return user;
    this.loggerService.log('UserTable:- saving user to db for userId', user.id);
    await this.putRow(user, 'UserTable::Webworker Error occur while saving user into db');
    this.changes$.next(user);
    return user;
  }

  bulkPut(users: readonly User[]): Promise<void> {
    return this.putRows(users, 'UserTable::Webworker bulk Error occur while saving user into db');
  }

  async update(fields: RowFields<User>): Promise<void> {
    await this.updateRow(fields, 'UserTable::Webworker Error occur while updating user fields of user db');
  }

  /** Passes a failure on. */
  getAllUsers(): Promise<User[]> {
    return this.send('getAll', {}, 'UserTable::Webworker Error occur while getting all users from db');
  }

  getByID(id: string): Promise<User | null | undefined> {
    return this.attempt('get', { query: { id } }, 'UserTable::Webworker Error occur while getting user by id from db', null);
  }

  /** Of several, the one whose id sorts first. */
  async getByPhone(phone: string): Promise<User | null> {
    const failureText = 'UserTable::Webworker Error occur while getting user by phone from db';
    return (await this.attempt('getUserByPhoneNumber', { query: { phone } }, failureText, null)) ?? null;
  }

  getByLinkId(linkId: string): Promise<User[] | null> {
    return this.attempt(
      'getUsersByLinkId',
      { query: { linkId } },
      'UserTable::Webworker Error occur while getting users by link id from db',
      null,
    );
  }

  deleteById(id: string): Promise<void> {
    return this.deleteRow(id, 'UserTable:- error during delete user');
  }
}

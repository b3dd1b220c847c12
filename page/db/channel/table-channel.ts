import { TableName } from '../stores';
import type { DbRequest } from '../worker/operations';
import { WorkerChannel } from './worker-channel';

/** The way to the worker that serves all tables. */
export class TableChannel extends WorkerChannel<DbRequest> {
  private readonly rowsAhead = new Map<TableName, Promise<unknown>>();

  /**
   * Asks for what every start reads, so that it comes while the page's script is still being loaded. Only for a page that nobody
   * else can write beside.
   */
  readAhead(): void {
    for (const dbName of [TableName.userDB, TableName.conversationDB]) {
      const rows = super.send({ operationType: 'getAll', dbName });
      this.rowsAhead.set(dbName, rows);
      rows.catch(() => this.rowsAhead.delete(dbName)); // whoever asks for them then tries again
    }
  }

  override send(request: DbRequest): Promise<unknown> {
    const { operationType, dbName } = request;
    const rows = operationType === 'getAll' && this.rowsAhead.get(dbName);
    if (rows) {
      this.rowsAhead.delete(dbName);
      return rows;
    }
    const isRead = operationType === 'get' || operationType === 'getAll';
    if (!isRead) this.rowsAhead.clear(); // it may write, to other tables too
    return super.send(request);
  }

  override stop(reason: Error): void {
    this.rowsAhead.clear();
    super.stop(reason);
  }
}

export const tableChannel = new TableChannel(
  () => new Worker(new URL('../worker/db.worker', import.meta.url), { type: 'module' }),
);

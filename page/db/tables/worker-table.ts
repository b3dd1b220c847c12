import { inject } from '@angular/core';
import { LoggerService } from '@core/logging/logger.service';
import { CallDurations } from '../channel/call-durations';
import { DbWorker } from '../channel/db-worker';
import type { RowFields, Rows, TableName } from '../stores';
import type { DbArguments, DbOperationType, DbResult } from '../worker/operations';

/**
 * The page's side of one store. Calls to one table are served in their order; calls to different tables in none, but those of messages,
 * pending tasks and drafts have one order together. Every failure is logged. Writes pass it on and report it to the person; reads either
 * pass it on or answer an empty result, as each says. No method changes the record that it is given.
 */
export abstract class WorkerTable<Name extends TableName> {
  protected readonly loggerService = inject(LoggerService);
  private readonly worker = inject(DbWorker);
  private readonly durations = inject(CallDurations);
  private writeCount = 0;

  protected constructor(
    readonly name: Name,
    /** What the table's log lines begin with. */
    private readonly logName: string,
  ) {}

  /** Rises after each write, deletion by id and clearing, so that what is derived from the store can tell when it is old. */
  get revision(): number {
    return this.writeCount;
  }

  /** Empties the store; a failure is only logged. */
  async clear(): Promise<void> {
    await this.attempt('clear', {}, `VelmoraDB:- ${this.name} error`, undefined);
    this.writeCount++;
  }

  /** Logs a failure under the given text and passes it on. */
  protected async send<Type extends DbOperationType>(
    operationType: Type,
    args: DbArguments<Name, Type>,
    failureText: string,
  ): Promise<DbResult<Name, Type>> {
    const start = performance.now();
    try {
      const result = await this.worker.send({ operationType, dbName: this.name, ...(args as object) });
      this.durations.note(`${this.name}.${operationType}`, performance.now() - start);
      return result as DbResult<Name, Type>;
    } catch (error) {
      this.loggerService.error(failureText, error);
      throw error;
    }
  }

  /** Like `send`, but answers the fallback after a failure. */
  protected attempt<Type extends DbOperationType, Fallback extends object | number | null | undefined>(
    operationType: Type,
    args: DbArguments<Name, Type>,
    failureText: string,
    fallback: Fallback,
  ): Promise<DbResult<Name, Type> | Fallback> {
    return this.send(operationType, args, failureText).catch(() => fallback);
  }

  /** Like `send`, and the person learns of a failure. */
  protected async write<Type extends DbOperationType>(
    operationType: Type,
    args: DbArguments<Name, Type>,
    failureText: string,
  ): Promise<DbResult<Name, Type>> {
    try {
      return await this.send(operationType, args, failureText);
    } catch (error) {
      this.worker.reportFailedWrite(error);
      throw error;
    } finally {
      this.writeCount++;
    }
  }

  protected async putRow<Row extends Rows[Name]>(row: Row, failureText: string): Promise<Row> {
    if (!this.warnsOfNothing(row)) await this.write('put', { payload: row }, failureText);
    return row;
  }

  protected async putRows(rows: readonly Rows[Name][], failureText: string): Promise<void> {
    if (!this.warnsOfNothing(rows, 'bulk save')) await this.write('bulkPut', { payload: [...rows] }, failureText);
  }

  /** Answers the row as it is stored afterwards. Never creates one. */
  protected updateRow(fields: RowFields<Rows[Name]>, failureText: string): Promise<Rows[Name] | undefined> {
    return this.write('update', { query: { id: fields.id }, payload: fields }, failureText);
  }

  /** A failure is only logged. */
  protected async deleteRow(id: string, failureText: string): Promise<void> {
    await this.attempt('delete', { query: { id } }, failureText, undefined);
    this.writeCount++;
  }

  /** True, with a warning, when a save was handed nothing. */
  protected warnsOfNothing(data: unknown, action: 'save' | 'bulk save' = 'save'): boolean {
    if (!data) this.loggerService.warn(`${this.logName}:: didn't ${action} into db as data is empty.`);
    return !data;
  }
}

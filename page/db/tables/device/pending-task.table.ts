import type { PendingTask } from '@core/records';
import { TableName } from '../../stores';
import { WorkerTable } from '../worker-table';

export class PendingTaskTable extends WorkerTable<TableName.pendingTaskDB> {
  constructor() {
    super(TableName.pendingTaskDB, 'PendingTaskTable');
  }

  save<Task extends PendingTask>(task: Task): Promise<Task> {
    return this.putRow(task, 'PendingTaskTable::Webworker Error occur while saving pending task into db');
  }

  bulkPut(tasks: readonly PendingTask[]): Promise<void> {
    return this.putRows(tasks, 'PendingTaskTable::Webworker Error occurs when saving the pendingTasks list into db');
  }

  /** Passes a failure on. */
  getAllPendingTask(): Promise<PendingTask[]> {
    return this.send('getAll', {}, 'PendingTaskTable::Webworker Error occur while getting all pending tasks from db');
  }

  deletePendingTask(id: string): Promise<void> {
    return this.deleteRow(id, 'PendingTaskTable:- error during delete pending task');
  }

  /** A failure is only logged. */
  bulkDelete(ids: readonly string[]): Promise<void> {
    return this.attempt(
      'bulkDelete',
      { query: { idList: [...ids] } },
      'PendingTaskTable:- error during delete pending tasks',
      undefined,
    );
  }

  /** Deletes the messages' tasks of every kind and for every device. */
  deletePendingTasksByMsgIds(ids: string[]): Promise<number | undefined> {
    const failureText = 'PendingTaskTable:- error during delete pending tasks by msg ids';
    return this.attempt('deletePendingTasksByMsgIds', { query: { msgIds: ids } }, failureText, undefined);
  }
}

import { inject, Injectable } from '@angular/core';
import { LoggerService } from '@core/logging/logger.service';
import { type PendingReceipt, type PendingTask, PendingTaskQuery } from '@core/records';
import { DbOperationService } from '@db/db-operation.service';
import { Subject } from 'rxjs';
import { KeyedQueue } from '../keyed-queue';
import { retry } from '../retry';
import { MqttConnectorService } from './mqtt-connector.service';
import { isDeparture, messageIdOf, tellsOfDeletedChat } from './publication-rules';

interface TaskInHand {
  readonly task: PendingTask;
  readonly withdrawal: AbortController;
}

/** The store of work that is written down before it is tried, and removed when the relay has confirmed it. */
@Injectable({ providedIn: 'root' })
export class PendingTasks {
  private readonly table = inject(DbOperationService).pendingTaskTable;
  private readonly connector = inject(MqttConnectorService);
  private readonly logger = inject(LoggerService);

  /** An attempt has ended and left its task in the store. */
  readonly leftOver$ = new Subject<void>();

  readonly storeChanges$ = new Subject<void>();

  private readonly reads = new KeyedQueue();
  /** Tasks that somebody in this run has in hand, by id. A replay leaves them alone. */
  private readonly inHand = new Map<string, TaskInHand>();

  /**
   * The tasks are in the caller's hand until it calls `finish` or `leave`, or until others of the same ids take their place.
   * `write` is for a caller that stores them together with something else.
   */
  async save(tasks: readonly PendingTask[]): Promise<void>;
  async save<Result>(tasks: readonly PendingTask[], write: () => Promise<Result>): Promise<Result>;
  async save(tasks: readonly PendingTask[], write = () => this.table.bulkPut(tasks)): Promise<unknown> {
    this.take(tasks);
    try {
      return await write();
    } catch (error) {
      this.leave(tasks);
      throw error;
    } finally {
      this.storeChanges$.next();
    }
  }

  /** The stored tasks of these kinds that nobody has in hand, once the store can be read. They are in the caller's from now on. */
  takeLeftOvers<Query extends PendingTaskQuery>(...queries: Query[]): Promise<Extract<PendingTask, { query: Query }>[]> {
    const take = async () => {
      // One that is finished during the read may still be in its answer.
      const inHandBefore = new Set(this.inHand.keys());
      const isMeant = (task: PendingTask): task is Extract<PendingTask, { query: Query }> =>
        queries.some((query) => query === task.query) && !inHandBefore.has(task.id) && !this.inHand.has(task.id);
      const tasks = (await this.table.getAllPendingTask()).filter(isMeant);
      this.take(tasks);
      return tasks;
    };
    return retry(take, () => undefined);
  }

  /** Aborted once another has taken the task's place, or it was withdrawn: what has not left by then is to stay. */
  withdrawalOf(task: PendingTask): AbortSignal {
    return this.isInHand(task) ? this.inHand.get(task.id)!.withdrawal.signal : AbortSignal.abort();
  }

  /** What waits of these messages stays here. That their chat was deleted is told all the same. */
  async withdraw(messageIds: readonly string[]): Promise<void> {
    const ids = new Set(messageIds);
    const isMeant = (task: PendingTask) => isDeparture(task) && !tellsOfDeletedChat(task) && ids.has(messageIdOf(task));
    // At once, since the relay may come back while the store is read.
    for (const { task, withdrawal } of this.inHand.values()) if (isMeant(task)) withdrawal.abort();
    const tasks = (await this.table.getAllPendingTask()).filter(isMeant);
    this.take(tasks);
    await this.finish(tasks);
  }

  /** For a stored task in the caller's hand. One that fails is tried again in a while. Never rejects. */
  async carryOut(task: PendingTask, work: () => Promise<unknown>): Promise<void> {
    try {
      await work();
      await this.finish([task]);
    } catch (error) {
      this.logger.error(`PendingTask ${task.query} failed`, error);
      this.leave([task]);
    }
  }

  /** The tasks are done, or are never to be done. */
  async finish(tasks: readonly PendingTask[]): Promise<void> {
    const ids = tasks.filter((task) => this.isInHand(task)).map(({ id }) => id);
    if (ids.length > 0) await this.table.bulkDelete(ids);
    this.release(tasks);
    this.storeChanges$.next();
  }

  /** Stores how far a task has come that stays in the caller's hand. A failure is only logged: more of it would be repeated. */
  async note<Task extends PendingTask>(task: Task, progress: Partial<Task>): Promise<void> {
    if (this.isInHand(task)) await this.table.save({ ...task, ...progress }).catch(() => undefined);
  }

  /** Whether this device, in this run or an earlier one, is putting people into the group. */
  async isFilling(groupId: string): Promise<boolean> {
    const read = () =>
      retry(
        () => this.table.getAllPendingTask(),
        () => undefined,
      );
    // One answer serves all messages that leave together.
    return (await this.reads.refresh('', read)).some((task) => 'memberIds' in task && task.memberIds && task.groupId === groupId);
  }

  /** The tasks stay stored, and are tried again in a while. */
  leave(tasks: readonly PendingTask[]): void {
    const isAnyLeftOver = tasks.some((task) => this.isInHand(task));
    this.release(tasks);
    if (isAnyLeftOver) this.leftOver$.next();
  }

  /** The tasks stay stored until a replay finds them fit. */
  release(tasks: readonly PendingTask[]): void {
    for (const task of tasks) if (this.isInHand(task)) this.inHand.delete(task.id);
  }

  /** Resolves once the rows are stored; from then on the receipts will go out. Rejects when they cannot be stored. */
  async publishReceipts(tasks: readonly PendingReceipt[]): Promise<void> {
    await this.save(tasks);
    void this.sendReceipts(tasks);
  }

  /** For stored rows in the caller's hand. A row goes when all its topics are confirmed. */
  async sendReceipts(tasks: readonly PendingReceipt[]): Promise<void> {
    const send = async (task: PendingReceipt) => {
      const confirmations = task.topics.map((topic) => this.connector.publishToPersistentClient(topic, task.payload));
      if ((await Promise.all(confirmations)).every(Boolean)) await this.finish([task]);
      else this.leave([task]);
    };
    await Promise.all(tasks.map(send));
  }

  private take(tasks: readonly PendingTask[]): void {
    for (const task of tasks) {
      this.inHand.get(task.id)?.withdrawal.abort();
      this.inHand.set(task.id, { task, withdrawal: new AbortController() });
    }
  }

  private isInHand(task: PendingTask): boolean {
    return this.inHand.get(task.id)?.task === task;
  }
}

import { inject, Injectable } from '@angular/core';
import type { PendingReceipt, PendingTask } from '@core/records';
import { DbOperationService } from '@db/db-operation.service';
import { Subject } from 'rxjs';
import { MqttConnectorService } from '../connection/mqtt-connector.service';

/** The store of work that is written down before it is tried, and removed when the relay has confirmed it. */
@Injectable({ providedIn: 'root' })
export class PendingTasks {
  private readonly table = inject(DbOperationService).pendingTaskTable;
  private readonly connector = inject(MqttConnectorService);

  /** An attempt has ended and left its task in the store. */
  readonly leftOver$ = new Subject<void>();

  /** Tasks that somebody in this run has in hand, and which a replay therefore leaves alone. */
  private readonly idsInHand = new Set<string>();

  /** The tasks are in the caller's hand until it calls `finish` or `leave`. */
  async save(tasks: readonly PendingTask[]): Promise<void> {
    if (tasks.length === 0) return;
    for (const { id } of tasks) this.idsInHand.add(id);
    try {
      await this.table.bulkPut(tasks);
    } catch (error) {
      this.release(tasks);
      throw error;
    }
  }

  /** All stored tasks that nobody has in hand. They are in the caller's from now on. */
  async takeLeftOvers(): Promise<PendingTask[]> {
    // One that is finished during the read may still be in its answer.
    const inHandBefore = new Set(this.idsInHand);
    const tasks = (await this.table.getAllPendingTask()).filter(({ id }) => !inHandBefore.has(id) && !this.idsInHand.has(id));
    for (const { id } of tasks) this.idsInHand.add(id);
    return tasks;
  }

  /** The tasks are done, or are never to be done. */
  async finish(tasks: readonly PendingTask[]): Promise<void> {
    if (tasks.length > 0) await this.table.bulkDelete(tasks.map(({ id }) => id));
    this.release(tasks);
  }

  /** The tasks stay stored, and are tried again in a while. */
  leave(tasks: readonly PendingTask[]): void {
    this.release(tasks);
    this.leftOver$.next();
  }

  /** The tasks stay stored until a replay finds them fit. */
  release(tasks: readonly PendingTask[]): void {
    for (const { id } of tasks) this.idsInHand.delete(id);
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
}

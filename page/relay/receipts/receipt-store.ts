import { inject, Injectable } from '@angular/core';
import { LoggerService } from '@core/logging/logger.service';
import type { MessageStatusRecord, PendingReceipt } from '@core/records';
import { UserState } from '@core/state/user-state';
import { DbOperationService } from '@db/db-operation.service';
import { KeyedQueue } from '../keyed-queue';
import { MessageReceipts } from './message-receipts';

/** Messages whose receipts stay in memory. The store holds all of it, so one that was dropped is read again. */
const MAX_HELD = 2000;

interface Held {
  receipts: MessageReceipts;
  isRestored: boolean;
}

/** The receipts of messages: in memory for the views, and in the status store for the next run. */
@Injectable({ providedIn: 'root' })
export class ReceiptStore {
  private readonly statuses = inject(DbOperationService).messageStatusTable;
  private readonly users = inject(UserState);
  private readonly loggerService = inject(LoggerService);

  private readonly queue = new KeyedQueue();
  /** Two pools, so that a flood of new messages can't push out those that a view shows. The longest unused come first. */
  private readonly shown = new Map<string, Held>();
  private readonly passing = new Map<string, Held>();

  peek(messageId: string): MessageReceipts | undefined {
    return (this.shown.get(messageId) ?? this.passing.get(messageId))?.receipts;
  }

  /** At once, and perhaps still without what the store knows. */
  of(messageId: string): MessageReceipts {
    return this.hold(messageId).receipts;
  }

  /** A view shows the message. */
  keep(messageId: string): void {
    const held = this.hold(messageId);
    this.passing.delete(messageId);
    putLast(this.shown, messageId, held);
  }

  /** Runs a change on the message's whole receipts, after all earlier changes of the same message. */
  update<Result>(messageId: string, change: (receipts: MessageReceipts) => Result | Promise<Result>): Promise<Result> {
    return this.queue.run(messageId, async () => {
      const rows = this.hold(messageId).isRestored ? undefined : await this.statuses.getStatusListByMessageId(messageId);
      const held = this.hold(messageId);
      if (rows) held.receipts.restore(rows, this.users.getCurrentUserLinkId());
      held.isRestored = true;
      return change(held.receipts);
    });
  }

  /** A failure is logged, and memory keeps the change. It is passed on when there are `receipts`: they are stored in the same step. */
  async write(rows: MessageStatusRecord[], receipts: readonly PendingReceipt[] = []): Promise<void> {
    try {
      await (receipts.length > 0 ? this.statuses.saveReading(rows, receipts) : this.statuses.bulkPut(rows));
    } catch (error) {
      this.loggerService.error('MessageInfoService:- failed to persist status rows of', rows[0].messageId);
      if (receipts.length > 0) throw error;
    }
  }

  /** Takes every receipt of the message away, here and in the store. */
  reset(messageId: string): Promise<void> {
    return this.queue.run(messageId, async () => {
      await this.statuses.resetMessageStatusBySrcMsg(messageId);
      Object.assign(this.hold(messageId), { receipts: new MessageReceipts(), isRestored: true });
    });
  }

  /** For a message whose rows are gone already. */
  forget(messageId: string): void {
    this.shown.delete(messageId);
    this.passing.delete(messageId);
  }

  clear(): void {
    this.shown.clear();
    this.passing.clear();
  }

  private hold(messageId: string): Held {
    const pool = this.shown.has(messageId) ? this.shown : this.passing;
    const held = pool.get(messageId) ?? { receipts: new MessageReceipts(), isRestored: false };
    putLast(pool, messageId, held);
    return held;
  }
}

function putLast(pool: Map<string, Held>, messageId: string, held: Held): void {
  pool.delete(messageId);
  pool.set(messageId, held);
  if (pool.size > MAX_HELD) pool.delete(pool.keys().next().value!);
}

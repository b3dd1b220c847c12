import { DestroyRef, inject, Injectable } from '@angular/core';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import { isGroupMember } from '@core/conversations/conversation-records';
import { LoggerService } from '@core/logging/logger.service';
import { type PendingDeparture, type PendingReceipt, type PendingTask, PendingTaskQuery, type RelayJson } from '@core/records';
import { DataShareService } from '@core/state/data-share.service';
import { UserState } from '@core/state/user-state';
import { DbOperationService } from '@db/db-operation.service';
import { filter, merge, type Subscription } from 'rxjs';
import { ConnectionState } from '../connection/connection-state';
import { MessageDeletionService } from '../incoming/message-deletion.service';
import { MessageInfoService } from '../receipts/message-info.service';
import { MessageService } from '../publishing/message.service';
import { PendingTasks } from '../connection/pending-tasks';
import { isDeparture, messageIdOf, recordToRepeat, tellsOfDeletedChat } from '../connection/publication-rules';
import { OutgoingMessages } from './outgoing-messages';

const FIRST_PAUSE_MS = 2000;
const LONGEST_PAUSE_MS = 600_000;

interface Repetition {
  readonly record: RelayJson;
  readonly tasks: PendingDeparture[];
}

/** Finishes what was begun: repeats the stored tasks that an earlier run, or a failed attempt, has left. */
@Injectable({ providedIn: 'root' })
export class PendingTaskReplay {
  private readonly pendingTasks = inject(PendingTasks);
  private readonly messageService = inject(MessageService);
  private readonly outgoing = inject(OutgoingMessages);
  private readonly deletion = inject(MessageDeletionService);
  private readonly messageInfoService = inject(MessageInfoService);
  private readonly dataShareService = inject(DataShareService);
  private readonly connections = inject(ConnectionState);
  private readonly users = inject(UserState);
  private readonly conversations = inject(ConversationListModel);
  private readonly messageTable = inject(DbOperationService).messageTable;
  private readonly logger = inject(LoggerService);

  private triggers?: Subscription;
  private lastReplay = Promise.resolve();
  private pauseMs = FIRST_PAUSE_MS;
  private pauseTimer?: ReturnType<typeof setTimeout>;

  constructor() {
    this.dataShareService.signedOut$.subscribe(() => this.destroy());
    inject(DestroyRef).onDestroy(() => this.destroy());
  }

  /** From now on replays at every connection, when groups or teams have been loaded, and a while after a failed attempt. */
  init(): void {
    this.destroy();
    const reconnected$ = this.connections.mqttConnectionStatus$.pipe(filter(Boolean));
    this.triggers = merge(this.dataShareService.pendingTaskExecutionObserver, reconnected$).subscribe(() => {
      this.pauseMs = FIRST_PAUSE_MS;
      void this.executePendingTask();
    });
    this.triggers.add(this.pendingTasks.leftOver$.subscribe(() => this.replayAfterPause()));
    void this.executePendingTask();
  }

  destroy(): void {
    this.triggers?.unsubscribe();
    clearTimeout(this.pauseTimer);
    this.pauseTimer = undefined;
  }

  /** Resolves when all is under way, without waiting for the relay. Never rejects. */
  executePendingTask(): Promise<void> {
    return this.inTurn(() => this.replay());
  }

  private inTurn(work: () => Promise<void>): Promise<void> {
    return (this.lastReplay = this.lastReplay
      .then(work)
      .catch((error: unknown) => this.logger.error('PendingTask replay failed', error)));
  }

  private replayAfterPause(): void {
    if (this.pauseTimer) return;
    this.pauseTimer = setTimeout(() => {
      this.pauseTimer = undefined;
      void this.executePendingTask();
    }, this.pauseMs);
    this.pauseMs = Math.min(2 * this.pauseMs, LONGEST_PAUSE_MS);
  }

  /** What a whole chat was ordered to do on this device needs no connection. */
  private async finishHere(): Promise<void> {
    const { reading, chatDeletion } = PendingTaskQuery;
    for (const order of await this.pendingTasks.takeLeftOvers(reading, chatDeletion)) {
      if (order.query === reading) await this.messageInfoService.finishReading(order);
      else await this.deletion.finishChatDeletion(order);
    }
  }

  private async replay(): Promise<void> {
    await this.finishHere();
    const { msgStatusReset, pendingMsgPublish, groupMessage, ackPublish, unreadMark } = PendingTaskQuery;
    const queries = [msgStatusReset, pendingMsgPublish, groupMessage, ackPublish, unreadMark] as const;
    const tasks = await this.pendingTasks.takeLeftOvers(...queries);
    if (tasks.length === 0) return;
    this.logger.info(`PendingTask executePendingTask(): ${tasks.length} tasks`);
    try {
      // Resets come first, or they would take away the ticks that the copies bring.
      await this.repeatResets(tasks);
      await this.repeatCopies(tasks.filter(isDeparture));
      this.repeatReceipts(tasks.filter((task) => task.query === ackPublish));
      // After them, since a message is marked once it has been read.
      for (const task of tasks) if (task.query === unreadMark) void this.messageInfoService.tellOfUnreadMark(task);
    } catch (error) {
      this.pendingTasks.leave(tasks);
      throw error;
    }
  }

  private async repeatResets(tasks: PendingTask[]): Promise<void> {
    const resets = tasks.filter((task) => task.query === PendingTaskQuery.msgStatusReset);
    for (const { payload } of resets) await this.messageInfoService.resetMsgStatusForEditedAndDeletedMsg(payload);
    await this.pendingTasks.finish(resets);
  }

  /** Messages leave in the order in which they were written, which is not that of their rows. */
  private async repeatCopies(tasks: PendingDeparture[]): Promise<void> {
    const messageIds = [...new Set(tasks.map(messageIdOf))];
    const stored = new Map(
      await Promise.all(
        messageIds.map(async (id) => {
          const message = await this.messageTable.getStoredById(id);
          const isOwn = message?.from === this.users.getCurrentUserId();
          // Somebody else has gone on from this note. What their version lacks of the own one goes out in one that holds both.
          if (message && !isOwn) await this.outgoing.joinNote(message);
          return [id, isOwn ? message : null] as const;
        }),
      ),
    );
    // The copies of one message go together: only all of them can tell that it has nobody to go to.
    const repetitions = new Map<string, Repetition>();
    for (const task of tasks) {
      const record = recordToRepeat(task, stored.get(messageIdOf(task)) ?? null);
      const verdict = record ? this.judge(record, task) : 'drop';
      if (record && verdict === 'send') {
        const version = `${record.messageId}_${record.modifyAt}`;
        repetitions.set(version, { record, tasks: [...(repetitions.get(version)?.tasks ?? []), task] });
      } else if (verdict === 'wait') this.pendingTasks.release([task]);
      else await this.pendingTasks.finish([task]);
    }
    const inOrder = [...repetitions.values()].sort(
      ({ record: a }, { record: b }) => a.sequenceId - b.sequenceId || a.modifyAt - b.modifyAt,
    );
    for (const { record, tasks } of inOrder) this.messageService.publish(record, tasks);
  }

  /** Nothing goes into a group that the account is no longer in. One that is not listed may just not be loaded yet. */
  private judge({ groupId }: RelayJson, task: PendingDeparture): 'send' | 'wait' | 'drop' {
    const ownLinkId = this.users.getCurrentUserLinkId();
    const isOwnBusiness = tellsOfDeletedChat(task) && this.users.getLinkedUserIds(ownLinkId).includes(task.threadInfo.id);
    if (!groupId || isOwnBusiness) return 'send';
    const group = this.conversations.getConversationById(groupId);
    if (isGroupMember(group, ownLinkId)) return 'send';
    return group?.members.length || this.conversations.isGroupFetchingCompleted() ? 'drop' : 'wait';
  }

  private repeatReceipts(tasks: PendingReceipt[]): void {
    const isAllowed = ({ payload: { groupId, from, msgOriginator } }: PendingReceipt) =>
      groupId
        ? isGroupMember(this.conversations.getConversationById(groupId), from)
        : !this.users.getUserFromState(msgOriginator)?.blocked;
    this.pendingTasks.release(tasks.filter((task) => !isAllowed(task)));
    void this.pendingTasks.sendReceipts(tasks.filter(isAllowed));
  }
}

import { inject, Injectable } from '@angular/core';
import type { Conversation } from '@core/conversations/conversation';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import type { PendingGroupMessage, RelayJson } from '@core/records';
import { UserState } from '@core/state/user-state';
import { filter, firstValueFrom } from 'rxjs';
import { ConnectionState } from '../connection/connection-state';
import { PendingTasks } from '../connection/pending-tasks';
import { targetsOf } from '../connection/publication-rules';
import { ConversationService } from '../conversations/conversation.service';
import { InboxQueue } from '../encryption/inbox-queue';
import { EventQueue } from '../event-queue';
import { KeyedQueue } from '../keyed-queue';
import { type CopyOutcome, type EncryptionJob, SequentialTaskService } from './sequential-task.service';

interface Departure {
  readonly message: RelayJson;
  readonly leave: () => void;
}

/**
 * A message to a small group goes to whoever is in it when it leaves, and not when it was written: meanwhile the line may have been
 * down for days. It has left once the relay has taken the first copy.
 */
@Injectable({ providedIn: 'root' })
export class GroupMessages {
  private readonly connections = inject(ConnectionState);
  private readonly inboxQueue = inject(InboxQueue);
  private readonly events = inject(EventQueue);
  private readonly pendingTasks = inject(PendingTasks);
  private readonly sequentialTaskService = inject(SequentialTaskService);
  private readonly conversations = inject(ConversationListModel);
  private readonly conversationService = inject(ConversationService);
  private readonly users = inject(UserState);

  private readonly queue = new KeyedQueue();
  /** By group id. */
  private readonly waiting = new Map<string, Departure[]>();
  /** Of the messages that the relay has been given and has taken no copy of. */
  private readonly recalls = new Set<AbortController>();
  private isConnected = true;

  constructor() {
    this.connections.mqttConnectionStatus$.subscribe((isConnected) => {
      this.isConnected = isConnected;
      if (!isConnected) for (const recall of this.recalls) recall.abort();
    });
  }

  /** The message is in wire form, its task in the caller's hand. Never rejects. */
  async send(message: RelayJson, task: PendingGroupMessage, onLeft: () => Promise<void>): Promise<CopyOutcome> {
    const { groupId } = task;
    const withdrawn = this.pendingTasks.withdrawalOf(task);
    const jobs = new Map<string, EncryptionJob>();
    let missingAt = task.missingAt && new Set(task.missingAt);
    let leaving: Promise<void> | undefined;
    // Again for each line that goes before the relay has taken a copy.
    for (;;) {
      await this.turnOf(groupId, message);
      const group = this.conversations.getConversationById(groupId);
      if (!group || withdrawn.aborted) return 'failed';
      const open = missingAt ?? this.devicesIn(group, message);
      const recall = new AbortController();
      if (!missingAt) this.recalls.add(recall);
      const sendCopy = async (userId: string) => {
        const isOver = AbortSignal.any([withdrawn, recall.signal]);
        const job = { userId, relayJson: message, groupId, withdrawn: isOver, copy: jobs.get(userId)?.copy };
        jobs.set(userId, job);
        const outcome = await this.sequentialTaskService.addSignalEncryptionJobToTaskQueue(job);
        if (outcome === 'failed') return;
        open.delete(userId);
        if (outcome === 'confirmed') {
          missingAt = open;
          this.recalls.delete(recall);
          leaving ??= onLeft();
        }
        const note = () => this.pendingTasks.note(task, { missingAt: [...open] });
        if (missingAt === open) await this.queue.refresh(task.id, note);
      };
      await Promise.race([Promise.all([...open].map(sendCopy)), endOf(recall.signal)]);
      this.recalls.delete(recall);
      if (open.size === 0) {
        await leaving;
        return missingAt ? 'confirmed' : 'noRecipient';
      }
      if (!recall.signal.aborted) return 'failed';
    }
  }

  private devicesIn(group: Conversation, message: RelayJson): Set<string> {
    return new Set(group.hasLeftGroup ? [] : targetsOf(message, group, this.users).map(({ id }) => id));
  }

  /** Resolves when it may leave. Those that wait together leave in the order in which they were written. */
  private turnOf(groupId: string, message: RelayJson): Promise<void> {
    return new Promise((leave) => {
      this.waiting.set(groupId, [...(this.waiting.get(groupId) ?? []), { message, leave }]);
      void this.queue.refresh(groupId, async () => {
        await this.untilMembersAreKnown(groupId);
        const departures = this.waiting.get(groupId) ?? [];
        this.waiting.delete(groupId);
        departures.sort(({ message: a }, { message: b }) => a.sequenceId - b.sequenceId || a.modifyAt - b.modifyAt);
        for (const departure of departures) departure.leave();
      });
    });
  }

  /** What was missed is in, its events have been followed, and nobody is on the way in. Mostly all is so, and nothing waits. */
  private async untilMembersAreKnown(groupId: string): Promise<void> {
    const { isCatchingUp$ } = this.inboxQueue;
    const isUpToDate = () => !isCatchingUp$.value && this.isConnected;
    for (;;) {
      await firstValueFrom(isCatchingUp$.pipe(filter(isUpToDate)));
      await this.events.idle(groupId);
      // The back end's answer may be here before the event that tells of them.
      if (await this.pendingTasks.untilLetIn(groupId)) await this.events.run(groupId, () => this.renew(groupId));
      if (isUpToDate() && !this.events.isBusy(groupId)) return;
    }
  }

  private async renew(groupId: string): Promise<void> {
    const group = await this.conversationService.fetchGroup(groupId).catch(() => undefined);
    if (group) this.conversationService.listGroup(group);
  }
}

function endOf(signal: AbortSignal): Promise<unknown> {
  return new Promise((resolve) => signal.addEventListener('abort', resolve, { once: true }));
}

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
import { type CopyOutcome, SequentialTaskService } from './sequential-task.service';

interface Departure {
  readonly message: RelayJson;
  readonly leave: (line: AbortSignal) => void;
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
  /** Aborted when the line goes. */
  private line = new AbortController();

  constructor() {
    this.connections.mqttConnectionStatus$.subscribe((isConnected) => {
      if (isConnected) this.line = new AbortController();
      else this.line.abort();
    });
  }

  /** The message is in wire form, its task in the caller's hand. Never rejects. */
  async send(message: RelayJson, task: PendingGroupMessage, onLeft: () => Promise<void>): Promise<CopyOutcome> {
    const { groupId } = task;
    const withdrawn = this.pendingTasks.withdrawalOf(task);
    let missingAt = task.missingAt && new Set(task.missingAt);
    let leaving: Promise<void> | undefined;
    for (;;) {
      const line = await this.turnOf(groupId, message);
      const group = this.conversations.getConversationById(groupId);
      if (!group || withdrawn.aborted) return 'failed';
      const open = missingAt ?? this.devicesIn(group, message);
      const sendCopy = async (userId: string) => {
        const job = { userId, relayJson: message, groupId, withdrawn: AbortSignal.any([withdrawn, line]) };
        const outcome = await this.sequentialTaskService.addSignalEncryptionJobToTaskQueue(job);
        if (outcome === 'failed') return;
        open.delete(userId);
        if (outcome === 'confirmed') {
          missingAt = open;
          leaving ??= onLeft();
        }
        if (missingAt) await this.pendingTasks.note(task, { missingAt: [...open] });
      };
      await Promise.race([Promise.all([...open].map(sendCopy)), endOf(line)]);
      if (open.size === 0) {
        await leaving;
        return missingAt ? 'confirmed' : 'noRecipient';
      }
      if (!line.aborted) return 'failed';
    }
  }

  private devicesIn(group: Conversation, message: RelayJson): Set<string> {
    return new Set(group.hasLeftGroup ? [] : targetsOf(message, group, this.users).map(({ id }) => id));
  }

  /** Gives the line on which it may leave. Those that wait together leave in the order in which they were written. */
  private turnOf(groupId: string, message: RelayJson): Promise<AbortSignal> {
    return new Promise((leave) => {
      this.waiting.set(groupId, [...(this.waiting.get(groupId) ?? []), { message, leave }]);
      void this.queue.refresh(groupId, async () => {
        const line = await this.untilMembersAreKnown(groupId);
        const departures = this.waiting.get(groupId) ?? [];
        this.waiting.delete(groupId);
        departures.sort(({ message: a }, { message: b }) => a.sequenceId - b.sequenceId || a.modifyAt - b.modifyAt);
        for (const departure of departures) departure.leave(line);
      });
    });
  }

  /** What was missed is in, its events have been followed, and nobody is on the way in. Mostly all is so, and nothing waits. */
  private async untilMembersAreKnown(groupId: string): Promise<AbortSignal> {
    const { isCatchingUp$ } = this.inboxQueue;
    const isUpToDate = () => !isCatchingUp$.value && !this.line.signal.aborted;
    for (;;) {
      await firstValueFrom(isCatchingUp$.pipe(filter(isUpToDate)));
      await this.events.idle(groupId);
      // The back end's answer may be here before the event that tells of them.
      if (await this.pendingTasks.untilLetIn(groupId)) await this.events.run(groupId, () => this.renew(groupId));
      if (isUpToDate() && !this.events.isBusy(groupId)) return this.line.signal;
    }
  }

  private async renew(groupId: string): Promise<void> {
    const group = await this.conversationService.fetchGroup(groupId).catch(() => undefined);
    if (group) this.conversationService.listGroup(group);
  }
}

function endOf(line: AbortSignal): Promise<unknown> {
  return new Promise((resolve) => line.addEventListener('abort', resolve, { once: true }));
}

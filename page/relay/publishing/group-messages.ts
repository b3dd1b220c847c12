import { inject, Injectable } from '@angular/core';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import type { PendingGroupMessage, RelayJson } from '@core/records';
import { UserState } from '@core/state/user-state';
import { ConnectionState } from '../connection/connection-state';
import { PendingTasks } from '../connection/pending-tasks';
import { targetsOf } from '../connection/publication-rules';
import { KeyedQueue } from '../keyed-queue';
import { GroupDepartures } from './group-departures';
import { type Copies, type CopyOutcome, SequentialTaskService } from './sequential-task.service';

interface Delivery {
  readonly message: RelayJson;
  readonly task: PendingGroupMessage;
  readonly withdrawn: AbortSignal;
  readonly copies: Copies;
  hasLeft: boolean;
  /** User ids of the devices whose copy has yet to leave. */
  missingAt: Set<string>;
}

/**
 * A message to a small group goes to whoever is in it when it leaves, and not when it was written: meanwhile the line may have been
 * down for days. It has left once the relay has taken the first copy.
 */
@Injectable({ providedIn: 'root' })
export class GroupMessages {
  private readonly departures = inject(GroupDepartures);
  private readonly pendingTasks = inject(PendingTasks);
  private readonly sequentialTaskService = inject(SequentialTaskService);
  private readonly conversations = inject(ConversationListModel);
  private readonly users = inject(UserState);

  private readonly notes = new KeyedQueue();
  /** Of the messages that the relay has been given and has taken no copy of. */
  private readonly recalls = new Set<AbortController>();

  constructor() {
    inject(ConnectionState).mqttConnectionStatus$.subscribe((isConnected) => {
      if (!isConnected) for (const recall of this.recalls) recall.abort();
    });
  }

  /** The message is in wire form, its task in the caller's hand. `onLeft` may be told several times. Never rejects. */
  async send(message: RelayJson, task: PendingGroupMessage, onLeft: () => Promise<void>): Promise<CopyOutcome> {
    const withdrawn = this.pendingTasks.withdrawalOf(task);
    const progress = { copies: new Map(), hasLeft: !!task.missingAt, missingAt: new Set(task.missingAt) };
    const delivery: Delivery = { message, task, withdrawn, ...progress };
    let isRecalled: boolean;
    do {
      const members = await this.departures.turnOf(task.groupId, message);
      if (!this.conversations.isExistById(task.groupId) || withdrawn.aborted) return 'failed';
      if (!delivery.hasLeft) delivery.missingAt = this.devicesOf(members, delivery);
      isRecalled = await this.sendCopies(delivery, onLeft);
    } while (isRecalled);
    if (delivery.missingAt.size > 0) return 'failed';
    return delivery.hasLeft ? 'confirmed' : 'noRecipient';
  }

  private devicesOf(members: string[], { message, task }: Delivery): Set<string> {
    const hasLeftGroup = !members.includes(this.users.getCurrentUserLinkId());
    const group = { id: task.groupId, type: 'group', members } as const;
    return new Set(hasLeftGroup ? [] : targetsOf(message, group, this.users).map(({ id }) => id));
  }

  /** Answers whether the line has gone before the relay has taken a copy. */
  private async sendCopies(delivery: Delivery, onLeft: () => Promise<void>): Promise<boolean> {
    const { message: relayJson, task, copies } = delivery;
    const recall = new AbortController();
    if (!delivery.hasLeft) this.recalls.add(recall);
    const withdrawn = AbortSignal.any([delivery.withdrawn, recall.signal]);
    const note = () => this.pendingTasks.note(task, { missingAt: [...delivery.missingAt] });
    const sendCopy = async (userId: string) => {
      const job = { userId, relayJson, groupId: task.groupId, withdrawn, copies };
      const outcome = await this.sequentialTaskService.addSignalEncryptionJobToTaskQueue(job);
      if (outcome === 'failed') return;
      delivery.missingAt.delete(userId);
      if (outcome === 'confirmed') {
        delivery.hasLeft = true;
        this.recalls.delete(recall);
      }
      if (delivery.hasLeft) await Promise.all([onLeft(), this.notes.refresh(task.id, note)]);
    };
    await Promise.race([Promise.all([...delivery.missingAt].map(sendCopy)), endOf(recall.signal)]);
    this.recalls.delete(recall);
    return recall.signal.aborted;
  }
}

function endOf(signal: AbortSignal): Promise<unknown> {
  return new Promise((resolve) => signal.addEventListener('abort', resolve, { once: true }));
}

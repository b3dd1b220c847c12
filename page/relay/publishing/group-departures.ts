import { inject, Injectable } from '@angular/core';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import type { RelayJson } from '@core/records';
import { defer, filter, firstValueFrom, interval, map, merge, repeat, startWith } from 'rxjs';
import { ConnectionState } from '../connection/connection-state';
import { MqttConnectorService } from '../connection/mqtt-connector.service';
import { PendingTasks } from '../connection/pending-tasks';
import { GroupDirectory } from '../directory';
import { InboxQueue } from '../encryption/inbox-queue';
import { EventQueue } from '../event-queue';
import { KeyedQueue } from '../keyed-queue';

interface Departure {
  readonly message: RelayJson;
  /** Takes the user ids of the group's members. */
  readonly leave: (members: string[]) => void;
}

const PAUSE_MS = 5000;
const LONGEST_SILENCE_S = 30;

/**
 * Tells when a message to a small group may leave, and who is in the group then. Mostly the list is up to date, and nothing waits.
 * Otherwise the back end is asked: others can keep messages and events coming without end.
 */
@Injectable({ providedIn: 'root' })
export class GroupDepartures {
  private readonly connections = inject(ConnectionState);
  private readonly connector = inject(MqttConnectorService);
  private readonly inboxQueue = inject(InboxQueue);
  private readonly events = inject(EventQueue);
  private readonly pendingTasks = inject(PendingTasks);
  private readonly conversations = inject(ConversationListModel);
  private readonly groups = inject(GroupDirectory);

  private readonly queue = new KeyedQueue();
  /** By group id. */
  private readonly waiting = new Map<string, Departure[]>();
  private readonly isConnected$ = defer(() => this.connections.mqttConnectionStatus$.pipe(startWith(this.connector.isConnected)));

  /** Resolves with the user ids of the group's members once the line is up and the message may leave. */
  turnOf(groupId: string, message: RelayJson): Promise<string[]> {
    return new Promise((leave) => {
      this.waiting.set(groupId, [...(this.waiting.get(groupId) ?? []), { message, leave }]);
      void this.queue.refresh(groupId, () => this.letLeave(groupId));
    });
  }

  /** Those that wait together leave in the order in which they were written. */
  private async letLeave(groupId: string): Promise<void> {
    const departures: Departure[] = [];
    let members: string[] | undefined;
    while (!members) {
      await firstValueFrom(this.isConnected$.pipe(filter(Boolean)));
      const hasNewcomers = await this.pendingTasks.untilLetIn(groupId);
      // An answer says nothing about what is written after the question: somebody may have been removed in between.
      departures.push(...(this.waiting.get(groupId) ?? []));
      this.waiting.delete(groupId);
      // The event that tells of newcomers may be late.
      const isListed = () => !hasNewcomers && this.isUpToDate(groupId);
      members = isListed() ? this.listedMembers(groupId) : await this.findOut(groupId, isListed);
    }
    departures.sort(({ message: a }, { message: b }) => a.sequenceId - b.sequenceId || a.modifyAt - b.modifyAt);
    for (const { leave } of departures) leave(members);
  }

  /** What was missed is in, and its events have been followed. */
  private isUpToDate(groupId: string): boolean {
    return this.connector.isConnected && !this.inboxQueue.isCatchingUp$.value && !this.events.isBusy(groupId);
  }

  private listedMembers(groupId: string): string[] {
    return this.conversations.getConversationById(groupId)?.members ?? [];
  }

  /** From the back end, or from the list once that will do. Nothing when the line has gone: the next one may take days. */
  private findOut(groupId: string, isListed: () => boolean): Promise<string[] | undefined> {
    const isLost$ = this.isConnected$.pipe(filter((isConnected) => !isConnected));
    const answer$ = defer(() => this.groups.getGroupMembersByGroupId(groupId)).pipe(
      repeat({ delay: PAUSE_MS }),
      map((answer) => answer?.members),
      // None when the account is no longer in the group, of which an event will tell.
      filter((members) => !!members?.length),
    );
    const listed$ = interval(1000).pipe(
      filter((seconds) => seconds >= LONGEST_SILENCE_S || isListed()),
      map(() => this.listedMembers(groupId)),
    );
    return firstValueFrom(merge(isLost$.pipe(map(() => undefined)), answer$, listed$));
  }
}

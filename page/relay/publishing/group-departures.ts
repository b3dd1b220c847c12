import { inject, Injectable } from '@angular/core';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import { isAddedToANewGroupEvent, isGroupMemberRemovedEvent, type RelayJson } from '@core/records';
import { UserState } from '@core/state/user-state';
import { defer, filter, firstValueFrom, interval, map, merge, repeat, startWith, timer } from 'rxjs';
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

/** Who is in a group. */
interface Finding {
  readonly members: string[];
  /** For whom of those that wait that counts. */
  readonly departures: readonly Departure[];
}

const PAUSE_MS = 5000;
const LONGEST_WAIT_S = 30;

/**
 * Tells when a message to a group may leave, and who is in a small one then. Mostly the list is up to date, and nothing waits.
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
  private readonly users = inject(UserState);

  private readonly queue = new KeyedQueue();
  /** By group id. */
  private readonly waiting = new Map<string, Departure[]>();
  private readonly isConnected$ = defer(() => this.connections.mqttConnectionStatus$.pipe(startWith(this.connector.isConnected)));

  /** Resolves with the user ids of the group's members once the line is up and the message may leave. */
  turnOf(groupId: string, message: RelayJson): Promise<string[]> {
    const waiting = this.waiting.get(groupId) ?? [];
    this.waiting.set(groupId, waiting);
    return new Promise((leave) => {
      waiting.push({ message, leave });
      void this.queue.refresh(groupId, () => this.letLeave(groupId, waiting));
    });
  }

  /**
   * Resolves once this device has put everybody into the group whom it was to, and tells whether there was anybody. Where there are others
   * already, they wait for half a minute at most, and the list counts.
   */
  async untilFilled(groupId: string): Promise<boolean> {
    const end = Date.now() + LONGEST_WAIT_S * 1000;
    for (let hasWaited = false; ; hasWaited = true) {
      const change = firstValueFrom(merge(this.pendingTasks.storeChanges$, timer(Math.max(end - Date.now(), 1000))));
      if (!(await this.pendingTasks.isFilling(groupId))) return hasWaited;
      if (Date.now() >= end && this.hasOthers(groupId)) return false;
      await change;
    }
  }

  private hasOthers(groupId: string): boolean {
    const ownIds = [this.users.getCurrentUserId(), ...this.users.getLinkedUserIds(this.users.getCurrentUserLinkId())];
    return !!this.conversations.getConversationById(groupId)?.members.some((userId) => !ownIds.includes(userId));
  }

  /** Those that wait together leave in the order in which they were written. */
  private async letLeave(groupId: string, waiting: Departure[]): Promise<void> {
    while (waiting.length > 0) {
      await firstValueFrom(this.isConnected$.pipe(filter(Boolean)));
      const hasNewcomers = await this.untilFilled(groupId);
      // The event that tells of newcomers may be late.
      const isListed = () => !hasNewcomers && this.isUpToDate(groupId);
      const { members, departures } = isListed() ? this.listed(groupId, waiting) : await this.findOut(groupId, waiting, isListed);
      waiting.sort(({ message: a }, { message: b }) => a.sequenceId - b.sequenceId || a.modifyAt - b.modifyAt);
      // A line that was edited after the question holds up those below it.
      while (departures.includes(waiting[0])) waiting.shift()!.leave(members);
    }
  }

  /**
   * What was missed is in, and all events that have arrived have been followed. Nobody tells a device that is out of the group who
   * else goes; one that is let in again stays out until the back end has given the list.
   */
  private isUpToDate(groupId: string): boolean {
    const hasToldAll = !this.inboxQueue.isCatchingUp$.value && !this.inboxQueue.hasWaitingEvents();
    const isOut = this.conversations.getConversationById(groupId)?.hasLeftGroup;
    return this.connector.isConnected && hasToldAll && !this.events.isBusy(groupId) && !isOut;
  }

  /** The list, and what has been told of newcomers and leavers since: their events may wait behind one that needs the back end. */
  private listed(groupId: string, departures: Departure[]): Finding {
    const members = new Set(this.conversations.getConversationById(groupId)?.members);
    for (const event of this.events.upcomingIn(groupId)) {
      for (const linkId of event.data.target_user_id_list ?? []) {
        if (isAddedToANewGroupEvent(event)) members.add(linkId);
        if (isGroupMemberRemovedEvent(event))
          for (const id of [linkId, ...this.users.getLinkedUserIds(linkId)]) members.delete(id);
      }
    }
    return { members: [...members], departures };
  }

  /** From the back end, or from the list once that will do. */
  private findOut(groupId: string, waiting: Departure[], isListed: () => boolean): Promise<Finding> {
    const asking = [...waiting];
    // The next line may take days.
    const isLost$ = this.isConnected$.pipe(filter((isConnected) => !isConnected));
    const answer$ = defer(() => this.groups.getGroupMembersByGroupId(groupId)).pipe(
      repeat({ delay: PAUSE_MS }),
      map((answer) => answer?.members ?? []),
      // None when the account is no longer in the group, of which an event will tell.
      filter((members) => members.length > 0),
    );
    const listed$ = interval(1000).pipe(filter((seconds) => seconds >= LONGEST_WAIT_S || isListed()));
    return firstValueFrom(
      merge(
        isLost$.pipe(map(() => ({ members: [], departures: [] }))),
        // It says nothing about what is written after the question: somebody may have been removed in between.
        answer$.pipe(map((members) => ({ members, departures: asking }))),
        listed$.pipe(map(() => this.listed(groupId, waiting))),
      ),
    );
  }
}

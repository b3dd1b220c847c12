import { computed, inject, Injectable, signal } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { UserState } from '@core/state/user-state';
import { constructHalyardParameters, constructHalyardStartMeetingParameters } from '@account/sync/call-requests';
import { ConnectionState } from '@relay/connection/connection-state';
import { filter, startWith } from 'rxjs';
import { CallsLauncher } from '@account/sync/calls-launcher.service';
import { LoggerService } from '@core/logging/logger.service';
import { type CallRoomPayload, isJson } from '@core/records';
import { ShellBridge } from '@core/shell/shell-bridge';
import { DataShareService } from '@core/state/data-share.service';
import { PayloadProcessorService } from '@relay/dispatch/payload-processor.service';
import {
  type CallRoom,
  generateVelmoraMeetingUrl,
  roomsOfSnapshot,
  runningCalls,
  type StoredRooms,
  withCallEvent,
} from './call-rooms';
import { VoipService } from './voip.service';

/** Which calls are running, and the way into them. The calls themselves are held by the calls program or in the browser. */
@Injectable({ providedIn: 'root' })
export class CallContinuity {
  private readonly voipService = inject(VoipService);
  private readonly callsLauncher = inject(CallsLauncher);
  private readonly shellBridge = inject(ShellBridge);
  private readonly dataShareService = inject(DataShareService);
  private readonly connections = inject(ConnectionState);
  private readonly users = inject(UserState);
  private readonly loggerService = inject(LoggerService);

  private readonly rooms = signal<StoredRooms>(new Map());
  /** The events since the back end's list was asked for: its answer may be older than they are. */
  private eventsWhileLoading?: CallRoomPayload[];

  readonly calls = computed(() => runningCalls(this.rooms(), this.users));

  constructor() {
    inject(PayloadProcessorService)
      .callEventsPayload$.pipe(filter(isCallRoom), takeUntilDestroyed())
      .subscribe((event) => {
        this.eventsWhileLoading?.push(event);
        this.rooms.update((rooms) => withCallEvent(rooms, event));
      });
    this.connections.mqttConnectionStatus$
      .pipe(filter(Boolean), startWith(true), takeUntilDestroyed())
      .subscribe(() => void this.load());
    // The back end tells only members that a call has ended.
    this.dataShareService.leftConversationIds$.pipe(takeUntilDestroyed()).subscribe((groupId) => {
      this.rooms.update((rooms) => new Map([...rooms].filter(([, { group_id }]) => group_id !== groupId)));
    });
    this.dataShareService.signedOut$.pipe(takeUntilDestroyed()).subscribe(() => {
      this.eventsWhileLoading = undefined;
      this.rooms.set(new Map());
    });
  }

  /** The calls of one group; without a group, all. */
  callsOf(groupId: string | undefined): CallRoom[] {
    return this.calls().filter(({ group_id }) => !groupId || group_id === groupId);
  }

  startMeeting(): void {
    const meeting = constructHalyardStartMeetingParameters({
      callType: 1,
      callDirection: 2,
      always_on: true,
      participantList: [],
      groupId: '',
    });
    this.callsLauncher.request(meeting);
  }

  /** Hands the call to the calls program; outside the shell there is only the browser. */
  join(call: CallRoom): void {
    if (!this.shellBridge.isInShell) return this.openInBrowser(call);
    const participantList = call.connected
      .filter(({ link_id }) => link_id !== this.users.getCurrentUserLinkId())
      .map(({ link_id, user_id, serverName, avatar }) => ({ linkId: link_id, id: user_id, name: serverName, avatarUrl: avatar }));
    const request = constructHalyardParameters({
      callType: call.call_type === 'video' ? 1 : 0,
      callDirection: 2,
      participantList,
      roomId: call.initial_room_id,
      web_password: call.web_password || undefined,
    });
    this.callsLauncher.request(request);
  }

  openInBrowser(call: CallRoom): void {
    this.shellBridge.openInBrowser(generateVelmoraMeetingUrl(call));
  }

  /** Replaces all that is known, since events are lost while the relay is away. */
  private async load(): Promise<void> {
    const events: CallRoomPayload[] = (this.eventsWhileLoading = []);
    const rooms = await this.inProgressRooms();
    if (events !== this.eventsWhileLoading) return;
    this.eventsWhileLoading = undefined;
    this.rooms.set(events.reduce(withCallEvent, roomsOfSnapshot(rooms)));
  }

  /** None when the request fails; the next connection asks again. */
  private async inProgressRooms(): Promise<CallRoomPayload[]> {
    try {
      const { rooms } = await this.voipService.inProgressRooms();
      return rooms?.filter(isCallRoom) ?? [];
    } catch (error) {
      this.loggerService.warn('CallContinuity: running calls not loaded', error);
      return [];
    }
  }
}

function isCallRoom(payload: unknown): payload is CallRoomPayload {
  if (!isJson(payload) || typeof payload['initial_room_id'] !== 'string') return false;
  const participants = payload['participants'] ?? [];
  return Array.isArray(participants) && participants.every(isJson);
}

import { inject, Injectable, signal } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { fromEvent, merge } from 'rxjs';
import { ConversationListChangeEvent } from '../conversations/conversation-list-event';
import { ConversationListModel } from '../conversations/conversation-list.model';
import type { TeamMemberRecord, TeamRecord, UpdateDescriptor } from '../records';
import { AppStreams } from './app-streams';
import { UserState } from './user-state';

/** The state that several parts of the page share, and the streams between them. `init` drops all that is the account's. */
@Injectable({ providedIn: 'root' })
export class DataShareService extends AppStreams {
  private readonly users = inject(UserState);
  private readonly conversations = inject(ConversationListModel);

  readonly hasMobileDevice = signal(false);
  readonly mqttConnected = signal(true);
  readonly websocketConnected = signal(true);
  /** The latest update descriptor from the back end. */
  readonly velmoraJson = signal<Partial<UpdateDescriptor>>({});

  /** From 0 to 1. */
  readonly progressValue = signal(0);
  readonly currentOnGoingOperationMsg = signal('');
  readonly syncComplete = signal(false);
  readonly isServiceContactFetchingCompleted = signal(false);
  readonly isGroupFetchingCompleted = signal(false);
  readonly isTeamFetchingCompleted = signal(false);

  readonly teamListMapById = signal<Readonly<Record<string, TeamRecord>>>({});
  readonly teamMemberMapById = signal<Readonly<Record<string, TeamMemberRecord>>>({});
  /** The message that the person marked as unread, by conversation id. */
  readonly markAsUnreadPerConversationMap = new Map<string, string>();

  /** Set by the routes that open the page at one conversation. */
  conversationNavigation?: UrlNavigation;
  groupNavigation?: UrlNavigation;

  constructor() {
    super();
    merge(fromEvent(window, 'online'), fromEvent(window, 'offline'))
      .pipe(takeUntilDestroyed())
      .subscribe(() => this.connectionStatus.next(navigator.onLine));
    this.mqttConnectionStatus$.subscribe((isConnected) => this.mqttConnected.set(isConnected));
    this.websocketConnectionStatus$.subscribe((isConnected) => this.websocketConnected.set(isConnected));
    this.conversations.subject.subscribe(({ type, data }) => {
      if (type === ConversationListChangeEvent.Deleted) this.deletedConversationIds$.next(data.id);
    });
  }

  updateUserMobileDeviceAvailability(devices: { device_type?: string }[]): void {
    if (devices.some(({ device_type }) => /^(ios|android)$/i.test(device_type ?? ''))) this.hasMobileDevice.set(true);
  }

  /** Returns to the signed-out state: users, conversations, teams and progress go, and `signedOut$` tells the others. */
  init(): void {
    this.users.clear();
    this.conversations.clear();
    const {
      hasMobileDevice,
      syncComplete,
      isServiceContactFetchingCompleted,
      isGroupFetchingCompleted,
      isTeamFetchingCompleted,
    } = this;
    const flags = [
      hasMobileDevice,
      syncComplete,
      isServiceContactFetchingCompleted,
      isGroupFetchingCompleted,
      isTeamFetchingCompleted,
    ];
    for (const flag of flags) flag.set(false);
    this.progressValue.set(0);
    this.currentOnGoingOperationMsg.set('');
    this.velmoraJson.set({});
    this.teamListMapById.set({});
    this.teamMemberMapById.set({});
    this.markAsUnreadPerConversationMap.clear();
    this.conversationNavigation = this.groupNavigation = undefined;
    this.signedOut$.next();
  }
}

export interface UrlNavigation {
  groupId: string;
  isEnteredGroupByUrl: boolean;
}

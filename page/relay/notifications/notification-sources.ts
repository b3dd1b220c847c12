import { Injectable } from '@angular/core';
import type { RelayJson } from '@core/records';
import { Subject } from 'rxjs';

export interface EventNotice {
  title: string;
  notificationMessage: string;
  conversationRefId: string;
}

/** What taking in messages and events offers for a notification. Whether one is shown is decided by the listener. */
@Injectable({ providedIn: 'root' })
export class NotificationSources {
  readonly notificationPayload$ = new Subject<RelayJson>();
  readonly eventNotificationPayload$ = new Subject<EventNotice>();
}

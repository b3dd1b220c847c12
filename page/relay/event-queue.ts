import { Injectable } from '@angular/core';
import type { EventPayload } from '@core/records';
import { KeyedQueue } from './keyed-queue';

/**
 * The order of events, by the group, team or conversation that they are about. What is written there comes after the events before
 * it. They themselves wait for no message: one that has to wait takes along what counted when it came.
 */
@Injectable({ providedIn: 'root' })
export class EventQueue extends KeyedQueue {
  private readonly upcoming = new Set<EventPayload>();

  /** At the event's turn. */
  applyInTurn(event: EventPayload, groupId: string, apply: () => void): Promise<void> {
    this.upcoming.add(event);
    return this.run(groupId, () => {
      this.upcoming.delete(event);
      apply();
    });
  }

  /** Those that have come and are not applied yet, since an earlier one waits for the back end. */
  upcomingIn(groupId: string): EventPayload[] {
    return [...this.upcoming].filter(({ data }) => data.group_id === groupId);
  }
}

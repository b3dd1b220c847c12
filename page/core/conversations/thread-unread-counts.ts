import { inject, Injectable, signal } from '@angular/core';
import type { ThreadRecord } from '../records';
import { DataShareService } from '../state/data-share.service';

export type ThreadUnreadCount = Pick<ThreadRecord, 'id' | 'conversationRefId' | 'muted' | 'unreadCount'>;

/** The unread replies of each thread that has some, as the badges need them. Tracked as a signal. */
@Injectable({ providedIn: 'root' })
export class ThreadUnreadCounts {
  private readonly counts = signal<ReadonlyMap<string, ThreadUnreadCount>>(new Map());

  /** By thread id. */
  readonly unreadCounterForThread = this.counts.asReadonly();

  constructor() {
    inject(DataShareService).signedOut$.subscribe(() => this.counts.set(new Map()));
  }

  /** To be called when a thread's count or its muting changed. */
  processThreadNotificationBadgeCount({ id, conversationRefId, muted, unreadCount }: ThreadUnreadCount): void {
    this.counts.update((counts) => {
      if (!unreadCount && !counts.has(id)) return counts;
      const changed = new Map(counts);
      if (unreadCount) changed.set(id, { id, conversationRefId, muted, unreadCount });
      else changed.delete(id);
      return changed;
    });
  }

  /** The unread replies in muted threads, of the conversations that `counts` picks. */
  getTotalThreadMuted(counts: (conversationId: string) => boolean = () => true): number {
    return [...this.counts().values()]
      .filter((thread) => thread.muted && counts(thread.conversationRefId))
      .reduce((sum, thread) => sum + (thread.unreadCount ?? 0), 0);
  }
}

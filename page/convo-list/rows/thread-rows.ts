import { computed, effect, inject, Injectable, signal, untracked } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import { ThreadUnreadCounts } from '@core/conversations/thread-unread-counts';
import { threadTitleOf } from '@core/messages/thread-texts';
import { comesAfter, inThreadOrder, type ThreadRecord } from '@core/records';
import { UserState } from '@core/state/user-state';
import { DbOperationService } from '@db/db-operation.service';
import { ConvoListState } from '../convo-list-state';
import type { ThreadRowItem } from './row-values';

/** Notes without replies are no rows, and may be the newest by hundreds. */
const ROWS = { hasReplies: true } as const;
const NEWEST_COUNT = 25;
const UNREAD_CAP = { least: 250, most: 2000, perRecentRow: 20 };

/**
 * The threads that are rows of the sidebar: the first with replies, and beyond them the unread and the pinned ones.
 * Changes are taken as the store announces them; it is read again only when a thread has made room for another.
 */
@Injectable()
export class ThreadRows {
  private readonly threadTable = inject(DbOperationService).threadTable;
  private readonly unread = inject(ThreadUnreadCounts).unreadCounterForThread;
  private readonly conversations = inject(ConversationListModel);
  private readonly users = inject(UserState);
  private readonly state = inject(ConvoListState);

  /** In their order. */
  private readonly held = signal<readonly ThreadRecord[]>([]);
  /** A read that was under way may still bring them. */
  private readonly absentIds = new Set<string>();
  private isRefreshing = false;
  private isAskedAgain = false;

  private readonly mostUnreadIds = computed(() => {
    const { least, most, perRecentRow } = UNREAD_CAP;
    const cap = Math.max(least, Math.min(most, perRecentRow * this.state.numberOfRecents()));
    const counts = [...this.unread().values()].sort((a, b) => (b.unreadCount ?? 0) - (a.unreadCount ?? 0));
    return new Set(counts.slice(0, cap).map(({ id }) => id));
  });

  /** Empty while they are switched off. */
  readonly threadListCandidates = computed(() =>
    this.state.showThreadsInSections() ? this.worthARow(this.held()).flatMap((record) => this.rowOf(record) ?? []) : [],
  );

  constructor() {
    this.threadTable
      .onThreadChange()
      .pipe(takeUntilDestroyed())
      .subscribe((thread) => untracked(() => this.followChange(thread)));
    this.threadTable
      .onThreadDelete()
      .pipe(takeUntilDestroyed())
      .subscribe((id) => untracked(() => this.drop(id)));

    effect(() => {
      if (this.state.showThreadsInSections()) untracked(() => void this.refreshThreadListCandidates());
    });
    effect(() => {
      const ids = this.state.showThreadsInSections() ? [...this.mostUnreadIds()] : [];
      untracked(() => void this.fetchMissing(ids));
    });
  }

  /** However often it is asked while it reads, it reads once more. */
  private async refreshThreadListCandidates(): Promise<void> {
    this.isAskedAgain = true;
    if (this.isRefreshing) return;
    this.isRefreshing = true;
    while (this.isAskedAgain && this.state.showThreadsInSections()) {
      this.isAskedAgain = false;
      const page = await this.threadTable.findAllThreads(null, NEWEST_COUNT, ROWS, { withTotal: false });
      this.addRead(page?.res ?? []);
    }
    this.isRefreshing = false;
  }

  private async fetchMissing(ids: string[]): Promise<void> {
    const heldIds = new Set(this.held().map(({ id }) => id));
    const records = await Promise.all(ids.filter((id) => !heldIds.has(id)).map((id) => this.threadTable.getThreadByID(id)));
    this.addRead(records.filter((record) => !!record).filter(({ hasReplies }) => hasReplies));
  }

  /** What is held already is at least as new as what a read brings. */
  private addRead(records: ThreadRecord[]): void {
    const heldIds = new Set(this.held().map(({ id }) => id));
    const added = records.filter(({ id }) => !heldIds.has(id) && !this.absentIds.has(id));
    if (added.length > 0) this.held.set(this.worthARow(inThreadOrder([...this.held(), ...added])));
  }

  private followChange(thread: ThreadRecord): void {
    if (!thread.hasReplies) return this.drop(thread.id);
    const before = this.held().find(({ id }) => id === thread.id);
    this.absentIds.delete(thread.id);
    this.held.set(this.worthARow(inThreadOrder([thread, ...this.held().filter((other) => other !== before)])));
    if (before && comesAfter(thread.sortingId, before.sortingId)) void this.refreshThreadListCandidates();
  }

  private drop(absentId: string): void {
    this.absentIds.add(absentId);
    const others = this.held().filter(({ id }) => id !== absentId);
    if (others.length === this.held().length) return;
    this.held.set(others);
    void this.refreshThreadListCandidates();
  }

  private worthARow(records: readonly ThreadRecord[]): ThreadRecord[] {
    const unreadIds = this.mostUnreadIds();
    return records.filter(({ id, pinned }, index) => index < NEWEST_COUNT || pinned || unreadIds.has(id));
  }

  private rowOf(record: ThreadRecord): ThreadRowItem | undefined {
    const { id, conversationRefId, pinned, muted, lastMsgUpdateTime = 0 } = record;
    const conversation = this.conversations.getConversationById(conversationRefId);
    if (!conversation) return undefined;
    const unreadCount = this.unread().get(id)?.unreadCount ?? 0;
    const { users } = this;
    return {
      type: 'thread',
      id,
      record,
      conversation,
      pinned: !!pinned,
      muted: !!muted,
      unreadCount,
      lastMsgUpdateTime,
      // Worked out only for the few rows that are drawn or pinned.
      get name() {
        return threadTitleOf(record, users);
      },
    };
  }
}

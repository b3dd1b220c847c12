import { computed, effect, inject, Injectable, signal, untracked } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { ChatThreadInfoList } from '@core/columns';
import { LoggerService } from '@core/logging/logger.service';
import type { ThreadRecord } from '@core/records';
import { DbOperationService } from '@db/db-operation.service';
import { MessageThreadService } from '@relay/threads/message-thread.service';
import { ChatThreadState } from '../core';

/** A column's standing among the others, and how the person has filed the thread that it shows. */
@Injectable()
export class ColumnPreferences {
  private readonly state = inject(ChatThreadState);
  private readonly columns = inject(ChatThreadInfoList);
  private readonly threadTable = inject(DbOperationService).threadTable;
  private readonly threadService = inject(MessageThreadService);
  private readonly loggerService = inject(LoggerService);

  private readonly thread = signal<ThreadRecord | null>(null);

  readonly isSplitView = computed(() => this.columns.isActivateMultipleThread());
  /** Frozen: opening another conversation never takes this column's place. */
  readonly isPinned = computed(() => this.state.isAmongColumns() && this.columns.isPinnedById(this.state.getColumnFocusId()));
  readonly threadPinnedMuteInfo = computed(() => {
    const thread = this.thread()?.id === this.state.getCurrentThreadRootId() ? this.thread() : null;
    return { pinned: !!thread?.pinned, muted: !!thread?.muted };
  });

  constructor() {
    this.threadTable
      .onThreadChange()
      .pipe(takeUntilDestroyed())
      .subscribe((thread) => this.take(thread));
    effect(() => {
      const rootId = this.state.getCurrentThreadRootId();
      if (rootId) untracked(() => void this.loadThread(rootId));
    });
  }

  /** The back end is asked only once for a thread; its answer arrives as a change of the row. */
  private async loadThread(rootId: string): Promise<void> {
    try {
      const thread = await this.threadTable.getThreadByID(rootId);
      // Asking would give it a row, and a message whose thread was only looked at would be listed.
      if (!thread) return;
      this.take(thread);
      this.threadService.fetchPreferences(thread);
    } catch (error) {
      this.loggerService.warn('ChatThread: no preferences for thread', rootId, error);
    }
  }

  private take(thread: ThreadRecord): void {
    if (this.state.isCurrentThreadRootMessage(thread.id)) this.thread.set(thread);
  }
}

import { inject, Injectable, signal, untracked } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { SpecialColumnId } from '@core/columns';
import { LoggerService } from '@core/logging/logger.service';
import { PaginationInstrumentationService } from '@core/logging/pagination-instrumentation.service';
import {
  comesAfter,
  inThreadOrder,
  type ThreadFilter,
  threadMatchesFilter,
  type ThreadPage,
  type ThreadRecord,
  toThreadCriteria,
} from '@core/records';
import { DbOperationService } from '@db/db-operation.service';
import { MessageThreadService } from '@relay/threads/message-thread.service';
import { auditTime, map, merge, tap } from 'rxjs';

const PAGE_SIZE = 20;
/** The changes of a burst are sorted in together. */
const GATHERING_MS = 30;

export type PagingState = 'more' | 'loading' | 'complete' | 'failed';

export interface ThreadQuery {
  /** Without one, the threads of all conversations. */
  conversationId?: string;
  filter: ThreadFilter;
  filterApplied?: boolean;
}

/** The rows of one thread list: read from the store page by page, and kept in step with it. */
@Injectable()
export class ThreadPages {
  private readonly threadTable = inject(DbOperationService).threadTable;
  private readonly threadService = inject(MessageThreadService);
  private readonly instrumentation = inject(PaginationInstrumentationService);
  private readonly loggerService = inject(LoggerService);

  readonly threadsList = signal<readonly ThreadRecord[]>([]);
  readonly paging = signal<PagingState>('complete');
  /** All that match a filter that is applied, on whatever page. */
  readonly totalFilterCount = signal(0);
  /** Whether the conversation has any, whatever the filter. */
  readonly hasThreads = signal(false);

  private query: ThreadQuery = { filter: {} };
  /** Where the last page ended. A row that a change brought in must not move it, or those between would be skipped. */
  private cursor?: string;
  /** By id; null for a deletion. They wait for a page under way, which may hold older copies. */
  private readonly changes = new Map<string, ThreadRecord | null>();

  constructor() {
    merge(
      this.threadTable.onThreadChange().pipe(map((thread) => [thread.id, thread] as const)),
      this.threadTable.onThreadDelete().pipe(map((id) => [id, null] as const)),
    )
      .pipe(
        tap(([id, thread]) => this.changes.set(id, thread)),
        auditTime(GATHERING_MS),
        takeUntilDestroyed(),
      )
      .subscribe(() => this.paging() === 'loading' || this.takeIn([]));
  }

  /** Starts over with the first page. Whatever is still being read for the former query is dropped. */
  show(query: ThreadQuery): Promise<void> {
    return untracked(() => {
      if (query.conversationId !== this.query.conversationId) this.hasThreads.set(false);
      this.query = { ...query };
      this.cursor = undefined;
      this.threadsList.set([]);
      this.paging.set('more');
      return this.loadThreadsFromDBPagination();
    });
  }

  /** Reads the next page, unless one is under way or none is left. */
  async loadThreadsFromDBPagination(): Promise<void> {
    if (this.paging() === 'loading' || this.paging() === 'complete') return;
    const { query } = this;
    this.paging.set('loading');
    const page = await this.read(query);
    if (query !== this.query) return;
    if (page) {
      this.cursor = inThreadOrder(page.res).at(-1)?.sortingId;
      if (page.total !== undefined) this.totalFilterCount.set(page.total);
      this.paging.set(page.res.length < PAGE_SIZE ? 'complete' : 'more');
    } else {
      this.loggerService.error('ThreadListComponent::loadThreadsFromDBPagination:- Error loading threads from db');
      this.paging.set('failed');
    }
    this.takeIn(page?.res ?? []);
  }

  private async read(query: ThreadQuery): Promise<ThreadPage | null> {
    const { conversationId, filterApplied } = query;
    const endMeasurement = this.instrumentation.beginMeasurement('loadThreadsFromDBPagination', {
      conversationId: conversationId ?? SpecialColumnId.ALL_THREADS,
      existingCount: this.threadsList().length,
      lastThreadSortingId: this.cursor ?? null,
      filterApplied,
    });
    const page = await this.readPage(query, this.cursor, PAGE_SIZE, !!filterApplied && !this.cursor);
    const fetchedCount = page?.res.length ?? 0;
    const outcome = { fetchedCount, totalFilterCount: page?.total, reachedBottom: fetchedCount < PAGE_SIZE };
    endMeasurement({ status: page ? 'success' : 'error', ...outcome });
    return page;
  }

  private takeIn(page: ThreadRecord[]): void {
    const rows = new Map([...this.threadsList(), ...page].map((thread) => [thread.id, thread]));
    for (const [id, thread] of this.changes) {
      if (thread && this.belongsToList(thread)) rows.set(id, thread);
      else rows.delete(id);
    }
    const isChanged = this.changes.size > 0;
    this.changes.clear();
    const threads = inThreadOrder(rows.values());
    this.threadsList.set(threads);
    if (this.paging() === 'complete') this.totalFilterCount.set(threads.length);
    else if (isChanged && this.query.filterApplied) void this.countAnew(this.query);
    threads.forEach((thread) => this.threadService.fetchPreferences(thread));
    void this.refreshHasThreads();
  }

  /** Whether a thread beyond the pages read so far matched before its change is not known here. */
  private async countAnew(query: ThreadQuery): Promise<void> {
    const total = (await this.readPage(query, null, 1, true))?.total;
    if (query === this.query && total !== undefined) this.totalFilterCount.set(total);
  }

  private readPage(
    { conversationId, filter }: ThreadQuery,
    cursor: string | null | undefined,
    limit: number,
    withTotal: boolean,
  ) {
    return conversationId
      ? this.threadTable.findThreads(conversationId, cursor, limit, filter, { withTotal })
      : this.threadTable.findAllThreads(cursor, limit, filter, { withTotal });
  }

  /** One that lies beyond the pages read so far comes with its own page. */
  private belongsToList(thread: ThreadRecord): boolean {
    const { conversationId, filter } = this.query;
    if (conversationId ? thread.conversationRefId !== conversationId : !thread.conversationRefId) return false;
    const isReached = this.paging() === 'complete' || (!!this.cursor && !comesAfter(thread.sortingId, this.cursor));
    return isReached && threadMatchesFilter(thread, toThreadCriteria(filter));
  }

  private async refreshHasThreads(): Promise<void> {
    const { conversationId } = this.query;
    if (!conversationId) return;
    const count = this.threadsList().length || (await this.threadTable.findConversationThreadCounts(conversationId));
    if (conversationId === this.query.conversationId) this.hasThreads.set(count > 0 || this.threadsList().length > 0);
  }
}

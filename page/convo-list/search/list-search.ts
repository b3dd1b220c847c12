/*
 * Keeps the state of the search and turns typed text into sections of results. Input and submit
 * push a request; `answer` decides whether it needs a lookup, and `show` stores what comes back.
 * The sections are computed from the stored results and the number of pages opened per category.
 * Deleted messages are taken out of the stored results without a new lookup.
 */
import { computed, inject, Injectable, signal } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { catchError, EMPTY, filter, map, merge, type Observable, Subject, switchMap, timer } from 'rxjs';
import { LoggerService } from '@core/logging/logger.service';
import { isTombstone } from '@core/records';
import { DataShareService } from '@core/state/data-share.service';
import { DbOperationService } from '@db/db-operation.service';
import { type SearchCategory, type SearchResult, type SearchResults, SearchLookup } from './search-lookup';

const SHORTEST_TEXT = 2;
const DEBOUNCE_MS = 350;
const PAGE_SIZE = 10;

/**
 * The order here is the order of the sections.
 */
const TITLES: [SearchCategory, string][] = [
  ['chats', 'Chats'],
  ['groupContacts', 'Group Contacts'],
  ['messages', 'Messages'],
  ['notes', 'Notes'],
];

export interface SearchSection {
  category: SearchCategory;
  title: string;
  rows: SearchResult[];
  hasMore: boolean;
}

/** The sidebar's search: when it looks something up, which answer is still wanted, and how much of it shows. */
@Injectable()
export class ListSearch {
  private readonly lookup = inject(SearchLookup);
  private readonly loggerService = inject(LoggerService);

  private readonly request$ = new Subject<{ isImmediate: boolean }>();
  private readonly text = signal('');
  private readonly isPanelShown = signal(false);
  /**
   * Undefined means that there is no answer, unlike an answer with empty lists.
   */
  private readonly results = signal<SearchResults | undefined>(undefined);
  private readonly pageCounts = signal<Partial<Record<SearchCategory, number>>>({});

  /** The person has left the search, by keys or by the mouse. */
  readonly ended$ = new Subject<'keys' | 'mouse'>();
  readonly searchText = this.text.asReadonly();
  /** The results stand in the list's place, from the moment the box is entered. */
  readonly showSearchResult = this.isPanelShown.asReadonly();
  readonly isSearchModeActive = computed(() => this.isPanelShown() || !!this.text().trim());

  readonly sections = computed(() =>
    TITLES.flatMap(([category, title]): SearchSection[] => {
      const all = this.results()?.[category] ?? [];
      // With 25 messages, one page gives 10 rows and `hasMore`; at three pages the slice ends at
      // 25 and `hasMore` is false.
      const rows = all.slice(0, PAGE_SIZE * (this.pageCounts()[category] ?? 1));
      return rows.length > 0 ? [{ category, title, rows, hasMore: rows.length < all.length }] : [];
    }),
  );

  /** What is shown was found for an earlier text. */
  readonly isOutdated = computed(() => this.results()?.text !== this.text().trim());
  readonly hasFoundNothing = computed(() => !!this.results() && this.sections().length === 0);

  constructor() {
    this.request$
      .pipe(
        switchMap(({ isImmediate }) => this.answer(this.text().trim(), isImmediate)),
        takeUntilDestroyed(),
      )
      .subscribe((results) => this.show(results));
    const { messageTable } = inject(DbOperationService);
    const { singleMessageDelete$, historyDeleted$ } = inject(DataShareService);
    const tombstones$ = messageTable.onMessageDbChanges().pipe(filter((message) => isTombstone(message)));
    merge(
      singleMessageDelete$.pipe(map((messageId) => [messageId])),
      tombstones$.pipe(map(({ messageId }) => [messageId])),
      historyDeleted$.pipe(map(({ messageIds }) => messageIds)),
    )
      .pipe(takeUntilDestroyed())
      .subscribe((messageIds) => this.forget(new Set(messageIds)));
  }

  onSearchFocus(): void {
    this.isPanelShown.set(true);
  }

  /** Results stay; an empty panel gives the place back to the list. */
  onSearchBlur(): void {
    if (!this.text().trim()) this.isPanelShown.set(false);
  }

  onSearchInput(text: string): void {
    // The text must be set before the request is sent, because the pipeline reads it
    // synchronously.
    this.text.set(text);
    this.isPanelShown.set(true);
    this.request$.next({ isImmediate: false });
  }

  /** Looks up at once, even what has been looked up already. */
  onSearchSubmit(): void {
    this.request$.next({ isImmediate: true });
  }

  onSearchClear(by: 'keys' | 'mouse'): void {
    // Sends an empty text through the pipeline, which drops a pending lookup and clears the
    // results. It also opens the panel, so closing must come after it.
    this.onSearchInput('');
    this.isPanelShown.set(false);
    this.ended$.next(by);
  }

  loadMoreSearchResultsFor(category: SearchCategory): void {
    this.pageCounts.update((counts) => ({ ...counts, [category]: (counts[category] ?? 1) + 1 }));
  }

  private answer(text: string, isImmediate: boolean): Observable<SearchResults> {
    if (text.length < SHORTEST_TEXT) {
      this.results.set(undefined);
      return EMPTY;
    }
    // Typing 'abc' and going back to 'ab' within the pause ends here: the lookup of 'abc' is
    // cancelled and the results of 'ab' stay.
    if (!isImmediate && text === this.results()?.text) return EMPTY;
    return timer(isImmediate ? 0 : DEBOUNCE_MS).pipe(
      switchMap(() => this.lookup.buildSearchResults(text)),
      catchError((error: unknown) => {
        this.loggerService.error('ConvoListComponent: search pipeline error', error);
        this.show(undefined);
        return EMPTY;
      }),
    );
  }

  private forget(messageIds: Set<string>): void {
    // Rows without a `hit` stand for no message and stay.
    const keep = (rows: SearchResult[]) => rows.filter(({ hit }) => !hit || !messageIds.has(hit.message.messageId));
    this.results.update((found) => found && { ...found, messages: keep(found.messages), notes: keep(found.notes) });
  }

  private show(results: SearchResults | undefined): void {
    this.results.set(results);
    // Pages opened for the previous answer do not carry over.
    this.pageCounts.set({});
    // Without results the panel closes, but remaining text keeps search mode active.
    this.isPanelShown.set(!!results);
  }
}

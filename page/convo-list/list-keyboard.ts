import {
  afterNextRender,
  computed,
  effect,
  ElementRef,
  inject,
  Injectable,
  Injector,
  linkedSignal,
  signal,
  untracked,
} from '@angular/core';
import { takeUntilDestroyed, toObservable } from '@angular/core/rxjs-interop';
import { filter, skip } from 'rxjs';
import { type ChatColumn, ChatThreadInfoList } from '@core/columns';
import { type FocusTarget, isCharacter, isInTextEntry, KeyboardOwner, ShortcutRank } from '@ui/keyboard';
import { ThreadViews } from '@core/state/thread-views';
import { initKeyboardDebugLog } from './keyboard-debug';
import { ListOpening } from './list-opening';
import { ListSections } from './rows/list-sections';
import { ListSearch } from './search/list-search';
import { SearchKeyboard } from './search/search-keyboard';

/** The keys of the entries above the sections. */
export const ENTRIES = { hiddenChats: 'hidden-chats', allThreads: 'all-threads' };

/**
 * Works the sidebar by keys. Its entries are the elements with a `data-entry`, which holds their key. The current one has the focus
 * while the list has the keyboard. It stays current when the rows are drawn anew, and is the row of the chat that one writes in.
 */
@Injectable()
export class ListKeyboard {
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly injector = inject(Injector);
  private readonly columns = inject(ChatThreadInfoList);
  private readonly keyboard = inject(KeyboardOwner);
  private readonly threadViews = inject(ThreadViews);
  private readonly sections = inject(ListSections);
  private readonly search = inject(ListSearch);
  private readonly searchKeyboard = inject(SearchKeyboard);

  /** Of the entry that has the keyboard, or had it last. */
  private readonly currentKey = signal<string | undefined>(undefined);
  private readonly isVisible = signal(false);
  /** Something in the list has the focus, or had it last. */
  private holdsKeyboard = true;
  /** The list was scrolled to a chat that was opened from elsewhere, such as "New chat". */
  private detour?: { list: Element; from: number; to: number };

  private readonly rowKeys = computed(() => {
    const rows = this.sections.convoListItems().filter(({ type }) => type === 'row');
    return rows.map(({ key }) => key);
  });
  private readonly sequence = computed<string[]>(() => {
    if (this.sections.showArchivedConvo()) return this.rowKeys();
    return [...(this.sections.isAnyHiddenChats() ? [ENTRIES.hiddenChats] : []), ENTRIES.allThreads, ...this.rowKeys()];
  });

  /** The row of the chat in use, or of the last one. */
  private readonly columnKey = linkedSignal<ChatColumn | undefined, string | undefined>({
    source: this.columns.enabledColumn,
    computation: (column, before) => (column && rowOf(column)) ?? before?.value,
  });
  private readonly isUnrivalled = computed(() => !this.columns.enabledColumn() && !this.threadViews.floatingRoot());
  private readonly target: FocusTarget = {
    place: this.element,
    isOpen: () => this.holdsKeyboard || this.isUnrivalled(),
    take: () => this.restoreConvoListContextFocus(),
    leadsToText: () => this.isAtColumn(),
    preview: (signs) => this.searchKeyboard.preview(signs),
    follow: (focused) => this.followFocus(focused),
  };

  /** One row can be reached by Tab: the current one, else the first. */
  readonly tabStop = computed(() => this.rowKeys().find((key) => key === this.currentKey()) ?? this.rowKeys().at(0));
  readonly highlighted = computed(() => (this.isVisible() ? this.currentKey() : undefined));

  constructor() {
    initKeyboardDebugLog(() => ({
      holdsKeyboard: this.holdsKeyboard,
      showArchivedConvo: this.sections.showArchivedConvo(),
      showSearchResult: this.search.showSearchResult(),
    }));
    this.keyboard.addShortcut(ShortcutRank.List, (event) => this.handleKeyDown(event));
    inject(ListOpening)
      .opened$.pipe(takeUntilDestroyed())
      .subscribe(({ id }) => {
        this.release();
        this.goTo(id);
        // Afterwards it would lay out a column that is only half drawn.
        if (this.entryElement(this.currentKey())?.checkVisibility()) this.reveal();
        else this.afterDrawing(() => this.reveal());
      });

    this.search.ended$.pipe(takeUntilDestroyed()).subscribe((by) => {
      if (by === 'mouse') this.release();
      if (this.element.contains(document.activeElement)) this.keyboard.leave();
    });

    this.keyboard.addTarget(this.target);
    toObservable(this.isUnrivalled)
      .pipe(skip(1), filter(Boolean), takeUntilDestroyed())
      .subscribe(() => this.keyboard.enter(this.target));

    effect(() => {
      this.columnKey();
      untracked(() => this.holdsKeyboard || this.followColumn());
    });
    let formerKeys: string[] = [];
    effect(() => {
      const keys = this.rowKeys();
      untracked(() => (this.holdsKeyboard ? this.replaceCurrent(formerKeys) : this.endDetour(formerKeys)));
      formerKeys = keys;
    });
  }

  /** Hands the keyboard to the list, at the entry that had it last. */
  restoreConvoListContextFocus(): void {
    this.holdsKeyboard = true;
    this.afterDrawing(() => {
      if (this.search.showSearchResult()) this.searchKeyboard.restoreSearchFocus();
      else this.setKeyboardFocus(this.wayBack() ?? this.currentKey(), false);
    });
  }

  /** Shows the hidden chats, or leaves them. What was pressed for it disappears, so the keyboard goes to the rows. */
  toggleArchive(): void {
    this.sections.toggleArchive();
    if (this.target.isOpen()) this.restoreConvoListContextFocus();
  }

  private handleKeyDown(event: KeyboardEvent): boolean {
    // With the focus nowhere and no column enabled, the keys can only be meant for the list.
    const isUnclaimed = event.target === document.body && !this.columns.enabledColumn() && this.keyboard.mayMove();
    const isCovered = !!this.threadViews.floatingRoot() || this.element.inert || !this.element.checkVisibility();
    if (!(this.holdsKeyboard || isUnclaimed) || isCovered) return false;
    if (this.searchKeyboard.handleSearchResultNavigation(event)) return true;
    // A blank presses the button that has the focus.
    if (isCharacter(event) && event.key !== ' ') return this.writeOn();
    if (this.search.showSearchResult() || isInTextEntry(event)) return false;
    switch (event.key) {
      case 'ArrowDown':
        return this.move(1);
      case 'ArrowUp':
        return this.move(-1);
      case 'Enter':
        return this.press(event.target as HTMLElement);
      case 'Escape':
        return this.escape();
      default:
        return false;
    }
  }

  private move(step: 1 | -1): boolean {
    const sequence = this.sequence();
    const origin = sequence.indexOf(this.currentKey() ?? '');
    if (origin < 0) this.setKeyboardFocus(this.rowKeys().at(step === 1 ? 0 : -1) ?? sequence[0]);
    else if (origin + step < 0 && !this.sections.showArchivedConvo()) this.searchKeyboard.focusSearchInput();
    else this.setKeyboardFocus(sequence[origin + step] ?? sequence[origin]);
    return true;
  }

  /** A button that has the focus keeps its Enter. */
  private press(focused: HTMLElement): boolean {
    const entry = focused.closest('button') ? undefined : this.entryElement(this.currentKey());
    entry?.click();
    return !!entry;
  }

  /** The list has no use for letters. They belong to the chat in use while the keyboard is at its row, and else to the search. */
  private writeOn(): false {
    if (this.isAtColumn()) this.leave();
    else this.searchKeyboard.focusSearchInput();
    return false;
  }

  private isAtColumn(): boolean {
    const key = this.columnKey();
    return !!key && !!this.currentKey()?.endsWith(key) && !this.isUnrivalled() && !this.search.showSearchResult();
  }

  /** Out of the rows to the chat in use, where one writes on. */
  private escape(): boolean {
    if (this.sections.showArchivedConvo()) {
      this.toggleArchive();
      return true;
    }
    if (!this.isVisible()) return false;
    if (this.isUnrivalled()) this.element.focus({ preventScroll: true });
    else this.leave();
    return true;
  }

  private leave(): void {
    this.release();
    this.keyboard.leave();
  }

  private setKeyboardFocus(key: string | undefined, scroll = true): void {
    this.currentKey.set(key);
    this.isVisible.set(true);
    const focus = () => {
      const entry = this.entryElement(key);
      (entry ?? this.element).focus({ preventScroll: true });
      if (scroll) entry?.scrollIntoView({ block: 'nearest' });
    };
    if (this.entryElement(key)) focus();
    else this.afterDrawing(focus);
  }

  /**
   * The entry that the keyboard comes back to. It is no row when the chat in use has none, or when no chat was chosen yet: the next
   * Enter would open somebody's chat.
   */
  private wayBack(): string | undefined {
    const rows = this.rowKeys();
    const row = [this.currentKey(), this.columnKey()].find((key) => key && rows.includes(key));
    const isOutOfSight = this.columnKey() && !this.sections.showArchivedConvo();
    return row ?? (isOutOfSight ? ENTRIES.allThreads : this.currentKey() && rows.at(0));
  }

  /** When the current row goes, the one that moves up is current. */
  private replaceCurrent(formerKeys: string[]): void {
    const [keys, index] = [this.rowKeys(), formerKeys.indexOf(this.currentKey() ?? '')];
    if (index < 0 || keys.includes(formerKeys[index])) return;
    const next = keys.at(Math.min(index, keys.length - 1)) ?? this.sequence().at(0);
    if (next) this.currentKey.set(next);
  }

  private reveal(): void {
    const entry = this.entryElement(this.currentKey());
    const list = entry?.closest('.vm-scroll');
    if (!entry || !list) return;
    const from = list.scrollTop;
    entry.scrollIntoView({ block: 'nearest' });
    const to = list.scrollTop;
    this.detour = Math.abs(to - from) > entry.offsetHeight ? { list, from, to } : undefined;
  }

  /**
   * The first words take a chat's row to the top, and the list goes back with it. Whoever has scrolled since then, or points at the
   * rows, keeps them in their places.
   */
  private endDetour(formerKeys: string[]): void {
    const key = this.currentKey() ?? '';
    if (!this.detour || this.rowKeys().indexOf(key) === formerKeys.indexOf(key)) return;
    const { list, from, to } = this.detour;
    this.detour = undefined;
    if (list.scrollTop !== to || list.matches(':hover')) return;
    this.afterDrawing(() => {
      list.scrollTop = from;
      this.reveal();
    });
  }

  /** The way back from a column leads to its row. */
  private followColumn(): void {
    const key = this.columnKey();
    if (key) this.goTo(key);
  }

  /** A chat can have two rows, whose keys end alike. Either serves. */
  private goTo(key: string): void {
    if (!this.currentKey()?.endsWith(key)) this.currentKey.set(key);
  }

  private followFocus(focused: HTMLElement | null): void {
    if (!focused) return this.release();
    this.holdsKeyboard = true;
    const key = focused.dataset['entry'];
    if (key) this.currentKey.set(key);
    else this.isVisible.set(false);
  }

  private release(): void {
    this.holdsKeyboard = false;
    this.isVisible.set(false);
    this.followColumn();
  }

  private entryElement(key: string | undefined): HTMLElement | null {
    return key ? this.element.querySelector(`[data-entry="${CSS.escape(key)}"]`) : null;
  }

  private afterDrawing(work: () => void): void {
    afterNextRender(work, { injector: this.injector });
  }
}

/** The lists of threads and of hidden chats have none. */
function rowOf({ key, nonConversationColumn, threadInfo }: ChatColumn): string | undefined {
  return nonConversationColumn ? threadInfo && `thread:${threadInfo.currentSelectedMessage.messageId}` : key;
}

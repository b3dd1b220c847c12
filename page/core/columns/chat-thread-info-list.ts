import { Injectable, computed, inject, signal, untracked } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { KeyboardOwner } from '@ui/keyboard';
import { Subject, debounceTime, fromEvent } from 'rxjs';
import { DataShareService } from '../state/data-share.service';
import {
  type ChatColumn,
  type ColumnOpenRequest,
  ColumnType,
  type ContentName,
  type ConversationRequest,
  SIDE_PANELS,
  type ThreadRequest,
  emptied,
  filled,
  newColumn,
  showingOnly,
  shows,
  targetOf,
  withHidden,
} from './chat-column';
import { type ColumnChange, ColumnChangeEvent } from './column-events';
import {
  ABSOLUTE_MAX_CONVERSATION_LIMIT,
  TOTAL_COLUMN_SIZE,
  WIDE_WINDOW_PX,
  columnLimitAt,
  sidebarSizeAt,
  singleSize,
  splitSize,
} from './column-geometry';
import { ColumnHighlights } from './column-highlights';

/**
 * The column manager: which columns the chat area holds, in which order and how wide, and which of them are
 * pinned, enabled or in focus mode. Every question is tracked as a signal; no operation is. Unknown keys are ignored.
 */
@Injectable({ providedIn: 'root' })
export class ChatThreadInfoList {
  private readonly keyboard = inject(KeyboardOwner);
  private readonly list = signal<readonly ChatColumn[]>([]);
  private readonly isSplitView = signal(false);
  private readonly width = signal(window.innerWidth);
  private readonly maxColumns = signal(ABSOLUTE_MAX_CONVERSATION_LIMIT);
  private readonly focusedColumnId = signal<string | undefined>(undefined);
  private readonly highlights = new ColumnHighlights();
  private readonly changes$ = new Subject<ColumnChange>();
  /** In the default layout, a side panel takes the place of its conversation. */
  private hideConversationWhenSingleThread = false;

  readonly onChatThreadListChange = this.changes$.asObservable();
  /** From left to right; a new column comes in at the left. */
  readonly columns = this.list.asReadonly();
  readonly isEmpty = computed(() => !this.list().length);
  /** True in the split view, false in the default layout. */
  readonly isActivateMultipleThread = this.isSplitView.asReadonly();
  /** False on a page that was opened for one conversation alone. */
  readonly isConversationListVisible = signal(true);

  readonly conversationListColumnSize = computed(() =>
    this.isConversationListVisible() ? sidebarSizeAt(this.width(), this.maxColumns(), !this.isEmpty()) : 0,
  );
  readonly isNotActiveConversationList = computed(() => this.conversationListColumnSize() === 0);
  readonly totalThreadColumnSize = computed(() => TOTAL_COLUMN_SIZE - this.conversationListColumnSize());
  /** How many columns the split view has room for now. */
  readonly currentConversationLimit = computed(() =>
    this.totalThreadColumnSize() ? columnLimitAt(this.width(), this.maxColumns()) : 0,
  );

  private readonly limitOfLayout = computed(() => (this.isSplitView() ? this.currentConversationLimit() : 1));
  /** One column always stays unpinned, to make room for the next conversation. */
  readonly isEnableToPinned = computed(() => this.list().filter(({ pinned }) => pinned).length < this.limitOfLayout() - 1);
  readonly enabledColumn = computed(() => this.list().find(({ isDisabled }) => !isDisabled));
  private readonly focusedColumn = computed(() => this.list().find(({ id }) => id === this.focusedColumnId()));
  readonly isFocusModeActive = computed(() => !!this.focusedColumn());

  constructor() {
    fromEvent(window, 'resize')
      .pipe(debounceTime(0), takeUntilDestroyed())
      .subscribe(() => {
        if (window.innerWidth !== this.width()) this.resize(() => this.width.set(window.innerWidth));
      });
    inject(DataShareService)
      .signedOut$.pipe(takeUntilDestroyed())
      .subscribe(() => {
        this.setSplitView(false);
        this.clear();
      });
  }

  // Questions

  getColumn(key: string | null | undefined): ChatColumn | undefined {
    return this.list().find((column) => column.key === key);
  }

  getSelectedIds(): string[] {
    return this.list().flatMap((column) => (column.conversationInfo ? column.key : []));
  }

  /** The conversation, or the special column, is on screen: itself or by one of its side panels. */
  isConvoVisibleInUI(key: string): boolean {
    const column = this.getColumn(key);
    if (!column?.conversationInfo && !column?.nonConversationColumn) return false;
    return shows(column, 'conversationInfo', 'threadInfo', 'allThreadAndNotes', ...SIDE_PANELS);
  }

  /** A column holds the conversation, or the thread with this root, shown or not. */
  isVisibleInUI(id: string): boolean {
    return this.contentsOf(id).length > 0;
  }

  /** The conversation, or the thread with this root, is on screen, so that it needs no notification. */
  shouldShowNotification(id: string): boolean {
    return this.contentsOf(id).some(({ isHidden }) => !isHidden);
  }

  isPinnedById(key: string | null | undefined): boolean {
    return this.getColumn(key)?.pinned ?? false;
  }

  getColumnDisabledStatus(key: string | null | undefined): boolean {
    return this.getColumn(key)?.isDisabled ?? false;
  }

  isColumnFocused(key: string | null | undefined): boolean {
    return !!key && this.focusedColumn()?.key === key;
  }

  isHighlighted(column: ChatColumn): boolean {
    return this.highlights.has(column.id);
  }

  /** The width of one content of a column, in units of the page's twelve. */
  sizeOf(column: ChatColumn, content: ContentName): number {
    const area = this.totalThreadColumnSize();
    if (!this.isSplitView()) return singleSize(column, content, area);
    return splitSize(column, this.list(), area, this.currentConversationLimit(), this.focusedColumn());
  }

  getModeName(): string {
    return this.isSplitView() ? 'Change to default layout' : 'Change to split view';
  }

  // Opening and closing

  /**
   * Opens in the target's own column, a new one, or in focus mode the focused one. At the limit a new column closes an
   * unpinned one first.
   */
  add(request: ColumnOpenRequest): void {
    this.change(() => {
      const key = targetOf(request);
      const wasInFocusMode = this.isFocusModeActive();
      this.retargetFocusedColumn(key, request);
      const isWholeColumn = 'conversation' in request || 'openAllThreadAndNotes' in request || 'openHiddenChats' in request;
      const closed = isWholeColumn && !this.getColumn(key) ? this.makeRoom() : undefined;
      if (closed && !this.isSplitView()) this.takeOver(closed, key);
      this.fill(key, (column) => filled(column, request), wasInFocusMode);
      if ('conversation' in request) {
        this.addBorderTransitionClass(key);
        this.publish(ColumnChangeEvent.Push, key);
      }
      this.fitToWidth();
    });
  }

  addDockedThread(dockedId: string, request: ThreadRequest): void {
    this.change(() => {
      const wasInFocusMode = this.isFocusModeActive();
      if (!this.getColumn(dockedId)) this.makeRoom();
      const threadInfo = { ...request, isHidden: false };
      this.fill(dockedId, (column) => ({ ...column, nonConversationColumn: true, threadInfo }), wasInFocusMode);
      this.fitToWidth();
    });
  }

  /** Puts a conversation into the column of another; when it is on screen already, its own column is highlighted. */
  replace(oldKey: string, { conversation }: ConversationRequest): void {
    this.change(() => {
      if (this.isConvoVisibleInUI(conversation.id)) return this.addBorderTransitionClass(conversation.id);
      if (this.getColumn(oldKey)) {
        if (oldKey !== conversation.id) this.close(this.getColumn(conversation.id));
        this.update(oldKey, (column) => filled(emptied(column, conversation.id), { conversation }));
        this.publish(ColumnChangeEvent.Push, conversation.id);
      }
      this.publish(ColumnChangeEvent.Pop, oldKey);
    });
  }

  /** Shows the conversation or one side panel of a column, and hides the others. */
  activate(key: string, type: ColumnType): void {
    this.change(() => {
      if (!this.getColumn(key)) return;
      this.hideConversationWhenSingleThread = type !== ColumnType.Conversation;
      this.update(key, (column) => showingOnly(column, type));
    });
  }

  remove(key: string): void {
    this.change(() => {
      this.close(this.getColumn(key));
      this.fitToWidth();
    });
  }

  /** Closes the column of what somebody else has taken away. The person's next words were meant for that, and not for its neighbour. */
  withdraw(key: string): void {
    if (untracked(() => this.getColumn(key))?.isDisabled === false) this.keyboard.withdraw();
    this.remove(key);
  }

  clear(): void {
    this.change(() => this.list().forEach((column) => this.close(column)));
  }

  // Layout

  /** A switch of layout closes every column. */
  setSplitView(isOn: boolean): void {
    if (isOn === untracked(this.isSplitView)) return;
    this.isSplitView.set(isOn);
    this.clear();
    this.publish(ColumnChangeEvent.Mode);
  }

  /** The person's limit, from 2 to 6; none leaves it to the window's width. */
  setMaxNumberOfColumn(limit: number | null): void {
    const wanted = Math.floor(limit ?? ABSOLUTE_MAX_CONVERSATION_LIMIT);
    this.resize(() => this.maxColumns.set(Math.min(Math.max(wanted, 2), ABSOLUTE_MAX_CONVERSATION_LIMIT)));
  }

  // Pinned, enabled and focused columns

  /** Pinning is refused when it would leave no column free. */
  togglePin(key: string): void {
    untracked(() => this.update(key, (column) => ({ ...column, pinned: !column.pinned && this.isEnableToPinned() })));
  }

  /** Enables one column and disables the others; the empty key disables all. Focus mode moves to it, or it would be out of sight. */
  addFocusToColumn(key: string): void {
    const before = untracked(this.list);
    const enabled = before.find((column) => column.key === key);
    if (enabled && untracked(this.isFocusModeActive)) this.focusedColumnId.set(enabled.id);
    const flipped = before.filter((column) => column.isDisabled === (column.key === key));
    if (!flipped.length) return;
    this.list.set(before.map((column) => (flipped.includes(column) ? { ...column, isDisabled: !column.isDisabled } : column)));
  }

  /** Lights the border of a column for a moment, in the split view. */
  addBorderTransitionClass(key: string): void {
    untracked(() => {
      const column = this.getColumn(key);
      if (column && this.isSplitView()) this.highlights.flash(column.id);
    });
  }

  /** Gives one column of the split view the whole chat area. */
  focusOn(key: string): void {
    this.change(() => {
      const column = this.getColumn(key);
      if (!column || !this.isSplitView()) return;
      this.focusedColumnId.set(column.id);
      this.addFocusToColumn(key);
    });
  }

  exitFocusMode(): void {
    this.change(() => this.focusedColumnId.set(undefined));
  }

  private change(work: () => void): void {
    untracked(() => {
      work();
      this.placeSidePanel();
    });
  }

  private publish(type: ColumnChangeEvent, key?: string): void {
    untracked(() => this.changes$.next({ type, key }));
  }

  /** Pins were granted for one limit, so another limit releases them all. */
  private resize(work: () => void): void {
    this.change(() => {
      const limit = this.currentConversationLimit();
      work();
      if (limit !== this.currentConversationLimit())
        this.list.update((list) => list.map((column) => ({ ...column, pinned: false })));
      this.fitToWidth();
      this.enableOnlyPlace();
    });
  }

  /** With the list gone from its side, a column that nobody uses would leave the keyboard nowhere to go. */
  private enableOnlyPlace(): void {
    if (this.isNotActiveConversationList() && !this.enabledColumn()) this.addFocusToColumn(this.list().at(0)?.key ?? '');
  }

  private fitToWidth(): void {
    if (this.isSplitView()) return this.closeDownTo(this.currentConversationLimit());
    const [first] = this.list();
    if (!first) return;
    if (this.width() >= WIDE_WINDOW_PX) this.hideConversationWhenSingleThread = false;
    else if (shows(first, 'conversationInfo') && shows(first, ...SIDE_PANELS)) this.hideConversationWhenSingleThread = true;
  }

  private placeSidePanel(): void {
    const [first] = this.list();
    if (this.isSplitView() || !first || !shows(first, ...SIDE_PANELS)) return;
    this.update(first.key, (column) => withHidden(column, 'conversationInfo', this.hideConversationWhenSingleThread));
  }

  /** Gives the column that had to go, if any. */
  private makeRoom(): ChatColumn | undefined {
    if (this.list().length < this.limitOfLayout()) return undefined;
    const leaving = this.nextToLeave();
    this.close(leaving);
    return leaving;
  }

  /** The rightmost unpinned column, but the one in use only after all others. */
  private nextToLeave(): ChatColumn | undefined {
    const unpinned = this.list().filter(({ pinned }) => !pinned);
    return unpinned.findLast(({ isDisabled }) => isDisabled) ?? unpinned.at(-1);
  }

  /** Under the id of a column that has just closed, a new one gets its view: switching that is far cheaper than building one. */
  private takeOver({ id }: ChatColumn, key: string): void {
    if (!this.getColumn(key)) this.list.update((list) => [{ ...newColumn(key), id }, ...list]);
  }

  private closeDownTo(count: number): void {
    while (this.list().length > count && this.nextToLeave()) this.close(this.nextToLeave());
  }

  /** After the enabled column its neighbour is enabled: the one that moves into its place, else the last. */
  private close(column: ChatColumn | undefined): void {
    if (!column) return;
    const index = this.list().findIndex(({ id }) => id === column.id);
    this.list.update((list) => list.filter(({ id }) => id !== column.id));
    const neighbour = this.list()[index] ?? this.list().at(-1);
    if (neighbour && !this.enabledColumn() && !column.isDisabled) this.addFocusToColumn(neighbour.key);
    this.publish(ColumnChangeEvent.Pop, column.conversationInfo?.conversation.id ?? column.key);
  }

  /** Hands the focused column over to another key. It keeps its conversation, and so its pin, until it is filled. */
  private retargetFocusedColumn(key: string, request: ColumnOpenRequest): void {
    const focused = this.focusedColumn();
    if (!focused || focused.key === key) return;
    this.close(this.getColumn(key));
    const { conversationInfo, pinned } = focused;
    const kept = conversationInfo && 'conversation' in request ? { conversationInfo, pinned } : {};
    this.update(focused.key, (column) => ({ ...emptied(column, key), ...kept }));
  }

  private fill(key: string, change: (column: ChatColumn) => ChatColumn, takesFocus: boolean): void {
    if (!this.getColumn(key)) this.list.update((list) => [newColumn(key), ...list]);
    this.update(key, change);
    if (takesFocus) this.focusedColumnId.set(this.getColumn(key)?.id);
  }

  private update(key: string, change: (column: ChatColumn) => ChatColumn): void {
    this.list.update((list) => list.map((column) => (column.key === key ? change(column) : column)));
  }

  private contentsOf(id: string): { isHidden: boolean }[] {
    return this.list().flatMap(({ key, conversationInfo, threadInfo }) => [
      ...(conversationInfo && key === id ? [conversationInfo] : []),
      ...(threadInfo?.currentSelectedMessage.messageId === id ? [threadInfo] : []),
    ]);
  }
}

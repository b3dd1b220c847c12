import { inject, Injectable, signal } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { LoggerService } from '@core/logging/logger.service';
import { PaginationInstrumentationService } from '@core/logging/pagination-instrumentation.service';
import type { RelayJson } from '@core/records';
import { DbOperationService } from '@db/db-operation.service';
import { PAGE_SIZE } from '@db/stores';
import { ChatThreadState } from '../chat-thread-state';
import { ColumnScroll } from '../window/column-scroll';
import { MessageWindow } from '../window/message-window';

/** The next page is read while the reader is still this far from an end of the window. */
const AUTO_TRIGGER_PX = 240;
const ROWS_AROUND_TARGET = 14;
/** A whole page drawn in one go would make the scrolling stutter. */
const ROWS_AT_ONCE = 5;
/** Without it one heavy frame would follow the other, and the browser would let nothing else run between them. */
const PAUSE_AFTER_ROWS_MS = 24;

type Load = 'window' | 'older' | 'newer';

interface Page {
  messages: RelayJson[];
  /** The store holds nothing beyond it, or nothing that joins on to it. */
  isLast: boolean;
}

/**
 * Fills the window from the store, a page at a time, and knows whether it reaches either end. One page is under way
 * at a time; a new window voids it.
 */
@Injectable()
export class MessagePaging {
  private readonly state = inject(ChatThreadState);
  private readonly window = inject(MessageWindow);
  private readonly scroll = inject(ColumnScroll);
  private readonly messageTable = inject(DbOperationService).messageTable;
  private readonly instrumentation = inject(PaginationInstrumentationService);
  private readonly loggerService = inject(LoggerService);

  private loads = 0;
  private running: Promise<unknown> = Promise.resolve();
  /** Good only for the first load of an opening, and until a message is deleted. */
  private pageAhead?: Promise<Page>;
  /** The page under way may have been read before these were deleted. */
  private readonly deletedIds = new Set<string>();

  readonly loading = signal<Load | null>(null);
  /** The messages of the last older page that are near enough to be seen arriving; their rows fade in. */
  readonly lastPagedIds = signal<ReadonlySet<string>>(new Set());

  constructor() {
    this.scroll.viewChanged$.pipe(takeUntilDestroyed()).subscribe(() => this.maybeTriggerVisiblePaginationSentinels());
    this.window.removed$.pipe(takeUntilDestroyed()).subscribe((messageId) => {
      this.pageAhead = undefined;
      this.deletedIds.add(messageId);
    });
  }

  reset(): void {
    this.loads++;
    this.pageAhead = undefined;
    this.loading.set(null);
    this.lastPagedIds.set(new Set());
    this.state.initialMsgLoadCompleted.set(false);
    this.setEnds({ oldest: false, newest: false });
  }

  /** Asks for the newest page before it is known to be wanted, so that the store works while the column is redrawn. */
  readAhead(): void {
    this.pageAhead = this.read('older', undefined, PAGE_SIZE);
    // Whoever takes the page reports its failure.
    this.pageAhead.catch(() => undefined);
  }

  /** The column stands where it should: from now on scrolling brings further pages. */
  completeInitialLoad(): void {
    this.state.initialMsgLoadCompleted.set(true);
    this.scroll.keepPosition();
  }

  /** Settles when no page is under way. */
  async idle(): Promise<void> {
    while (this.loading()) await this.running;
  }

  /** In the store, whether or not the window reaches it. */
  async newestStored(): Promise<RelayJson | undefined> {
    return (await this.read('older', undefined, 1)).messages.at(0);
  }

  /** Shows the newest page and goes to its bottom. False when something else was asked for meanwhile. */
  clearChatsAndLoadNewestMessages(): Promise<boolean> {
    const page = this.pageAhead ?? this.read('older', undefined, PAGE_SIZE);
    return this.load('window', 'loadMessageFromDb', page, ({ messages, isLast }) => {
      this.window.replace(this.withoutDeleted(messages));
      this.setEnds({ oldest: isLast, newest: true });
      void this.scroll.scrollToBottom();
      // This page has landed as soon as it is drawn, so what waits for the landing needs no second drawing.
      this.state.initialMsgLoadCompleted.set(true);
    });
  }

  /** Shows a stored message between its neighbours, and centres it. */
  loadMessageWithPageFromDB(target: RelayJson): Promise<boolean> {
    const pages = Promise.all([this.read('older', target, ROWS_AROUND_TARGET), this.read('newer', target, ROWS_AROUND_TARGET)]);
    return this.load('window', 'loadMessageWithPageFromDB', pages, async ([older, newer]) => {
      this.window.replace(this.withoutDeleted([...older.messages, target, ...newer.messages]));
      this.setEnds({ oldest: older.isLast, newest: newer.isLast });
      await this.scroll.rendered();
      const row = this.scroll.elementOf(target.messageId);
      if (row) this.scroll.centerElementWithoutAnimation(row);
    });
  }

  async paginatePrevMessageFromDb(): Promise<void> {
    if (this.loading()) return;
    await this.load(
      'older',
      'paginatePrevMessageFromDb',
      this.read('older', this.window.oldest(), PAGE_SIZE),
      (page, isCurrent) => {
        this.lastPagedIds.set(new Set(page.messages.slice(0, ROWS_AT_ONCE).map(({ messageId }) => messageId)));
        return this.showInSlices(page, isCurrent, (messages, isLast) => {
          if (this.window.pushMessagesIntoChats(messages)) this.state.newestMessageLoaded.set(false);
          this.state.isOldestMsgLoadedFromDb.set(isLast);
        });
      },
    );
  }

  async paginateNextMessageFromDb(): Promise<void> {
    if (this.loading() || this.state.newestMessageLoaded()) return;
    const newest = this.window.newest();
    if (!newest) return void (await this.clearChatsAndLoadNewestMessages());
    await this.load('newer', 'paginateNextMessageFromDb', this.read('newer', newest, PAGE_SIZE), (page, isCurrent) =>
      this.showInSlices(page, isCurrent, (messages, isLast) => {
        if (this.window.pushNewerMessagesIntoChats(messages)) this.state.isOldestMsgLoadedFromDb.set(false);
        this.state.newestMessageLoaded.set(isLast);
      }),
    );
  }

  /**
   * Adds a message that arrived after the window's last one. A full window makes room at the end that the reader is
   * away from: when it follows, it drops its oldest messages; when not, it leaves the new one in the store.
   */
  append(message: RelayJson, { isFollowing }: { isFollowing: boolean }): void {
    if (isFollowing) {
      if (this.window.pushNewerMessagesIntoChats([message])) this.state.isOldestMsgLoadedFromDb.set(false);
    } else if (this.window.isFull()) {
      this.state.newestMessageLoaded.set(false);
      this.maybeTriggerVisiblePaginationSentinels();
    } else {
      this.window.checkStateAndPushMessagesIntoChats(message);
    }
  }

  /** A gap has turned up after a message of the window, which now begins behind it. */
  beginBehind(message: RelayJson): void {
    this.window.dropUpTo(message);
    this.state.isOldestMsgLoadedFromDb.set(true);
  }

  /**
   * Messages older than the window have been stored: its upper end is open again. Whoever has left that end comes to them when they
   * scroll there. A full window would make room for them where the reader is.
   */
  async showNewlyStoredOlder(): Promise<void> {
    const isCurrent = this.state.sameSwitch();
    await this.idle();
    if (!isCurrent() || !this.state.isOldestMsgLoadedFromDb()) return;
    this.state.isOldestMsgLoadedFromDb.set(false);
    if (!this.window.oldest()) await this.clearChatsAndLoadNewestMessages();
    else if ((this.scroll.distances()?.toTop ?? 0) <= AUTO_TRIGGER_PX) await this.paginatePrevMessageFromDb();
  }

  private maybeTriggerVisiblePaginationSentinels(): void {
    const distances = this.scroll.distances();
    if (!distances || !this.state.initialMsgLoadCompleted()) return;
    // A root that scrolls with its replies could never be reached if each approach brought another page.
    const loadsOlder = !this.state.isThreadContextActive() || this.state.shouldApplyPinnedThreadLayout();
    const [isNearTop, isNearBottom] = [loadsOlder && distances.toTop <= AUTO_TRIGGER_PX, distances.toBottom <= AUTO_TRIGGER_PX];
    // On a screen that shows a whole window, each page would push out the one before it without end.
    if (isNearTop && isNearBottom && this.window.isFull()) return;
    if (isNearTop && !this.state.isOldestMsgLoadedFromDb()) void this.paginatePrevMessageFromDb();
    else if (isNearBottom) void this.paginateNextMessageFromDb();
  }

  /** Counts as under way until it is drawn, so that the next look at the distances sees it. */
  private load<Rows>(
    kind: Load,
    name: string,
    page: Promise<Rows>,
    show: (rows: Rows, isCurrent: () => boolean) => unknown,
  ): Promise<boolean> {
    this.pageAhead = undefined;
    this.deletedIds.clear();
    const load = ++this.loads;
    const isCurrent = () => load === this.loads;
    const stop = this.instrumentation.beginMeasurement(name, { conversationId: this.state.conversationId() });
    const run = async () => {
      try {
        const rows = await page;
        if (isCurrent()) await show(rows, isCurrent);
        await this.scroll.rendered();
        stop({ status: 'success', isConversationStale: !isCurrent(), windowLength: this.window.chats().length });
      } catch (error) {
        stop({ status: 'error' });
        this.loggerService.error(`ChatThread: ${name} failed`, error);
        if (isCurrent()) this.loading.set(null);
        return false;
      }
      if (!isCurrent()) return false;
      this.loading.set(null);
      this.scroll.keepPosition();
      return true;
    };
    this.loading.set(kind);
    const done = run();
    this.running = done;
    return done;
  }

  private async showInSlices(
    page: Page,
    isCurrent: () => boolean,
    show: (slice: RelayJson[], isLast: boolean) => void,
  ): Promise<void> {
    const waiting = [...page.messages];
    do {
      // A full window drops a whole page to make room, which is work enough for one frame.
      const slice = waiting.splice(0, this.window.isFull() ? 1 : ROWS_AT_ONCE);
      show(this.withoutDeleted(slice), page.isLast && waiting.length === 0);
      await this.scroll.rendered();
      await new Promise((resolve) => setTimeout(resolve, PAUSE_AFTER_ROWS_MS));
    } while (waiting.length > 0 && isCurrent());
  }

  /** Up to `count` messages next to one, nearest first; without one, the newest. */
  private async read(side: 'older' | 'newer', from: RelayJson | undefined, count: number): Promise<Page> {
    const key = this.state.getThreadId() ?? '';
    const query = side === 'older' ? 'getPaginatedMessages' : 'getNewerPaginatedMessages';
    const found: RelayJson[] = [];
    let cursor = from?.sortingId;
    // One row more than is kept tells whether the page is the last. A thread's attachments lie between its replies.
    do {
      const rows = (await this.messageTable[query](key, cursor, count + 1)).reverse();
      const gap = side === 'older' ? rows.findIndex((row) => this.window.isCutOff(row)) : -1;
      const joined = gap < 0 ? rows : rows.slice(0, gap);
      found.push(...joined.filter((row) => this.window.belongsHere(row)));
      cursor = joined[count]?.sortingId;
    } while (cursor && found.length <= count && key === this.state.getThreadId());
    return { messages: found.slice(0, count), isLast: found.length <= count };
  }

  private withoutDeleted(messages: RelayJson[]): RelayJson[] {
    return messages.filter(({ messageId }) => !this.deletedIds.has(messageId));
  }

  private setEnds({ oldest, newest }: { oldest: boolean; newest: boolean }): void {
    this.state.isOldestMsgLoadedFromDb.set(oldest);
    this.state.newestMessageLoaded.set(newest);
  }
}

import { afterNextRender, DestroyRef, inject, Injectable, Injector } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import type { RelayJson } from '@core/records';
import { debounceTime, share, Subject } from 'rxjs';
import { ChatThreadState } from '../chat-thread-state';
import { MessageWindow } from './message-window';

const AT_BOTTOM_PX = 10;
/** So much of a message must show for it to count as on screen. */
const IN_VIEW_PX = 10;
const SCROLL_END_MS = 100;

/** Where the reader is. */
interface ReadingPosition {
  scrollTop: number;
  /** The zoom that it was measured at: another one moves it by part of a pixel. */
  pixelRatio: number;
  /** The last row, while the column stands at its bottom. */
  lastRow: HTMLElement | undefined;
  /** The rows in view with their lower edges, measured in the content: a row's head comes and goes with its neighbour. */
  anchors: { row: HTMLElement; edge: number }[];
}

interface MeasuredRow {
  message: RelayJson;
  row: HTMLElement;
  box: DOMRect;
}

/**
 * The scrolling area of a column. It holds the reader's place by itself: whatever is added, dropped or resized, the
 * messages in view stay where they are, and a column that stands at its last message stays there.
 */
@Injectable()
export class ColumnScroll {
  private readonly state = inject(ChatThreadState);
  private readonly window = inject(MessageWindow);
  private readonly injector = inject(Injector);
  private readonly destroyRef = inject(DestroyRef);

  private scroller?: HTMLElement;
  private head?: HTMLElement;
  private readonly rowElements = new Map<string, HTMLElement>();
  private position?: ReadingPosition;
  /** The drawing after which the column will stand at its bottom. */
  private awaitedForBottom?: Promise<void>;
  /** How often the person has asked for another place so far. */
  private wishes = 0;

  /** Other messages may be in view now: the reader scrolled, or rows or sizes changed. */
  readonly viewChanged$ = new Subject<void>();
  readonly scrollEnd$ = this.viewChanged$.pipe(debounceTime(SCROLL_END_MS), takeUntilDestroyed(), share());

  /** Takes the scrolling element and the one inside it, and what a thread has above its replies; the result lets go of them. */
  attach(scroller: HTMLElement, content: HTMLElement, head?: HTMLElement): () => void {
    const keepPosition = () => this.keepPosition();
    const sizes = new ResizeObserver(keepPosition);
    sizes.observe(scroller);
    sizes.observe(content);
    scroller.addEventListener('scroll', keepPosition, { passive: true });
    [this.scroller, this.head] = [scroller, head];
    return () => {
      sizes.disconnect();
      scroller.removeEventListener('scroll', keepPosition);
      if (this.scroller === scroller) this.scroller = this.head = undefined;
    };
  }

  /** Each row hands its element in; the result takes it back. */
  register(messageId: string, element: HTMLElement): () => void {
    this.rowElements.set(messageId, element);
    return () => {
      if (this.elementOf(messageId) === element) this.rowElements.delete(messageId);
    };
  }

  elementOf(messageId: string): HTMLElement | undefined {
    return this.rowElements.get(messageId);
  }

  rowsInView(): RelayJson[] {
    return this.measureRowsInView().map(({ message }) => message);
  }

  /** Unlike `rowsInView` it knows a thread's root, and takes no account of what a pinned head covers. */
  isInView(messageId: string): boolean {
    const [area, box] = [this.scroller?.getBoundingClientRect(), this.elementOf(messageId)?.getBoundingClientRect()];
    return !!area && !!box && showsIn(area, box);
  }

  /** Of a row in view there may be no more to see than its date, the unread divider or its sender's name. */
  showsBubbleOf(messageId: string): boolean {
    const row = this.elementOf(messageId);
    const bubble = row?.querySelector('.vm-bubble') ?? row;
    return !!this.scroller && !!bubble && showsIn(this.scroller.getBoundingClientRect(), bubble.getBoundingClientRect());
  }

  /**
   * The column goes where the person has asked for last. Whoever has to wait on the way there takes this along, and learns from it
   * whether that is still the place.
   */
  claimPlace(): () => boolean {
    const [isSameSwitch, wish] = [this.state.sameSwitch(), ++this.wishes];
    return () => isSameSwitch() && wish === this.wishes;
  }

  /** Pixels above and below what is in view; null while the column is not laid out. */
  distances(): { toTop: number; toBottom: number } | null {
    if (!this.scroller?.clientHeight) return null;
    const { scrollTop, scrollHeight, clientHeight } = this.scroller;
    return { toTop: scrollTop, toBottom: scrollHeight - clientHeight - scrollTop };
  }

  /** Whether the column stands at its bottom, or is on its way there: also when something in it has grown since it was drawn. */
  detectBottom(tolerance = AT_BOTTOM_PX): boolean {
    return this.isDrawnAtBottom(tolerance) || this.staysAtBottom(this.scroller?.scrollTop);
  }

  /** An element taller than the area comes to stand at its top. */
  centerElementWithoutAnimation(element: HTMLElement): void {
    if (!this.scroller) return;
    const area = this.areaOfRows(this.scroller);
    const { top, height } = element.getBoundingClientRect();
    this.awaitedForBottom = undefined;
    this.scroller.scrollTop += top - area.top - Math.max(0, area.height - height) / 2;
    this.notePlace(this.scroller);
  }

  scrollByPage(pages: number): void {
    this.scroller?.scrollBy(0, pages * 0.9 * this.scroller.clientHeight);
  }

  scrollToTop(): void {
    if (!this.scroller) return;
    this.awaitedForBottom = undefined;
    this.scroller.scrollTop = 0;
    this.notePlace(this.scroller);
  }

  /** Arrives with the next drawing, so that rows added just now count. */
  async scrollToBottom(): Promise<void> {
    const drawing = (this.awaitedForBottom = this.rendered());
    await drawing;
    this.keepPosition();
    if (this.awaitedForBottom === drawing) this.awaitedForBottom = undefined;
  }

  /** Settles once the window as it is now has been drawn, before the screen shows it. */
  rendered(): Promise<void> {
    if (this.destroyRef.destroyed) return Promise.resolve();
    return new Promise((resolve) => afterNextRender(() => resolve(), { injector: this.injector }));
  }

  /** Makes up for whatever moved the rows since the last call. The list calls it around drawing other rows. */
  keepPosition(): void {
    const { scroller, position } = this;
    if (!scroller?.clientHeight) return;
    const end = scroller.scrollHeight - scroller.clientHeight;
    // Content that shrank has made the browser cut the position; that was not the reader's doing.
    const scrollTop =
      position && position.scrollTop > end && scroller.scrollTop >= end - 1 ? position.scrollTop : scroller.scrollTop;
    // Where others come above and below the last row at once, it is the last that stays.
    const anchors = position?.lastRow ? position.anchors.toReversed() : position?.anchors;
    const anchor = anchors?.find(({ row }) => row.isConnected);

    let target = scrollTop;
    // A thread without replies is read from its top, and a root must not move under the hand that writes in it.
    const looseHead = this.state.shouldApplyPinnedThreadLayout() ? undefined : this.head;
    const isAtHead = !!looseHead?.matches(':focus-within') && scrollTop < looseHead.offsetHeight;
    if (this.awaitedForBottom ? this.lastRow() : this.staysAtBottom(scrollTop) && !isAtHead) target = end;
    else if (anchor && !isAtHead) target += anchor.row.getBoundingClientRect().bottom - contentTopOf(scroller) - anchor.edge;
    // Setting the position ends a smooth scroll that is under way, even when nothing changes.
    if (Math.abs(target - scroller.scrollTop) >= 1) scroller.scrollTop = target;
    this.notePlace(scroller);
  }

  private notePlace(scroller: HTMLElement): void {
    const contentTop = contentTopOf(scroller);
    this.position = {
      scrollTop: scroller.scrollTop,
      pixelRatio: devicePixelRatio,
      lastRow: this.isDrawnAtBottom(AT_BOTTOM_PX) ? this.lastRow() : undefined,
      anchors: this.measureRowsInView().map(({ row, box }) => ({ row, edge: box.bottom - contentTop })),
    };
    this.viewChanged$.next();
  }

  private isDrawnAtBottom(tolerance: number): boolean {
    return !!this.awaitedForBottom || (this.distances()?.toBottom ?? 0) <= tolerance;
  }

  /** The reader has not scrolled since the column stood at its bottom, and its last row is still the same. */
  private staysAtBottom(scrollTop?: number): boolean {
    const { position } = this;
    if (!position?.lastRow || position.lastRow !== this.lastRow()) return false;
    return position.scrollTop === scrollTop || position.pixelRatio !== devicePixelRatio;
  }

  private measureRowsInView(): MeasuredRow[] {
    if (!this.scroller) return [];
    const area = this.areaOfRows(this.scroller);
    const inView: MeasuredRow[] = [];
    for (const message of this.window.messages()) {
      const row = this.elementOf(message.messageId);
      if (!row) continue;
      const box = row.getBoundingClientRect();
      if (box.top > area.bottom) break;
      if (showsIn(area, box)) inView.push({ message, row, box });
    }
    return inView;
  }

  /** What a pinned head leaves of the scrolling area. */
  private areaOfRows(scroller: HTMLElement): DOMRect {
    const { x, y, width, height } = scroller.getBoundingClientRect();
    const covered = (this.state.shouldApplyPinnedThreadLayout() && this.head?.offsetHeight) || 0;
    return new DOMRect(x, y + covered, width, height - covered);
  }

  /** The last one drawn; the window may be a message ahead. */
  private lastRow(): HTMLElement | undefined {
    const last = this.window.messages().findLast(({ messageId }) => this.rowElements.has(messageId));
    return last && this.elementOf(last.messageId);
  }
}

function showsIn(area: DOMRect, box: DOMRect): boolean {
  return Math.min(box.bottom, area.bottom) - Math.max(box.top, area.top) >= IN_VIEW_PX;
}

/** Where in the window the scrolled content begins. */
function contentTopOf(scroller: HTMLElement): number {
  return scroller.getBoundingClientRect().top - scroller.scrollTop;
}

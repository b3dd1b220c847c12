import { computed, inject, Injectable, signal } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { placedSequenceId } from '@core/records';
import { MessageInfoService } from '@relay/receipts/message-info.service';
import { catchError, filter, firstValueFrom, from, of, timeout } from 'rxjs';
import { ChatThreadState } from '../chat-thread-state';
import { ColumnScroll } from '../window/column-scroll';
import { MessageWindow } from '../window/message-window';

const UNREAD_HYDRATION_WAIT_MS = 500;

/** The "New Messages" line and the unread counts of a column. The counts follow the reading; the line stays. */
@Injectable()
export class UnreadDivider {
  private readonly state = inject(ChatThreadState);
  private readonly window = inject(MessageWindow);
  private readonly scroll = inject(ColumnScroll);
  private readonly messageInfoService = inject(MessageInfoService);

  private readonly revision = signal(0);

  /** The chip, which goes while the threads themselves are in view. */
  readonly isCountInThreadsShown = computed(
    () =>
      this.state.unreadCountInThreads() > 0 &&
      !this.state.hideThreadsUnreadCountFromUI() &&
      !this.state.threadColumnIsInVisible() &&
      !this.state.hasLeftGroup(),
  );

  constructor() {
    this.messageInfoService.unreadCountChanges$
      .pipe(
        filter(({ convoId }) => convoId === this.state.conversationId() || convoId === this.state.getThreadId()),
        takeUntilDestroyed(),
      )
      .subscribe(() => this.updateCounts());
    this.messageInfoService.markAsUnReadChanges$.pipe(takeUntilDestroyed()).subscribe((messageId) => {
      if (this.unreadIds().has(messageId)) this.updateUnreadMessageDividerId();
    });
  }

  reset(): void {
    this.state.unreadMessageDividerId.set(null);
    this.state.hideThreadsUnreadCountFromUI.set(false);
    this.updateCounts();
  }

  /** Right after the program's start the unread marks may still be on their way from the store. */
  async waitForUnreadHydration(): Promise<void> {
    const loaded$ = from(this.messageInfoService.unreadMessageStatusListPromise);
    await firstValueFrom(
      loaded$.pipe(
        timeout(UNREAD_HYDRATION_WAIT_MS),
        catchError(() => of(undefined)),
      ),
    );
  }

  /** Puts the line above the first unread message of the list, or takes it away when there is none. */
  updateUnreadMessageDividerId(): void {
    const attachmentIds = this.state.showThreadAttachmentsInReplies() ? [] : this.attachmentIds();
    this.state.unreadMessageDividerId.set(this.firstUnreadId(attachmentIds));
    this.updateCounts();
  }

  /** Also above one that has been read since it came. */
  showLineAbove(messageId: string): void {
    this.state.unreadMessageDividerId.set(messageId);
  }

  /** Where to read on after that message has come below the view: there, unless what follows was read on another device. */
  firstUnreadSince(missedId: string): string | null {
    const next = this.firstUnreadOffScreen({ isBelow: true });
    const last = this.scroll.rowsInView().findLast(({ messageId }) => this.scroll.showsBubbleOf(messageId));
    const isUnbroken = !!next && !!last && this.window.indexOf(next) === this.window.indexOf(last.messageId) + 1;
    return isUnbroken ? missedId : next;
  }

  /** Attachments aside. What was marked as unread stays so on screen. */
  firstUnreadOffScreen({ exceptId = '', isBelow = false } = {}): string | null {
    if (this.unreadIds().size === 0) return null; // nothing to measure
    const inView = this.scroll.rowsInView();
    const idsOnScreen = inView.map(({ messageId }) => messageId).filter((messageId) => this.scroll.showsBubbleOf(messageId));
    const last = isBelow && inView.at(-1);
    return this.firstUnreadId([exceptId, ...idsOnScreen, ...this.attachmentIds()], last ? placedSequenceId(last) : 0);
  }

  /** Hides the chip until more replies arrive. */
  hideThreadsUnreadCount(): void {
    this.state.hideThreadsUnreadCountFromUI.set(true);
  }

  /** In a thread, its replies and its attachments. Tracked as a signal; the set itself changes in place. */
  unreadIds(): ReadonlySet<string> {
    this.revision();
    return this.messageInfoService.getSelfUnreadMessages(this.state.getThreadId() ?? '');
  }

  /** Tracked as a signal. */
  unreadAttachmentCount(): number {
    const unreadIds = this.unreadIds();
    return this.attachmentIds().filter((messageId) => unreadIds.has(messageId)).length;
  }

  private firstUnreadId(exceptIds: readonly string[], from?: number): string | null {
    const key = this.state.getThreadId();
    const { messageId } = this.messageInfoService.getFirstUnreadMessageDividerId(key ?? '', exceptIds, from);
    return messageId && messageId !== key ? messageId : null;
  }

  private attachmentIds(): string[] {
    return this.window.attachmentMessages().map((row) => row().messageId);
  }

  private updateCounts(): void {
    this.revision.update((count) => count + 1);
    const inThreads = this.messageInfoService.getUnreadCountInThreads(this.state.conversationId());
    if (inThreads > this.state.unreadCountInThreads()) this.state.hideThreadsUnreadCountFromUI.set(false);
    this.state.unreadCountInThreads.set(inThreads);
    this.state.unreadCount.set(this.unreadIds().size);
  }
}

import { inject, Injectable } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { MessageInfoService } from '@relay/receipts/message-info.service';
import { catchError, filter, firstValueFrom, from, of, timeout } from 'rxjs';
import { ChatThreadState } from '../chat-thread-state';

const UNREAD_HYDRATION_WAIT_MS = 500;

/** The "New Messages" line and the unread counts of a column. The counts follow the reading; the line stays. */
@Injectable()
export class UnreadDivider {
  private readonly state = inject(ChatThreadState);
  private readonly messageInfoService = inject(MessageInfoService);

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

  /** Puts the line above the first unread message, or takes it away when there is none. */
  updateUnreadMessageDividerId(): void {
    const key = this.state.getThreadId();
    const firstUnreadId = key && this.messageInfoService.getFirstUnreadMessageDividerId(key).messageId;
    this.state.unreadMessageDividerId.set(firstUnreadId && firstUnreadId !== key ? firstUnreadId : null);
    this.updateCounts();
  }

  /** Hides the chip until more replies arrive. */
  hideThreadsUnreadCount(): void {
    this.state.hideThreadsUnreadCountFromUI.set(true);
  }

  unreadIds(): ReadonlySet<string> {
    return this.messageInfoService.getSelfUnreadMessages(this.state.getThreadId() ?? '');
  }

  private updateCounts(): void {
    const inThreads = this.messageInfoService.getUnreadCountInThreads(this.state.conversationId());
    if (inThreads > this.state.unreadCountInThreads()) this.state.hideThreadsUnreadCountFromUI.set(false);
    this.state.unreadCountInThreads.set(inThreads);
    this.state.unreadCount.set(this.unreadIds().size);
  }
}

import { computed, effect, inject, Injectable, signal, untracked } from '@angular/core';
import { takeUntilDestroyed, toObservable } from '@angular/core/rxjs-interop';
import { DataShareService } from '@core/state/data-share.service';
import { debounceTime, merge } from 'rxjs';
import { ChatThreadState } from '../chat-thread-state';
import { UnreadDivider } from '../receipts/unread-divider';
import { ColumnScroll } from '../window/column-scroll';
import { MessageWindow } from '../window/message-window';
import { MessagePaging } from './message-paging';

const BUTTON_DISTANCE_PX = 25;
/** What the list has at its end for a button that points up. Without it, a small scroll would lead back to the end. */
const ROOM_FOR_BUTTON_PX = 40;
const UNREAD_SETTLE_MS = 100;

/** The bottom of a column: going there, and the button that offers it, or the new messages that were passed over on the way. */
@Injectable()
export class LatestMessages {
  private readonly state = inject(ChatThreadState);
  private readonly window = inject(MessageWindow);
  private readonly scroll = inject(ColumnScroll);
  private readonly paging = inject(MessagePaging);
  private readonly unread = inject(UnreadDivider);
  private readonly dataShareService = inject(DataShareService);

  private readonly isRootInView = signal(false);

  /** Attachments that are in view with their root are no news elsewhere. */
  readonly newsCount = computed(() => {
    const isSeenWithRoot = this.isRootInView() && !this.state.showThreadAttachmentsInReplies();
    return this.state.unreadCount() - (isSeenWithRoot ? this.unread.unreadAttachmentCount() : 0);
  });

  constructor() {
    // A message that arrives in view counts as unread for a moment.
    const unreadSettled$ = toObservable(this.state.unreadCount).pipe(debounceTime(UNREAD_SETTLE_MS));
    merge(this.scroll.scrollEnd$, unreadSettled$)
      .pipe(takeUntilDestroyed())
      .subscribe(() => this.detectBottomForScrollButton());
    this.dataShareService.forceScrollToBottom.pipe(takeUntilDestroyed()).subscribe((conversationId) => {
      // A column that is still opening lands by itself, at its unread messages.
      if (conversationId === this.state.getThreadId() && this.state.initialMsgLoadCompleted())
        void this.scrollToLastChatMessage();
    });
    effect(() => {
      this.state.newestMessageLoaded();
      untracked(() => this.detectBottomForScrollButton());
    });
  }

  reset(): void {
    this.state.scrollToBottomButton.set(null);
  }

  /** Loads the newest page first when the window doesn't reach it. */
  async scrollToLastChatMessage(): Promise<void> {
    this.state.scrollToBottomButton.set(null);
    const isThere = this.state.newestMessageLoaded() && !this.paging.loading();
    await (isThere ? this.scroll.scrollToBottom() : this.paging.clearChatsAndLoadNewestMessages());
  }

  detectBottomForScrollButton(): void {
    if (!this.state.initialMsgLoadCompleted()) return;
    const rootId = this.state.getCurrentThreadRootId();
    this.isRootInView.set(!!rootId && this.scroll.isInView(rootId));
    const room = this.state.scrollToBottomButton() === 'up' ? ROOM_FOR_BUTTON_PX : 0;
    const isAboveLast = this.window.feed().length > 0 && !this.scroll.detectBottom(BUTTON_DISTANCE_PX + room);
    const isBelow = !this.state.newestMessageLoaded() || isAboveLast;
    this.state.scrollToBottomButton.set(isBelow ? 'down' : this.hasPassedOverNews() ? 'up' : null);
  }

  /** What the person has marked as unread is not new to them. */
  private hasPassedOverNews(): boolean {
    const marked = this.dataShareService.markAsUnreadPerConversationMap.get(this.state.conversationId());
    return !!this.unread.firstUnreadOffScreen({ exceptId: marked });
  }
}

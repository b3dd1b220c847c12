import { effect, inject, Injectable, untracked } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { DataShareService } from '@core/state/data-share.service';
import { ChatThreadState } from '../chat-thread-state';
import { ColumnScroll } from '../window/column-scroll';
import { MessageWindow } from '../window/message-window';
import { MessagePaging } from './message-paging';

const BUTTON_DISTANCE_PX = 25;

/** The bottom of a column: going there, and the button that offers it. */
@Injectable()
export class LatestMessages {
  private readonly state = inject(ChatThreadState);
  private readonly window = inject(MessageWindow);
  private readonly scroll = inject(ColumnScroll);
  private readonly paging = inject(MessagePaging);

  constructor() {
    this.scroll.scrollEnd$.pipe(takeUntilDestroyed()).subscribe(() => this.detectBottomForScrollButton());
    inject(DataShareService)
      .forceScrollToBottom.pipe(takeUntilDestroyed())
      .subscribe((conversationId) => {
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
    this.state.scrollToBottomButton.set(false);
  }

  /** Loads the newest page first when the window doesn't reach it. */
  async scrollToLastChatMessage(): Promise<void> {
    this.state.scrollToBottomButton.set(false);
    const isThere = this.state.newestMessageLoaded() && !this.paging.loading();
    await (isThere ? this.scroll.scrollToBottom() : this.paging.clearChatsAndLoadNewestMessages());
  }

  detectBottomForScrollButton(): void {
    if (!this.state.initialMsgLoadCompleted()) return;
    const isAboveLast = this.window.feed().length > 0 && !this.scroll.detectBottom(BUTTON_DISTANCE_PX);
    this.state.scrollToBottomButton.set(!this.state.newestMessageLoaded() || isAboveLast);
  }
}

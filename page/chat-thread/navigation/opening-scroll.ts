import { inject, Injectable } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { ChatThreadState, ColumnScroll, LatestMessages, UnreadDivider } from '../core';
import { MessageJump } from './message-jump';
import { ThreadReplies } from './thread-view/thread-replies';

/** Where a column lands when it opens, and where its "latest" button leads. */
@Injectable()
export class OpeningScroll {
  private readonly state = inject(ChatThreadState);
  private readonly scroll = inject(ColumnScroll);
  private readonly unread = inject(UnreadDivider);
  private readonly latest = inject(LatestMessages);
  private readonly jump = inject(MessageJump);
  private readonly replies = inject(ThreadReplies);

  constructor() {
    this.replies.attachmentsExpanded$.pipe(takeUntilDestroyed()).subscribe(() => void this.maybeRevealThreadAttachmentUnread());
  }

  /** A thread that shows its attachments among the replies lands on the first unread one; else as below. */
  async loadAndLand(): Promise<void> {
    const isCurrent = this.state.sameSwitch();
    if (!(await this.maybeRevealThreadAttachmentUnread()) && isCurrent()) await this.landOnUnreadOrLast();
  }

  /** To the first message that is still unread, attachments aside, else to the last. */
  scrollToUnreadOrLastChatMessage(): Promise<void> {
    this.unread.updateUnreadMessageDividerId({ ignoreAttachments: true });
    // One that stays unread on screen, as after "Mark as unread", must not bar the way down.
    const isThere = this.scroll.isInView(this.state.unreadMessageDividerId() ?? '');
    return isThere ? this.latest.scrollToLastChatMessage() : this.landOnUnreadOrLast();
  }

  /** To the unread divider; without one, or when its message is not stored, to the newest message. */
  private async landOnUnreadOrLast(): Promise<void> {
    const isCurrent = this.state.sameSwitch();
    const dividerId = this.state.unreadMessageDividerId();
    const hasLanded = !!dividerId && (await this.jump.scrollToMessage(dividerId));
    if (!hasLanded && isCurrent()) await this.latest.scrollToLastChatMessage();
  }

  private async maybeRevealThreadAttachmentUnread(): Promise<boolean> {
    const first = this.state.showThreadAttachmentsInReplies() && this.replies.unreadAttachments().at(0);
    return !!first && this.jump.scrollToMessage(first.messageId);
  }
}

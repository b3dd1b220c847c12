import { inject, Injectable } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { ChatThreadState, LatestMessages, UnreadDivider } from '../core';
import { MessageJump } from './message-jump';
import { ThreadReplies } from './thread-view/thread-replies';

/** Where a column lands when it opens, and where its "latest" button leads. */
@Injectable()
export class OpeningScroll {
  private readonly state = inject(ChatThreadState);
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
    if (!(await this.maybeRevealThreadAttachmentUnread()) && isCurrent()) await this.landOn(this.state.unreadMessageDividerId());
  }

  /** To the first unread message that is not on screen, else to the last. */
  scrollToUnreadOrLastChatMessage(): Promise<void> {
    this.unread.updateUnreadMessageDividerId();
    return this.landOn(this.unread.firstUnreadOffScreen());
  }

  /** To a message; without one, or when it is not stored, to the newest. */
  private async landOn(messageId: string | null): Promise<void> {
    const isCurrent = this.state.sameSwitch();
    const hasLanded = !!messageId && (await this.jump.scrollToMessage(messageId));
    if (!hasLanded && isCurrent()) await this.latest.scrollToLastChatMessage();
  }

  private async maybeRevealThreadAttachmentUnread(): Promise<boolean> {
    const first = this.state.showThreadAttachmentsInReplies() && this.replies.unreadAttachments().at(0);
    return !!first && this.jump.scrollToMessage(first.messageId);
  }
}

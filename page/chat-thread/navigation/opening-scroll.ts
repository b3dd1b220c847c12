import { inject, Injectable } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { KeyboardOwner } from '@ui/keyboard';
import { merge } from 'rxjs';
import { ChangeQueue, ChatThreadState, ColumnScroll, LatestMessages, MessagePaging, UnreadDivider } from '../core';
import { MessageJump } from './message-jump';
import { ThreadReplies } from './thread-view/thread-replies';

/** Where a column lands when it opens or the person comes back to it, and where its "latest" button leads. */
@Injectable()
export class OpeningScroll {
  private readonly state = inject(ChatThreadState);
  private readonly scroll = inject(ColumnScroll);
  private readonly unread = inject(UnreadDivider);
  private readonly paging = inject(MessagePaging);
  private readonly latest = inject(LatestMessages);
  private readonly queue = inject(ChangeQueue);
  private readonly jump = inject(MessageJump);
  private readonly replies = inject(ThreadReplies);
  private readonly keyboard = inject(KeyboardOwner);

  constructor() {
    this.replies.attachmentsExpanded$.pipe(takeUntilDestroyed()).subscribe(() => void this.maybeRevealThreadAttachmentUnread());
    merge(this.state.returned$, this.queue.caughtUp$)
      .pipe(takeUntilDestroyed())
      .subscribe(() => void this.landOnMissed());
  }

  /** To the first unread message; in a thread also to its first unread attachment, before the replies if it stands among them. */
  async loadAndLand(): Promise<void> {
    const isCurrent = this.state.sameSwitch();
    if (!(await this.maybeRevealThreadAttachmentUnread()) && isCurrent())
      await this.landOn(this.state.unreadMessageDividerId() ?? this.firstUnreadAttachment());
  }

  /**
   * To the first unread message that is not on screen, of those below when the button points down; from there to the last at once, if
   * that isn't on screen either.
   */
  async scrollToUnreadOrLastChatMessage(): Promise<void> {
    const isCurrent = this.scroll.claimPlace();
    const isBelow = this.state.scrollToBottomButton() === 'down';
    const isAtFirst = this.scroll.rowsInView().some(({ messageId }) => messageId === this.state.unreadMessageDividerId());
    const skipsToLast = isAtFirst && !(await this.isNewestInView());
    if (!isCurrent()) return;
    this.unread.updateUnreadMessageDividerId();
    await this.landOn(skipsToLast ? null : (this.unread.firstUnreadOffScreen({ isBelow }) ?? this.unreadAttachmentOffScreen()));
  }

  private async isNewestInView(): Promise<boolean> {
    const newest = await this.paging.newestStored();
    return !newest || this.scroll.isInView(newest.messageId);
  }

  /** Not from under the hand that is pressing something. */
  private async landOnMissed(): Promise<void> {
    await this.keyboard.pressEnded();
    const missed = this.queue.takeMissed();
    if (!missed) return;
    const firstId = this.unread.firstUnreadSince(missed.messageId);
    if (firstId === missed.lastSeenId) return; // the column has opened there
    if (firstId) this.unread.showLineAbove(firstId);
    await this.landOn(firstId);
  }

  /** To a message; without one, or when it is not stored, to the newest. */
  private async landOn(messageId: string | null): Promise<void> {
    const isCurrent = this.state.sameSwitch();
    const hasLanded = !!messageId && (await this.jump.scrollToMessage(messageId));
    if (!hasLanded && isCurrent()) await this.latest.scrollToLastChatMessage();
  }

  private async maybeRevealThreadAttachmentUnread(): Promise<boolean> {
    const firstId = this.state.showThreadAttachmentsInReplies() && this.firstUnreadAttachment();
    return !!firstId && this.jump.scrollToMessage(firstId);
  }

  private firstUnreadAttachment(): string | null {
    return this.replies.unreadAttachments().at(0)?.messageId ?? null;
  }

  /** Attachments that don't stand among the replies are seen together with the root. */
  private unreadAttachmentOffScreen(): string | null {
    const firstId = this.firstUnreadAttachment();
    const shownWith = this.state.showThreadAttachmentsInReplies() ? firstId : this.state.getCurrentThreadRootId();
    return shownWith && this.scroll.isInView(shownWith) ? null : firstId;
  }
}

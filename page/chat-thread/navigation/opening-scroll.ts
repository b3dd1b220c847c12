import { inject, Injectable } from '@angular/core';
import { ChatThreadState, LatestMessages, UnreadDivider } from '../core';
import { MessageJump } from './message-jump';

/** Where a column lands when it opens, and where its "latest" button leads. */
@Injectable()
export class OpeningScroll {
  private readonly state = inject(ChatThreadState);
  private readonly unread = inject(UnreadDivider);
  private readonly latest = inject(LatestMessages);
  private readonly jump = inject(MessageJump);

  /** To the unread divider; without one, or when its message is not stored, to the newest message. */
  async loadAndLand(): Promise<void> {
    const isCurrent = this.state.sameSwitch();
    const dividerId = this.state.unreadMessageDividerId();
    const hasLanded = !!dividerId && (await this.jump.scrollToMessage(dividerId));
    if (!hasLanded && isCurrent()) await this.latest.scrollToLastChatMessage();
  }

  /** To the first message that is still unread, else to the last. */
  scrollToUnreadOrLastChatMessage(): Promise<void> {
    this.unread.updateUnreadMessageDividerId();
    return this.loadAndLand();
  }
}

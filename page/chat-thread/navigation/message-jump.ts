import { inject, Injectable } from '@angular/core';
import type { RelayJson } from '@core/records';
import { MessageJumps } from '@core/state/message-jumps';
import { DbOperationService } from '@db/db-operation.service';
import { ChatThreadState, ColumnScroll, MessageHighlights, MessagePaging, MessageWindow, PhoneHistory } from '../core';
import { ThreadLayout } from './thread-view/thread-layout';

/** Brings one message of the column to the middle of the screen. */
@Injectable()
export class MessageJump {
  private readonly state = inject(ChatThreadState);
  private readonly window = inject(MessageWindow);
  private readonly scroll = inject(ColumnScroll);
  private readonly paging = inject(MessagePaging);
  private readonly highlights = inject(MessageHighlights);
  private readonly layout = inject(ThreadLayout);
  private readonly phoneHistory = inject(PhoneHistory);
  private readonly waitingJumps = inject(MessageJumps);
  private readonly messageTable = inject(DbOperationService).messageTable;

  /**
   * Loads the page around the message when it is not in the window, from the phone if need be. False when it can't be shown
   * here, or not yet, so that the caller must land elsewhere; not when the person has asked for another place since.
   */
  async scrollToMessage(messageId: string, isCurrent = this.scroll.claimPlace()): Promise<boolean> {
    await this.paging.idle();
    const stored = this.window.findLoadedMessageById(messageId) ?? (await this.messageTable.getById(messageId));
    const isOnPhone = stored ? this.window.isCutOff(stored) : this.state.stopsAtGaps();
    const target = isOnPhone && isCurrent() ? await this.fetch(messageId, isCurrent) : stored;
    if (!target || !isCurrent()) return !isCurrent();
    const isShown = await (this.standsInHead(target) ? this.showHead(isCurrent) : this.showRow(target, isCurrent));
    if (isShown) this.highlights.highlightMessage(messageId, { persist: false });
    return isShown || !isCurrent();
  }

  /** A column that is still opening lands elsewhere first: the phone may take its time. */
  private async fetch(messageId: string, isCurrent: () => boolean): Promise<RelayJson | null> {
    if (this.state.initialMsgLoadCompleted()) return this.phoneHistory.fetchBackTo(messageId, isCurrent);
    this.waitingJumps.fetchAndScrollToMessage({ messageId, conversationRefId: this.state.conversationId() });
    return null;
  }

  private standsInHead(message: RelayJson): boolean {
    if (this.state.isCurrentThreadRootMessage(message.messageId)) return true;
    return this.window.standsAside(message) && !this.state.showThreadAttachmentsInReplies();
  }

  /** A thread that opens on its root or an attachment needs its replies all the same. */
  private async showHead(isCurrent: () => boolean): Promise<boolean> {
    if (!this.state.initialMsgLoadCompleted()) await this.paging.clearChatsAndLoadNewestMessages();
    await this.layout.waitForThreadLayoutStability();
    if (isCurrent()) this.layout.revealHead();
    return isCurrent();
  }

  private async showRow(target: RelayJson, isCurrent: () => boolean): Promise<boolean> {
    if (!this.window.belongsHere(target) && !this.window.standsAside(target)) return false;
    if (this.window.indexOf(target.messageId) < 0 && !(await this.paging.loadMessageWithPageFromDB(target))) return false;
    await this.layout.waitForThreadLayoutStability();
    const row = this.scroll.elementOf(target.messageId);
    if (!row || !isCurrent()) return false;
    this.scroll.centerElementWithoutAnimation(row);
    return true;
  }
}

import { inject, Injectable } from '@angular/core';
import { takeUntilDestroyed, toObservable } from '@angular/core/rxjs-interop';
import { environment } from '@core/environment';
import { LoggerService } from '@core/logging/logger.service';
import { MessageContentType, type RelayJson } from '@core/records';
import { DataShareService } from '@core/state/data-share.service';
import { DbOperationService } from '@db/db-operation.service';
import { MessageInfoService } from '@relay/receipts/message-info.service';
import { auditTime, debounceTime, merge, Subject, tap } from 'rxjs';
import { ChatThreadState } from '../chat-thread-state';
import { getMessageThreadId } from '../column-ids';
import { ColumnScroll } from '../window/column-scroll';
import { sortKeyOf } from '../window/stored-order';
import { UnreadDivider } from './unread-divider';

/** One look at the screen for all that happens within this time. */
const LOOK_INTERVAL_MS = 30;
/** Messages that come in a heap have shorter pauses between them. */
const END_OF_HEAP_MS = 1000;

/**
 * A message counts as read once it has been on screen in a column that the person can be taken to be looking at. Of many that
 * arrive together most pass between two looks.
 */
@Injectable()
export class ReadReceipts {
  private readonly state = inject(ChatThreadState);
  private readonly scroll = inject(ColumnScroll);
  private readonly unread = inject(UnreadDivider);
  private readonly dataShareService = inject(DataShareService);
  private readonly messageTable = inject(DbOperationService).messageTable;
  private readonly messageInfoService = inject(MessageInfoService);
  private readonly loggerService = inject(LoggerService);

  /** Marked as unread under the person's eyes: not read again until they have left the screen. */
  private readonly manualUnreadGuardMessageIds = new Set<string>();
  /** Passed through the column while it followed its end. They may come to count as unread only now. */
  private readonly passed = new Map<string, RelayJson>();
  /** Messages come into the column in a heap, and those on screen may only fly past. */
  private isFillingUp = false;
  private readonly lateArrival$ = new Subject<void>();

  constructor() {
    const { unreadCountChanges$, markAsUnReadChanges$ } = this.messageInfoService;
    const endOfHeap$ = this.lateArrival$.pipe(
      debounceTime(END_OF_HEAP_MS),
      tap(() => (this.isFillingUp = false)),
    );
    merge(this.scroll.viewChanged$, unreadCountChanges$, this.state.returned$, toObservable(this.state.isBlocked), endOfHeap$)
      .pipe(auditTime(LOOK_INTERVAL_MS), takeUntilDestroyed())
      .subscribe(() => this.publishViewportMessages());
    markAsUnReadChanges$.pipe(takeUntilDestroyed()).subscribe((messageId) => {
      this.passed.delete(messageId);
      if (this.state.isWatched()) this.manualUnreadGuardMessageIds.add(messageId);
    });
  }

  reset(): void {
    this.manualUnreadGuardMessageIds.clear();
    this.passed.clear();
    this.isFillingUp = false;
  }

  /** The watched column goes down to this new message, and to those that come with it. One that was held up may stand further up. */
  countAsSeen(message: RelayJson): void {
    const [first] = this.scroll.rowsInView();
    const isLaidOut = !!this.scroll.distances();
    const isPassing = isLaidOut && (!first || sortKeyOf(message) > sortKeyOf(first));
    if (isPassing && !this.state.isOwn(message)) this.passed.set(message.messageId, message);
  }

  /** A message has come late, and others may follow at once. What is on screen after the last one has been seen. */
  waitForOthers(): void {
    this.isFillingUp = true;
    this.lateArrival$.next();
  }

  publishViewportMessages(): void {
    this.forgetWhatIsRead();
    const root = this.state.currentThreadRootMessage();
    if (!this.state.initialMsgLoadCompleted() || this.isFillingUp || (this.unread.unreadIds().size === 0 && !root)) return;
    const inView = this.scroll.rowsInView();
    if (root && this.scroll.isInView(root.messageId)) inView.push(root);
    for (const guardedId of this.manualUnreadGuardMessageIds) {
      if (!inView.some(({ messageId }) => messageId === guardedId)) this.manualUnreadGuardMessageIds.delete(guardedId);
    }
    const seen = inView.filter(({ messageId }) => this.scroll.showsBubbleOf(messageId));
    for (const message of [...this.passed.values(), ...seen])
      if (this.shouldPublishReadStatusFromChatThread(message)) void this.publishMessageReadStatus(message);
  }

  shouldPublishReadStatusFromChatThread(message: RelayJson): boolean {
    const isUnread = this.messageInfoService.isSelfUnreadMessageExist(message.messageId, getMessageThreadId(message));
    if (!isUnread && environment.logConfig.enableUnreadDebug) this.logSkipped(message);
    return (
      isUnread &&
      !this.manualUnreadGuardMessageIds.has(message.messageId) &&
      message.contentType !== MessageContentType.systemMessage &&
      !this.state.isBlocked() &&
      this.state.isWatched()
    );
  }

  /** For a message that was opened or previewed, wherever it stands. */
  markAttachmentMessageRead(message: RelayJson): void {
    if (this.shouldPublishReadStatusFromChatThread(message)) void this.publishMessageReadStatus(message);
  }

  /** In a group that the user has left, the message is read on this device only. */
  async publishMessageReadStatus(message: RelayJson): Promise<void> {
    this.manualUnreadGuardMessageIds.delete(message.messageId);
    this.passed.delete(message.messageId);
    try {
      await this.messageInfoService.publishMessageReadAck(message, this.state.hasLeftGroup());
    } catch (error) {
      this.loggerService.error(`ChatThread: read receipt of ${message.messageId} failed`, error);
    }
  }

  /** A conversation has one such mark, on all own devices: an earlier one turns read. */
  async markAsUnreadMessage(message: RelayJson): Promise<void> {
    const { messageId, conversationRefId } = message;
    const earlierId = this.dataShareService.markAsUnreadPerConversationMap.get(conversationRefId);
    const earlier = earlierId && earlierId !== messageId && (await this.messageTable.getById(earlierId));
    if (earlier) await this.publishMessageReadStatus(earlier);
    this.manualUnreadGuardMessageIds.add(messageId);
    await this.messageInfoService.markAsUnreadEverywhere(message, getMessageThreadId(message));
  }

  /** On whichever device. An edit makes it unread anew, and has yet to be seen. */
  private forgetWhatIsRead(): void {
    for (const noted of [this.passed, this.manualUnreadGuardMessageIds])
      for (const messageId of noted.keys()) if (this.messageInfoService.isReadByMe(messageId)) noted.delete(messageId);
  }

  private logSkipped({ messageId, conversationRefId: convoId, threadId }: RelayJson): void {
    const reason = this.messageInfoService.isReadByMe(messageId) ? 'read set' : 'unread set';
    this.loggerService.log(`[UnreadDebug] ChatThread: skip read publish (${reason})`, { messageId, convoId, threadId });
  }
}

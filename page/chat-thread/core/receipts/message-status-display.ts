import { computed, effect, inject, Injectable, signal, untracked } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { LoggerService } from '@core/logging/logger.service';
import { isUploadUnfinished, MessageContentType, type MessageStatus, type RelayJson } from '@core/records';
import { CentrifugalService } from '@relay/connection/centrifugal.service';
import { MessageInfoService } from '@relay/receipts/message-info.service';
import { auditTime, buffer, Subject } from 'rxjs';
import { ChatThreadState } from '../chat-thread-state';
import { ColumnScroll } from '../window/column-scroll';
import { MessageWindow } from '../window/message-window';
import { statusFromReceipts, statusMark, type StatusMark } from './status-rules';

/** Counts that changed or were fetched within this time are not asked for again. */
const SYNC_FROM_SERVER_TTL_MS = 60_000;
/** Messages that enter the window within this time are asked for in one request, after they are drawn. */
const GATHERING_MS = 100;

/**
 * Ticks and read counts, always derived from the receipts. What a bubble asks here is tracked as a signal; read it in a
 * `computed`, and a receipt redraws only the bubble that it changes.
 */
@Injectable()
export class MessageStatusDisplay {
  private readonly state = inject(ChatThreadState);
  private readonly window = inject(MessageWindow);
  private readonly scroll = inject(ColumnScroll);
  private readonly messageInfoService = inject(MessageInfoService);
  private readonly loggerService = inject(LoggerService);

  private readonly revision = signal(0);
  private readonly wanted$ = new Subject<RelayJson[]>();
  /** When each message was last asked for; an answer that changes nothing leaves no other trace. */
  private readonly askedAt = new Map<string, number>();
  /** When the acknowledgement channel last began to deliver. Counts from before that may have moved on unheard. */
  private listeningSince = 0;
  private readonly others = computed(() => {
    if (!this.state.isGroup()) return 1;
    const conversation = this.state.currentSelectedConversation();
    return (conversation.memberCount || conversation.membersLinkIds.length) - 1;
  });

  constructor() {
    this.messageInfoService.messageStatusChanges$.pipe(takeUntilDestroyed()).subscribe(({ messageId }) => {
      if (this.window.findLoadedMessageById(messageId)) this.revise();
    });
    this.window.entered$.pipe(takeUntilDestroyed()).subscribe((messages) => void this.loadCounts(messages));
    this.wanted$.pipe(buffer(this.wanted$.pipe(auditTime(GATHERING_MS))), takeUntilDestroyed()).subscribe((batches) => {
      const ids = new Set(batches.flat().map(({ messageId }) => messageId));
      void this.syncServerACKForMessage([...ids].flatMap((id) => this.window.findLoadedMessageById(id) ?? []));
    });
    this.scroll.scrollEnd$.pipe(takeUntilDestroyed()).subscribe(() => {
      if (!this.state.ackEnabled()) void this.syncServerACKForMessage(this.scroll.rowsInView());
    });
    inject(CentrifugalService)
      .subscribed$.pipe(takeUntilDestroyed())
      .subscribe((groupId) => {
        if (groupId !== this.state.conversationId()) return;
        this.listeningSince = Date.now();
        this.askedAt.clear();
        this.wanted$.next(this.window.messagesWithRoot());
      });
    effect(() => {
      if (!this.state.ackEnabled()) untracked(() => void this.syncServerACKForMessage(this.window.messagesWithRoot()));
    });
  }

  reset(): void {
    this.askedAt.clear();
  }

  resolveMessageStatus(message: RelayJson): MessageStatus | null {
    const { messageId } = message;
    const receipts = {
      readCount: this.readCountOf(message),
      deliveredCount: this.messageInfoService.getDeliveredCountOfMessage(messageId),
      isSent: !this.state.isOwn(message) || this.messageInfoService.isMessageSent(messageId),
      isPending: this.messageInfoService.isMessagePending(messageId),
    };
    return statusFromReceipts(receipts, this.others());
  }

  readCountOf({ messageId }: RelayJson): number {
    this.revision();
    return this.messageInfoService.getReadCountOfMessage(messageId);
  }

  /** The sign beside a bubble's time; with an eye goes `readCountOf`. */
  statusMarkOf(message: RelayJson): StatusMark | null {
    if (this.state.isSelfChat() || this.shouldDisableMessageInfo(message)) return null;
    if (isUploadUnfinished(message)) return message.uploadStatus === 'failed' ? null : 'pending';
    const kind = { isOwn: this.state.isOwn(message), isGroup: this.state.isGroup() };
    return statusMark(this.resolveMessageStatus(message), this.readCountOf(message), kind);
  }

  shouldDisableMessageInfo(message: RelayJson): boolean {
    return message.contentType === MessageContentType.call || (!this.state.isGroup() && !this.state.isOwn(message));
  }

  /** Asks the back end for the counts of those messages whose counts are unknown or old. */
  async syncServerACKForMessage(messages: RelayJson[]): Promise<void> {
    const now = Date.now();
    const due = messages.filter(({ messageId }) => {
      const changedAt = this.messageInfoService.getMessageStatusLastUpdatedTime(messageId)?.getTime() ?? 0;
      const knownAt = Math.max(changedAt > this.listeningSince ? changedAt : 0, this.askedAt.get(messageId) ?? 0);
      return now - knownAt >= SYNC_FROM_SERVER_TTL_MS;
    });
    if (due.length === 0) return;
    const ids = due.map(({ messageId }) => messageId);
    for (const id of ids) this.askedAt.set(id, now);
    const conversationId = due[0].conversationRefId;
    try {
      const copies = new Map(due.map((message) => [message.messageId, message]));
      await this.messageInfoService.saveMessageStatusFromService(
        { message_ids: ids, group_id: conversationId },
        conversationId,
        copies,
      );
    } catch (error) {
      for (const id of ids) this.askedAt.delete(id);
      this.loggerService.warn('ChatThread: fetching acknowledgement counts failed', error);
    }
  }

  private async loadCounts(entered: RelayJson[]): Promise<void> {
    const messages = entered.filter(
      (message) => message.contentType !== MessageContentType.systemMessage && !this.shouldDisableMessageInfo(message),
    );
    try {
      await Promise.all(messages.map(({ messageId }) => this.messageInfoService.hydrateAggregatedCounts(messageId)));
    } catch (error) {
      this.loggerService.error('ChatThread: hydrating message status counts failed', error);
    }
    this.revise();
    this.wanted$.next(messages);
  }

  private revise(): void {
    this.revision.update((count) => count + 1);
  }
}

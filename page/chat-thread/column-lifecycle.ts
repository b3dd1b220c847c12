import { DestroyRef, inject, Injectable, type ProviderToken } from '@angular/core';
import type { Conversation } from '@core/conversations/conversation';
import { LoggerService } from '@core/logging/logger.service';
import type { RelayJson } from '@core/records';
import { setCurrentActiveConversationId } from '@core/device/stored-keys';
import { MessageDrag, MessagePopovers } from '@message-actions/messages';
import { MessageInfoService } from '@relay/receipts/message-info.service';
import { COLUMN_FEATURES } from './column-features';
import { ComposerDrafts, ComposerSession } from './composer';
import {
  ChangeQueue,
  ChatThreadState,
  ColumnConversation,
  LatestMessages,
  MessageHighlights,
  MessagePaging,
  MessageStatusDisplay,
  MessageWindow,
  PhoneHistory,
  Presence,
  ReadReceipts,
  UnreadDivider,
} from './core';
import { FetchAndScroll, OpeningScroll, ThreadLayout, ThreadReplies } from './navigation';

/** The order in which a column opens, switches and closes. No feature opens or resets itself. */
@Injectable()
export class ColumnLifecycle {
  private readonly state = inject(ChatThreadState);
  private readonly conversation = inject(ColumnConversation);
  private readonly presence = inject(Presence);
  private readonly window = inject(MessageWindow);
  private readonly highlights = inject(MessageHighlights);
  private readonly unread = inject(UnreadDivider);
  private readonly statusDisplay = inject(MessageStatusDisplay);
  private readonly receipts = inject(ReadReceipts);
  private readonly paging = inject(MessagePaging);
  private readonly phoneHistory = inject(PhoneHistory);
  private readonly latest = inject(LatestMessages);
  private readonly queue = inject(ChangeQueue);
  private readonly drafts = inject(ComposerDrafts);
  private readonly session = inject(ComposerSession);
  private readonly popovers = inject(MessagePopovers);
  private readonly drag = inject(MessageDrag);
  private readonly replies = inject(ThreadReplies);
  private readonly layout = inject(ThreadLayout);
  private readonly opening = inject(OpeningScroll);
  private readonly fetchAndScroll = inject(FetchAndScroll);
  private readonly messageInfoService = inject(MessageInfoService);
  private readonly loggerService = inject(LoggerService);

  constructor() {
    // A feature that only listens starts by being injected.
    for (const feature of COLUMN_FEATURES) inject(feature as ProviderToken<unknown>);
    inject(DestroyRef).onDestroy(() => this.leave());
  }

  /** Opens the column on a conversation or on one of its threads. Asking for what it shows already does nothing. */
  async switchTo(conversation: Conversation, root: RelayJson | null, chatType: string): Promise<void> {
    const { state } = this;
    const isShown = conversation.id === state.conversationId() && (root?.messageId ?? null) === state.getCurrentThreadRootId();
    if (!isShown) this.leave();
    state.chatType.set(chatType);
    state.shownConversation.set(conversation);
    if (isShown) return;
    state.currentThreadRootMessage.set(root);

    const isCurrent = state.sameSwitch();
    this.reset();
    if (state.unreadCount() === 0) this.paging.readAhead();
    this.drafts.restore();
    this.session.catchUp();
    this.becomeActive();
    this.conversation.enter().catch((error) => this.loggerService.error('ChatThread: entering the conversation failed', error));

    await Promise.all([this.unread.waitForUnreadHydration(), this.window.ensureThreadAttachmentsHydrated()]);
    if (!isCurrent()) return;
    this.unread.updateUnreadMessageDividerId();

    const hasJumped = await this.fetchAndScroll.serveWaiting();
    if (!hasJumped && isCurrent()) await this.opening.loadAndLand();
    if (!isCurrent()) return;

    this.paging.completeInitialLoad();
    this.queue.start();
    void this.fetchAndScroll.serveWaiting();
  }

  /** Ends what the column shows, while the state still names it. All that is under way for it is void from here on. */
  private leave(): void {
    this.state.switchToken.update((token) => token + 1);
    this.drafts.save();
    this.drag.reset();
    this.popovers.reset();
    this.queue.hold();
    this.paging.reset();
  }

  private reset(): void {
    this.window.clear();
    this.replies.reset();
    this.layout.reset();
    const { presence, highlights, unread, statusDisplay, receipts, phoneHistory, latest } = this;
    for (const feature of [presence, highlights, unread, statusDisplay, receipts, phoneHistory, latest]) feature.reset();
  }

  private becomeActive(): void {
    const [conversationId, rootId] = [this.state.conversationId(), this.state.getCurrentThreadRootId()];
    setCurrentActiveConversationId(conversationId);
    if (rootId) this.messageInfoService.readNotificationMessagesByThreadId(rootId);
    else this.messageInfoService.readNotificationMessagesByConvId(conversationId);
  }
}

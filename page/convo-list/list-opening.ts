import { effect, inject, Injectable, signal, untracked } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { Subject } from 'rxjs';
import { ChatThreadInfoList, ColumnType } from '@core/columns';
import type { Conversation } from '@core/conversations/conversation';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import { type ConversationRecord, isThreadReply, type RelayJson } from '@core/records';
import { DataShareService } from '@core/state/data-share.service';
import { MessageJumps } from '@core/state/message-jumps';
import { AppUtils } from '@core/utils';
import { ContactListComponent, type ContactPick } from '@groups/index';
import { NotificationService } from '@relay/notifications/notification.service';
import { Overlays } from '@ui/overlays';

const NEW_CHAT_MODAL = 'new-chat-modal';

/** Every way in which the sidebar opens a conversation: a row, a search result, a new chat, a notification, an invitation, the page's address. */
@Injectable()
export class ListOpening {
  private readonly columns = inject(ChatThreadInfoList);
  private readonly dataShareService = inject(DataShareService);
  private readonly model = inject(ConversationListModel);
  private readonly jumps = inject(MessageJumps);
  private readonly overlays = inject(Overlays);

  /** A conversation that no column shows yet. */
  readonly columnWanted$ = new Subject<Conversation>();
  /** Every conversation that is opened, in a new column or in its own. */
  readonly opened$ = new Subject<Conversation>();

  /** Asked for from outside; it may take a moment to reach the list. */
  private readonly awaitedId = signal(this.takeIdFromAddress());

  constructor() {
    inject(NotificationService)
      .notificationObserver.pipe(takeUntilDestroyed())
      .subscribe(({ conversation }) => {
        void this.overlays.getTop('modal')?.dismiss();
        this.awaitedId.set(conversation.id);
      });
    this.dataShareService.onOpenConversationFromShareUrl$
      .pipe(takeUntilDestroyed())
      .subscribe(({ id }) => this.awaitedId.set(id));
    this.dataShareService.newCreatedGroupId$.pipe(takeUntilDestroyed()).subscribe((id) => this.awaitedId.set(id));
    this.dataShareService.selectConvoFromShareFileModal$
      .pipe(takeUntilDestroyed())
      .subscribe((conversation) => this.onConversationSelectEmit(conversation));

    effect(() => {
      const conversation = this.dataShareService.getConvoState(this.awaitedId());
      if (conversation) untracked(() => this.onConversationSelectEmit(conversation));
    });
  }

  /** Opens the conversation, or goes to the column that shows it. */
  onConversationSelectEmit(conversation: Conversation): void {
    const { id } = conversation;
    this.awaitedId.set(undefined);
    this.opened$.next(conversation);
    AppUtils.setCurrentActiveConversationId(id);
    if (!this.columns.isConvoVisibleInUI(id)) return this.columnWanted$.next(conversation);

    this.columns.activate(id, ColumnType.Conversation);
    this.columns.addBorderTransitionClass(id);
    this.columns.addFocusToColumn(id);
    this.dataShareService.chatThreadComposerFocusRequest$.next({ conversationId: id, reason: 'chosen-again' });
  }

  /** Opens the conversation with a person or group, and begins it when there is none. */
  onContactSelectHandler(record: ConversationRecord): void {
    this.onConversationSelectEmit(this.model.getOrBegin(record));
  }

  /** Opens a conversation at one of its messages; for a reply in a thread, at the thread's root. */
  onSearchResultSelectEmit(message: RelayJson): void {
    const { conversationRefId, threadId } = message;
    const conversation = this.model.getConversationById(conversationRefId);
    if (!conversation) return;
    this.onConversationSelectEmit(conversation);
    const target = threadId && isThreadReply(message) ? { conversationRefId, messageId: threadId } : message;
    this.jumps.fetchAndScrollToMessage(target, true, true, true, { preferImmediateWindow: true });
  }

  async openNewChatModal(): Promise<void> {
    if (this.overlays.isModalOpen(NEW_CHAT_MODAL)) return;
    const picker = this.overlays.open<ContactPick>(ContactListComponent, { id: NEW_CHAT_MODAL, ariaLabel: 'New chat' });
    const { data } = await picker.didDismiss;
    if (data) this.onContactSelectHandler(data.conversation);
  }

  private takeIdFromAddress(): string | undefined {
    const { groupNavigation, conversationNavigation } = this.dataShareService;
    return [groupNavigation, conversationNavigation].find((navigation) => navigation?.isEnteredGroupByUrl)?.groupId;
  }
}

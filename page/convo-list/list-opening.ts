import { effect, inject, Injectable, signal, untracked } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { setCurrentActiveConversationId } from '@core/device/stored-keys';
import { GroupCreation } from '@groups';
import { Subject } from 'rxjs';
import { ChatThreadInfoList } from '@core/columns';
import type { Conversation } from '@core/conversations/conversation';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import { type ConversationRecord, isThreadReply, type RelayJson, rootOfThread } from '@core/records';
import { DataShareService } from '@core/state/data-share.service';
import { MessageJumps } from '@core/state/message-jumps';
import { type ThreadOpenRequest, ThreadViews } from '@core/state/thread-views';
import { ContactListComponent, type ContactPick } from '@groups';
import { type NotificationClickEvent, NotificationService } from '@relay/notifications/notification.service';
import { MessageThreadService } from '@relay/threads/message-thread.service';
import { KeyboardOwner } from '@ui/keyboard';
import { Overlays } from '@ui/overlays';
import type { ListEntry } from './rows/row-values';

const NEW_CHAT_MODAL = 'new-chat-modal';

/**
 * Every way in which the sidebar opens a conversation or a thread: a row, a search result, a new chat, a notification, an
 * invitation, the page's address.
 */
@Injectable()
export class ListOpening {
  private readonly columns = inject(ChatThreadInfoList);
  private readonly dataShareService = inject(DataShareService);
  private readonly groupCreation = inject(GroupCreation);
  private readonly model = inject(ConversationListModel);
  private readonly jumps = inject(MessageJumps);
  private readonly keyboard = inject(KeyboardOwner);
  private readonly overlays = inject(Overlays);
  private readonly threadViews = inject(ThreadViews);
  private readonly threadService = inject(MessageThreadService);

  /** In a new column, or in the one that shows it already. */
  readonly opened$ = new Subject<Conversation>();
  readonly threadWanted$ = new Subject<ThreadOpenRequest>();
  readonly threadListWanted$ = new Subject<Conversation>();
  readonly allThreadsWanted$ = new Subject<void>();

  /** Asked for from outside; it may take a moment to reach the list. */
  private readonly awaitedId = signal(this.takeIdFromAddress());
  /** Whoever has gone on elsewhere by then finds it in the list. */
  private mayOpen = () => true;

  constructor() {
    inject(NotificationService)
      .notificationObserver.pipe(takeUntilDestroyed())
      .subscribe((click) => this.followNotification(click));
    this.dataShareService.onOpenConversationFromShareUrl$
      .pipe(takeUntilDestroyed())
      .subscribe(({ id }) => this.openOnceListed(id));
    this.groupCreation.newCreatedGroupId$.pipe(takeUntilDestroyed()).subscribe((id) => this.openOnceListed(id));
    this.dataShareService.selectConvoFromShareFileModal$
      .pipe(takeUntilDestroyed())
      .subscribe((conversation) => this.onConversationSelectEmit(conversation));

    effect(() => {
      const conversation = this.model.getConversationById(this.awaitedId());
      if (conversation) untracked(() => this.openAwaited(conversation));
    });
  }

  onConvoListItemClick(entry: ListEntry): void {
    if (entry.type === 'thread') this.onThreadSelectEmit(rootOfThread(entry.record));
    else this.onConversationSelectEmit(entry);
  }

  /** Opens the conversation, or goes to the column that shows it. A row may outlast its deleted chat by a moment. */
  onConversationSelectEmit(conversation: Conversation): void {
    const { id } = conversation;
    if (!this.model.isExistById(id)) return;
    this.awaitedId.set(undefined);
    this.threadViews.closeFloat();
    setCurrentActiveConversationId(id);
    this.opened$.next(conversation);
  }

  /** Opens the conversation with a person or group. With a person it begins when there is none. */
  onContactSelectHandler(record: ConversationRecord): void {
    const { id, type } = record;
    const conversation = type === 'group' ? this.model.getConversationById(id) : this.model.getOrBegin(record);
    if (conversation) this.onConversationSelectEmit(conversation);
  }

  /** Opens a conversation at one of its messages, or a thread at one of its replies. */
  async onSearchResultSelectEmit(message: RelayJson): Promise<void> {
    const conversation = this.model.getConversationById(message.conversationRefId);
    if (!conversation) return;
    if (isThreadReply(message)) {
      const root = await this.threadService.findRoot(message.threadId);
      return root ? this.onThreadSelectEmit(root, message) : undefined;
    }
    this.onConversationSelectEmit(conversation);
    this.jumps.fetchAndScrollToMessage(message);
  }

  updateUiInfoOnMessageThreadsClickEmit(conversation: Conversation): void {
    this.threadViews.closeFloat();
    this.threadViews.clearThreadsStack(conversation.id);
    this.threadListWanted$.next(conversation);
  }

  openAllThreads(): void {
    this.threadViews.closeFloat();
    this.allThreadsWanted$.next();
  }

  async openNewChatModal(): Promise<void> {
    if (this.overlays.isModalOpen(NEW_CHAT_MODAL)) return;
    const picker = this.overlays.open<ContactPick>(ContactListComponent, { id: NEW_CHAT_MODAL, ariaLabel: 'New chat' });
    const { data } = await picker.didDismiss;
    if (data) this.onContactSelectHandler(data.conversation);
  }

  /** At once when it is listed: the very next key is meant for it, and would count as going on elsewhere. */
  private openOnceListed(id: string): void {
    this.mayOpen = this.keyboard.claim();
    const conversation = this.model.getConversationById(id);
    if (conversation) this.onConversationSelectEmit(conversation);
    else this.awaitedId.set(id);
  }

  private openAwaited(conversation: Conversation): void {
    this.awaitedId.set(undefined);
    if (this.mayOpen()) this.onConversationSelectEmit(conversation);
  }

  /** The thread opens by itself; a column that shows its conversation is pointed to. */
  private onThreadSelectEmit(root: RelayJson, jumpTo?: RelayJson): void {
    const { conversationRefId } = root;
    setCurrentActiveConversationId(conversationRefId);
    if (this.columns.isConvoVisibleInUI(conversationRefId) && !this.columns.isFocusModeActive()) {
      this.columns.addBorderTransitionClass(conversationRefId);
      this.columns.addFocusToColumn(conversationRefId);
    }
    this.threadWanted$.next({ root, jumpTo, cameFromThreadList: true });
  }

  /** A reply's conversation opens behind its thread, unless a floating window is there to show the thread. */
  private followNotification({ conversation, thread, targetMessage }: NotificationClickEvent): void {
    this.overlays.makeWay();
    this.keyboard.goElsewhere();
    if (!thread) return this.openOnceListed(conversation.id);
    if (!this.threadViews.floatingRoot() && !this.columns.isVisibleInUI(conversation.id))
      this.onConversationSelectEmit(conversation);
    this.onThreadSelectEmit(thread, targetMessage ?? undefined);
  }

  private takeIdFromAddress(): string | undefined {
    const { groupNavigation, conversationNavigation } = this.dataShareService;
    return [groupNavigation, conversationNavigation].find((navigation) => navigation?.isEnteredGroupByUrl)?.groupId;
  }
}

import { inject, Injectable } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { ChatThreadInfoList, dockedThreadColumnId } from '@core/columns';
import type { Conversation } from '@core/conversations/conversation';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import { DELETION_HEADER, isThreadReply, MessageContentType, quoteOf, type RelayJson, rootOfThread } from '@core/records';
import { DataShareService } from '@core/state/data-share.service';
import { type JumpTarget, MessageJumps } from '@core/state/message-jumps';
import { type ThreadOpenRequest, ThreadViews } from '@core/state/thread-views';
import { DbOperationService } from '@db/db-operation.service';
import { MessageThreadService } from '@relay/threads/message-thread.service';
import { KeyboardOwner } from '@ui/keyboard';
import { Toasts } from '@ui/overlays';
import { NoteSender } from '../../composer';
import { ChatThreadState, ColumnOutputs, ColumnScroll, getMessageThreadId, MessageWindow, PhoneHistory } from '../../core';
import { FetchAndScroll } from './fetch-and-scroll';

/** Leads from a message to its thread, or to another message that it names, wherever that lives. */
@Injectable()
export class ThreadNavigation {
  private readonly state = inject(ChatThreadState);
  private readonly outputs = inject(ColumnOutputs);
  private readonly scroll = inject(ColumnScroll);
  private readonly fetchAndScroll = inject(FetchAndScroll);
  private readonly phoneHistory = inject(PhoneHistory);
  private readonly jumps = inject(MessageJumps);
  private readonly threadViews = inject(ThreadViews);
  private readonly columns = inject(ChatThreadInfoList);
  private readonly dataShareService = inject(DataShareService);
  private readonly conversations = inject(ConversationListModel);
  private readonly threadService = inject(MessageThreadService);
  private readonly messageTable = inject(DbOperationService).messageTable;
  private readonly keyboard = inject(KeyboardOwner);
  private readonly toasts = inject(Toasts);

  constructor() {
    const notes = inject(NoteSender);
    notes.savedFor$.pipe(takeUntilDestroyed()).subscribe((conversation) => this.openConversation(conversation));
    notes.posted$.pipe(takeUntilDestroyed()).subscribe(({ messageId }) => void this.goToMessage(messageId));
    inject(MessageWindow)
      .removed$.pipe(takeUntilDestroyed())
      .subscribe((messageId) => {
        const root = this.state.currentThreadRootMessage();
        if (root?.messageId === messageId) this.state.currentThreadRootMessage.set(deletedRoot(root));
      });
  }

  /** Opens a message's thread, and notes the way back to `returnTo`. */
  openReplies(root: RelayJson, returnTo = root.messageId, jumpTo?: ThreadOpenRequest['jumpTo']): void {
    const { conversationRefId, messageId } = root;
    if (this.state.isCurrentThreadRootMessage(messageId)) return;
    const parentChatThreadId = this.state.getCurrentThreadRootId();
    if (!parentChatThreadId || conversationRefId !== this.state.conversationId()) {
      this.threadViews.clearThreadsStack(this.stackKeyOf(conversationRefId));
    }
    const node = { parentChatThreadId, childChatThreadId: messageId, returnHighlightMessageId: returnTo };
    this.threadViews.addNodeToThreadsStack(this.stackKeyOf(conversationRefId), node);
    this.outputs.openThread({ root, jumpTo });
  }

  /** The thread beside a picture has its own ways back, and leaves those of the threads beneath it alone. */
  stackKeyOf(conversationId: string): string {
    return this.state.threadShell() === 'modal' ? `viewer_${conversationId}` : conversationId;
  }

  goToRepliedMessage(reply: RelayJson): Promise<void> {
    return this.goToMessage(quoteOf(reply).sourceMessageId ?? '', reply);
  }

  /**
   * Tells the person when this device can't show the message. `source` is the message that they start from: a thread
   * that opens on the way leads back to it.
   */
  async goToMessage(messageId: string, source?: RelayJson): Promise<void> {
    const [isCurrent, mayLead] = [this.scroll.claimPlace(), this.keyboard.claim()];
    const target = messageId ? await this.find(messageId, isCurrent, source) : null;
    if (!isCurrent()) return;
    if (!target || target.contentType === MessageContentType.reaction) return this.toasts.presentToast('Message not found');
    if (this.state.isCurrentThreadRootMessage(messageId) || getMessageThreadId(target) === this.state.getThreadId()) {
      return void (await this.fetchAndScroll.show(messageId, isCurrent));
    }
    if (!mayLead()) return;
    if (!this.conversations.getConversationById(target.conversationRefId))
      return this.toasts.presentToast('Conversation not found');
    if (!isThreadReply(target)) return this.showInConversation(target);

    const root = await this.threadService.findRoot(getMessageThreadId(target));
    if (!isCurrent() || !mayLead()) return;
    if (!root) return this.toasts.presentToast('Message not found');
    this.exitFocusModeIfNavigatingTo(dockedThreadColumnId(root.conversationRefId, root.messageId));
    this.openReplies(root, source?.messageId, target);
  }

  /** What a forwarded message names was written in another chat, so that this one's history on the phone doesn't lead there. */
  private async find(messageId: string, isWanted: () => boolean, source?: RelayJson): Promise<RelayJson | null> {
    const stored = await this.messageTable.getById(messageId);
    const isElsewhere = !!source && !!quoteOf(source).forwardedSourceMessageId;
    return stored || isElsewhere || !this.state.stopsAtGaps() ? stored : this.phoneHistory.fetchBackTo(messageId, isWanted);
  }

  /** Shows a message of a conversation's main line in that conversation's column. A floating thread makes way for it. */
  showInConversation(target: JumpTarget): void {
    const conversation = this.conversations.getConversationById(target.conversationRefId);
    if (!conversation) return this.toasts.presentToast('Conversation not found');
    this.jumps.fetchAndScrollToMessage(target);
    this.openConversation(conversation);
  }

  private openConversation(conversation: Conversation): void {
    this.exitFocusModeIfNavigatingTo(conversation.id);
    this.dataShareService.selectConvoFromShareFileModal$.next(conversation);
  }

  exitFocusModeIfNavigatingTo(columnKey: string): void {
    if (this.columns.isFocusModeActive() && !this.columns.isColumnFocused(columnKey)) this.columns.exitFocusMode();
  }

  /** Closes this view: its column goes, or the window or panel around it is asked to close. */
  closeThread(): void {
    if (this.state.isAmongColumns()) this.columns.remove(this.state.getColumnFocusId());
    else this.outputs.closeRequested$.next();
  }
}

/** The replies stay, and so does whoever is reading or answering them. */
function deletedRoot({ messageId, conversationRefId }: RelayJson): RelayJson {
  return rootOfThread({ id: messageId, conversationRefId, threadTitle: DELETION_HEADER.headerText });
}

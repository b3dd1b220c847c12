import { computed, inject, Injectable } from '@angular/core';
import { dockedThreadColumnId } from '@core/columns';
import { DELETION_HEADER, isThreadReply } from '@core/records';
import { ThreadViews } from '@core/state/thread-views';
import { DbOperationService } from '@db/db-operation.service';
import { MessageThreadService } from '@relay/threads/message-thread.service';
import { Toasts } from '@ui/overlays';
import { ChatThreadState, ColumnOutputs, getMessageThreadId } from '../../core';
import { ThreadNavigation } from './thread-navigation';

/** The ways out of a thread: back to where the person came from, or to the place where its root was written. */
@Injectable()
export class ThreadReturn {
  private readonly state = inject(ChatThreadState);
  private readonly outputs = inject(ColumnOutputs);
  private readonly navigation = inject(ThreadNavigation);
  private readonly threadViews = inject(ThreadViews);
  private readonly threadService = inject(MessageThreadService);
  private readonly messageTable = inject(DbOperationService).messageTable;
  private readonly toasts = inject(Toasts);

  /** The step that led here. Docked threads share their conversation's stack, so that its top may be another's. */
  private readonly wayIn = computed(() => {
    const node = this.threadViews.topNodeOfThreadsStack(this.navigation.stackKeyOf(this.state.conversationId()));
    return node && this.state.isCurrentThreadRootMessage(node.childChatThreadId) ? node : undefined;
  });

  readonly canShowThreadBackButton = computed(() => !!this.wayIn());
  /** Not where going back would lead to the root, as "view in chat" does. */
  readonly shouldShowThreadBackToPreviousButton = computed(() => {
    const node = this.wayIn();
    return !!node && node.returnHighlightMessageId !== node.childChatThreadId && this.state.threadShell() !== 'column';
  });

  /** Goes back to the message that this thread was opened from. */
  async navigateBackToPreviousThreadWithinModal(): Promise<void> {
    const [node, conversationRefId] = [this.wayIn(), this.state.conversationId()];
    if (!node) return;
    const { parentChatThreadId, returnHighlightMessageId: messageId } = node;
    this.threadViews.popNodeOfThreadsStack(this.navigation.stackKeyOf(conversationRefId));
    if (parentChatThreadId) return this.showInThread(parentChatThreadId, messageId);

    const isCurrent = this.state.sameSwitch();
    const target = await this.messageTable.getById(messageId);
    if (isCurrent()) this.navigation.showInConversation(target ?? { messageId, conversationRefId });
  }

  /** Shows the root in its chat: its conversation, or the thread that it is a reply in. */
  async backToPreviousThread(): Promise<void> {
    const root = this.state.currentThreadRootMessage();
    // Without a sender it is not stored here, and fetched from the phone on the way, unless it was deleted.
    const isDeleted = !root?.from && root?.threadTitle === DELETION_HEADER.headerText;
    if (!root || isDeleted) return this.toasts.presentToast('Message not found');
    const { conversationRefId, messageId } = root;
    if (this.wayIn()) this.threadViews.popNodeOfThreadsStack(this.navigation.stackKeyOf(conversationRefId));
    if (isThreadReply(root)) return this.showInThread(getMessageThreadId(root), messageId);

    this.threadViews.setThreadFloatReturnContext(conversationRefId, this.state.threadShell() === 'float' ? messageId : null);
    this.navigation.showInConversation(root);
  }

  /** From a conversation back into the floating thread that was left for it, once. False when there is none. */
  reopenThreadFloatFromReturnContext(): boolean {
    const rootId = this.threadViews.consumeThreadFloatReturnContext(this.state.conversationId());
    if (rootId) void this.showInThread(rootId);
    return !!rootId;
  }

  private async showInThread(rootId: string, messageId = rootId): Promise<void> {
    const isCurrent = this.state.sameSwitch();
    const root = await this.threadService.findRoot(rootId);
    if (!isCurrent()) return;
    if (!root) return this.toasts.presentToast('Message not found');
    this.navigation.exitFocusModeIfNavigatingTo(dockedThreadColumnId(root.conversationRefId, rootId));
    this.outputs.openThread({ root, jumpTo: { messageId } });
  }
}

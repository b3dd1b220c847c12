import { inject, Injectable } from '@angular/core';
import { ChatThreadInfoList } from '@core/columns';
import type { Conversation } from '@core/conversations/conversation';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import { appendThumbPrefix } from '@core/files/media-rules';
import {
  type ConversationLastMessage,
  MediaType,
  MessageContentType,
  type PendingChatDeletion,
  quoteOf,
  type RecentDeletionsRecord,
  type RelayJson,
} from '@core/records';
import { DataShareService } from '@core/state/data-share.service';
import { UserState } from '@core/state/user-state';
import { DbOperationService } from '@db/db-operation.service';
import { Drafts } from '@db/drafts';
import { type HistoryBound, isWithin } from '@db/stores';
import { PendingTasks } from '../connection/pending-tasks';
import { ConversationRows } from '../conversation-rows';
import { KeyedQueue } from '../keyed-queue';
import { MessageInfoService } from '../receipts/message-info.service';
import { MessageReactionService } from '../reactions/message-reaction.service';
import { MessageThreadService } from '../threads/message-thread.service';

/**
 * Removes messages from this device, and with them every trace in counts, threads, notifications, previews, drafts and what waits to
 * leave.
 */
@Injectable({ providedIn: 'root' })
export class MessageDeletionService {
  private readonly db = inject(DbOperationService);
  private readonly dataShareService = inject(DataShareService);
  private readonly users = inject(UserState);
  private readonly conversations = inject(ConversationListModel);
  private readonly columns = inject(ChatThreadInfoList);
  private readonly conversationRows = inject(ConversationRows);
  private readonly messageInfoService = inject(MessageInfoService);
  private readonly reactions = inject(MessageReactionService);
  private readonly threads = inject(MessageThreadService);
  private readonly pendingTasks = inject(PendingTasks);
  private readonly drafts = inject(Drafts);

  private readonly histories = new KeyedQueue();

  /** Its replies stay. Whatever shows it hears of this on `singleMessageDelete$`. Stores what is given of `deletions` with it. */
  async deleteSingleMessage(messageId: string, deletions?: RecentDeletionsRecord): Promise<void> {
    const message = await this.db.messageTable.getById(messageId);
    const messageIds = await this.db.deleteSingleMessage(messageId, deletions);
    if (message) {
      this.threads.removeMessage(message);
      await this.forget(message.conversationRefId, messageIds);
    }
    this.dataShareService.singleMessageDelete$.next(messageId);
  }

  /** For work that writes about messages in several steps: a deletion of their history comes before or after all of them. */
  apartFromDeletions<Result>(conversationId: string, work: () => Promise<Result>): Promise<Result> {
    return this.histories.run(conversationId, work);
  }

  /** All that stood in the chat when its marker was made: up to the message whose place that has, and up to its own time. */
  async deleteChat({ conversationRefId, modifyAt, orderId, from }: RelayJson): Promise<void> {
    const bound = { createAt: modifyAt, orderId, sparesUnsent: from !== this.users.getCurrentUserId() };
    await this.messageInfoService.reportAsRead(conversationRefId, (message) => isWithin(bound, message));
    await this.deleteChatHistory(conversationRefId, bound);
  }

  /** For a stored task in the caller's hand. Never rejects. */
  finishChatDeletion(order: PendingChatDeletion): Promise<void> {
    return this.pendingTasks.carryOut(order, () => this.deleteChat(order.marker));
  }

  /** Everything, or up to the bound. The caller closes its column. */
  deleteChatHistory(conversationId: string, upTo?: HistoryBound): Promise<void> {
    return this.histories.run(conversationId, () => this.deleteHistory(conversationId, upTo));
  }

  /** The conversation itself goes too, from the list and from its store. */
  async deleteConversation(conversationId: string): Promise<void> {
    this.conversations.deleteConversationFromStateAndDB(conversationId);
    await this.deleteChatHistory(conversationId);
  }

  /**
   * For a chat that was deleted on the phone. The back end goes on listing a group that the person has not left, so it is kept, unseen
   * until its next message.
   */
  async deleteFromList(conversationId: string): Promise<void> {
    const conversation = this.conversations.getConversationById(conversationId);
    this.columns.withdraw(conversationId);
    await this.deleteChatHistory(conversationId, { createAt: Infinity, sparesUnsent: true });
    // Something has not been sent yet, or has come since.
    if (!conversation || conversation.lastMessageId) return;
    if (conversation.type !== 'group') return this.conversations.deleteConversationFromStateAndDB(conversationId);
    conversation.isOnlyVisibleInContact = true;
    await this.conversationRows.save(conversation);
  }

  /** For the deletion of a message that is known here only by its conversation's preview, or by what replies say of it. */
  async dropFromPreview(deletion: RelayJson): Promise<void> {
    const { messageId, conversationRefId, fromLinkId } = deletion;
    const { lastMessageObj, phoneLastMessageObj } = this.conversations.getConversationById(conversationRefId) ?? {};
    const isMeant = (last?: ConversationLastMessage) =>
      last?.messageId === messageId && (last.fromLinkId === fromLinkId || this.users.isMe(deletion));
    if (isMeant(lastMessageObj) || isMeant(phoneLastMessageObj)) await this.forget(conversationRefId, [messageId]);
    const thread = await this.db.threadTable.getThreadByID(messageId);
    if (thread?.conversationRefId === conversationRefId) await this.db.deleteSingleMessage(messageId);
  }

  /** For a message that stays as "Message was deleted": previews, notifications and waiting copies of reactions repeat its text. */
  async forgetReactionsTo({ messageId, conversationRefId }: RelayJson): Promise<void> {
    this.drafts.forgetMessages([messageId]);
    const reactions = await this.db.reactionTable.getReactionsBySrcMsgIds([messageId]);
    await this.forget(
      conversationRefId,
      reactions.map((reaction) => reaction.messageId),
    );
  }

  /** The message's content, thumbnail and quote thumbnail. The table logs a failure. */
  async deleteMedias(messageId: string): Promise<void> {
    const ids = Object.values(MediaType).map((kind) => appendThumbPrefix(messageId, kind));
    await Promise.allSettled(ids.map((id) => this.db.mediaTable.deleteAttachment(id)));
  }

  private async deleteHistory(conversationId: string, upTo?: HistoryBound): Promise<void> {
    const conversation = this.conversations.getConversationById(conversationId);
    // Where nothing may be written any more, what was not sent can't leave.
    const bound = conversation?.isCutOff && upTo ? { ...upTo, sparesUnsent: false } : upTo;
    const messageIds = await this.db.deleteChatHistory(conversationId, bound);
    if (conversation) conversation.phoneLastMessageObj = undefined;
    const last = conversation?.lastMessageObj;
    // The phone's list of conversations brings last messages that were never stored here.
    const isLastWithin = !upTo || (last?.createAt ?? 0) <= upTo.createAt;
    const isLastGone = last?.messageId && isLastWithin && !(await this.db.messageTable.getById(last.messageId));
    await this.forget(conversationId, isLastGone ? [...messageIds, last.messageId!] : messageIds);
    await this.messageInfoService.dropUnreadStrays(conversationId);
    // Nothing can come into a group that the person has left, so its row would stay empty.
    if (conversation?.hasLeftGroup && !conversation.lastMessageId)
      this.conversations.deleteConversationFromStateAndDB(conversationId);
    this.dataShareService.historyDeleted$.next({ conversationId, messageIds });
  }

  private async forget(conversationId: string, messageIds: string[]): Promise<void> {
    const withdrawal = this.pendingTasks.withdraw(messageIds);
    this.messageInfoService.forgetMessages(messageIds);
    this.reactions.forgetMessages(messageIds);
    this.drafts.forgetMessages(messageIds);
    const conversation = this.conversations.getConversationById(conversationId);
    await Promise.all([withdrawal, conversation && this.renewPreview(conversation, new Set(messageIds))]);
  }

  private async renewPreview(conversation: Conversation, deleted: Set<string | undefined>): Promise<void> {
    if (shows(conversation.threadLastMessageObj, deleted)) conversation.threadLastMessageObj = undefined;
    if (shows(conversation.phoneLastMessageObj, deleted)) conversation.phoneLastMessageObj = undefined;
    if (shows(conversation.lastMessageObj, deleted)) {
      const [newest] = await this.db.messageTable.getPaginatedMessages(conversation.id, null, 1);
      const { lastMsgUpdateTime: createAt } = conversation;
      const blank = { messageId: '', contentType: MessageContentType.text, msg: '', createAt };
      if (shows(conversation.lastMessageObj, deleted)) {
        conversation.updateLastMessageObj(newest && !newest.hasGapAfter ? newest : blank, true);
        conversation.updateLastMessageObj(conversation.phoneLastMessageObj);
      }
    }
    await this.conversationRows.save(conversation);
  }
}

/** A reaction's preview repeats the text of the message that it is about. */
function shows(preview: ConversationLastMessage | undefined, deleted: Set<string | undefined>): boolean {
  if (!preview) return false;
  const isReaction = preview.contentType === MessageContentType.reaction;
  return deleted.has(preview.messageId) || (isReaction && deleted.has(quoteOf(preview).sourceMessageId));
}

import { inject, Injectable } from '@angular/core';
import { ChatThreadInfoList } from '@core/columns';
import type { Conversation } from '@core/conversations/conversation';
import { LoggerService } from '@core/logging/logger.service';
import { MentionNames } from '@core/messages/mention-names';
import { EDIT_HEADER, isGroupOwnerOrAdmin, PendingTaskQuery, QuoteType, type RelayJson } from '@core/records';
import { ClosingWork } from '@core/state/closing-work';
import { UserState } from '@core/state/user-state';
import { DbOperationService } from '@db/db-operation.service';
import { PendingTasks } from '@relay/connection/pending-tasks';
import { MessageDeletionService } from '@relay/incoming/message-deletion.service';
import { MessageService } from '@relay/publishing/message.service';
import { editRecord, newTextRecord, type Origin, originOf } from '@relay/outgoing/outgoing-records';
import { KeyboardOwner } from '@ui/keyboard';
import { Overlays, Toasts } from '@ui/overlays';
import { type ChatDeleteChoice, ChatDeleteModalComponent } from './chat-delete-modal.component';

/** Deletes a conversation's history: here, on the user's other devices, and if they wish and may, on everybody's. */
@Injectable({ providedIn: 'root' })
export class ChatDeleteService {
  private readonly messageService = inject(MessageService);
  private readonly pendingTasks = inject(PendingTasks);
  private readonly deletionService = inject(MessageDeletionService);
  private readonly messageTable = inject(DbOperationService).messageTable;
  private readonly users = inject(UserState);
  private readonly mentionNames = inject(MentionNames);
  private readonly columns = inject(ChatThreadInfoList);
  private readonly closingWork = inject(ClosingWork);
  private readonly keyboard = inject(KeyboardOwner);
  private readonly overlays = inject(Overlays);
  private readonly toasts = inject(Toasts);
  private readonly loggerService = inject(LoggerService);

  /** Asks first, and tells whether the chat was deleted. Nothing is deleted here before the other devices are sure to hear of it. */
  async deleteChat(conversation: Conversation): Promise<boolean> {
    const choice = await this.ask(conversation);
    if (!choice) return false;
    try {
      await this.closingWork.hold(this.deleteHistory(conversation, choice.deleteForOther));
      return true;
    } catch (error) {
      this.loggerService.error('ChatDeleteService: chat not deleted', conversation.id, error);
      this.toasts.presentToast('Could not delete the chat');
      return false;
    }
  }

  private async ask(conversation: Conversation): Promise<ChatDeleteChoice | undefined> {
    const isGroup = conversation.type === 'group';
    const isAdmin = !conversation.hasLeftGroup && isGroupOwnerOrAdmin(conversation, this.users.getCurrentUserLinkId());
    const title = 'Are you sure you want to delete this chat? ';
    const isSelfChat = conversation.id === this.users.getCurrentUserLinkId();
    const deleteForOtherMsg = isSelfChat ? '' : `Also delete for ${isGroup ? 'everyone' : conversation.fullName}`;
    const { role, data } = await this.overlays.open<ChatDeleteChoice>(ChatDeleteModalComponent, {
      id: 'logout-confirmation',
      ariaLabel: title,
      inputs: { title, deleteForOtherMsg, canDeleteForOther: !isGroup || isAdmin },
    }).didDismiss;
    return role === 'Yes' ? data : undefined;
  }

  /** The marker is not stored as a message. Once its tasks are, the chat is as good as deleted: a later run finishes what is cut off. */
  private async deleteHistory(conversation: Conversation, deleteForOther: boolean): Promise<void> {
    const stillWaits = this.keyboard.claim();
    const origin = originOf(conversation, this.users.getCurrentUserId(), this.users.getCurrentUserLinkId());
    const last = conversation.lastMessageId ? await this.messageTable.getById(conversation.lastMessageId) : null;
    // Who wrote last may have a clock ahead of this one.
    const now = Math.max(Date.now(), conversation.lastMsgUpdateTime);
    const edit = last
      ? this.mentionNames.setMentionUsersTargetAndSenderInfo(markerAt(last, origin, now))
      : markerOfEmptyChat(conversation, origin, now, deleteForOther);
    const marker = { ...edit, deleteForOther };
    const tasks = this.messageService.tasksOf(marker, conversation);
    const query = PendingTaskQuery.chatDeletion;
    const order = { id: `${conversation.id}_${query}`, query, marker } as const;
    await this.pendingTasks.save([...tasks, order]);
    this.messageService.publish(marker, tasks);
    this.columns.remove(conversation.id);
    await this.deletionService.finishChatDeletion(order);
    // A group that one has left went with its history, as if somebody else had taken it away.
    if (stillWaits()) this.keyboard.claim();
  }
}

/**
 * Travels as an edit of the last message, which tells each receiver how far to delete. It repeats nothing of it: the message
 * itself may never have left.
 */
function markerAt(last: RelayJson, origin: Origin, now: number): RelayJson {
  const edit = editRecord(origin, last, '', now, true);
  return { ...edit, quoteJson: { quoteType: QuoteType.edited, deleteChat: true } };
}

function markerOfEmptyChat({ id, avatar }: Conversation, origin: Origin, now: number, deleteForOther: boolean): RelayJson {
  return {
    ...newTextRecord(origin, 'Message deleted', 0, now),
    ...EDIT_HEADER,
    quoteJson: { quoteType: QuoteType.deleted, deleteChat: true, deleteForMe: !deleteForOther },
    threadId: id,
    threadAvatar: avatar,
  };
}

import { HttpClient } from '@angular/common/http';
import { inject, Injectable } from '@angular/core';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import { environment } from '@core/environment';
import { MentionNames } from '@core/messages/mention-names';
import { MessageContentType, type RelayJson } from '@core/records';
import { UserState } from '@core/state/user-state';
import { DbOperationService } from '@db/db-operation.service';
import type { Subscription } from 'rxjs';

/** Hands message texts to the AI service, one record for each receiver. Silent unless the environment switches it on. */
@Injectable({ providedIn: 'root' })
export class AiHandOff {
  private readonly http = inject(HttpClient);
  private readonly conversations = inject(ConversationListModel);
  private readonly users = inject(UserState);
  private readonly mentionNames = inject(MentionNames);
  private readonly messageTable = inject(DbOperationService).messageTable;

  private listening?: Subscription;

  init(): void {
    this.destroy();
    this.listening = this.messageTable.onMessageTextChanges().subscribe((message) => this.sendToAiService(message));
  }

  destroy(): void {
    this.listening?.unsubscribe();
  }

  private sendToAiService(message: RelayJson): void {
    if (!environment.aiFeature || message.contentType === MessageContentType.reaction) return;
    const record = {
      message_id: message.messageId,
      thread_id: message.threadId,
      sender_id: message.fromLinkId,
      group_id: message.groupId,
      is_group: !!message.groupId,
      message: this.mentionNames.removeMentionIdFromMessage(message.msg, message),
      conv_id: message.conversationRefId,
      resume_id: message.conversationRefId,
      created_at: message.createAt,
    };
    for (const receiver_id of this.receiversOf(message)) {
      // Neither the answer nor a failure is of any use here.
      this.http.post(`${environment.aiServiceBaseUrl}/invoke`, { ...record, receiver_id }).subscribe({ error: () => undefined });
    }
  }

  private receiversOf(message: RelayJson): string[] {
    if (message.groupId) {
      return (
        this.conversations.getConversationById(message.groupId)?.membersLinkIds.filter((id) => id !== message.fromLinkId) ?? []
      );
    }
    return [this.users.isMe(message) ? message.conversationRefId : this.users.getCurrentUserLinkId()];
  }
}

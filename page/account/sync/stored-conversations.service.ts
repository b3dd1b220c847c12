import { inject, Injectable } from '@angular/core';
import type { Conversation } from '@core/conversations/conversation';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import { LoggerService } from '@core/logging/logger.service';
import { isThreadReply } from '@core/records';
import { DbOperationService } from '@db/db-operation.service';
import { ConversationService } from '@relay/conversations/conversation.service';

/** How many of the newest messages are searched for one to show as the preview. */
const HYDRATION_LIMIT = 25;

@Injectable({ providedIn: 'root' })
export class StoredConversations {
  private readonly db = inject(DbOperationService);
  private readonly conversations = inject(ConversationListModel);
  private readonly conversationService = inject(ConversationService);
  private readonly logger = inject(LoggerService);

  /** Lists the stored conversations, once the `users` whom they name are known. Missing previews are rebuilt afterwards: hundreds of silent groups must not hold up the start. */
  async loadAllConvoFromDB(users: Promise<void>): Promise<void> {
    const [rows] = await Promise.all([this.db.conversationTable.getAllConversation(), users]);
    const listed = rows.map((row) => this.conversations.addOrUpdate(row));
    void this.hydrateConversationPreviewsFromDb(listed.filter(({ lastMessageId }) => !lastMessageId));
  }

  private async hydrateConversationPreviewsFromDb(conversations: Conversation[]): Promise<void> {
    for (const { id } of conversations) {
      try {
        const newest = await this.db.messageTable.getPaginatedMessages(id, null, HYDRATION_LIMIT);
        const last = newest.findLast((message) => !isThreadReply(message) && !message.hasGapAfter);
        if (last && this.conversations.isExistById(id))
          await this.conversationService.constructLastMessageForConversation(last, id);
      } catch (error) {
        this.logger.error('DataSyncPage: preview not rebuilt', id, error);
      }
    }
  }
}

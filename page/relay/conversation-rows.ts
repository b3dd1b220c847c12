import { inject, Injectable } from '@angular/core';
import type { Conversation } from '@core/conversations/conversation';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import { LoggerService } from '@core/logging/logger.service';
import { DbOperationService } from '@db/db-operation.service';
import { KeyedQueue } from './keyed-queue';

/** Writes conversations to their store. However many changes come while a row is being written, one more write follows. */
@Injectable({ providedIn: 'root' })
export class ConversationRows {
  private readonly db = inject(DbOperationService);
  private readonly conversations = inject(ConversationListModel);
  private readonly loggerService = inject(LoggerService);

  private readonly queue = new KeyedQueue();

  /** Resolves once the conversation's present state is stored; a failure is logged. */
  save({ id }: Conversation): Promise<void> {
    return this.queue.refresh(id, () => this.write(id));
  }

  private async write(id: string): Promise<void> {
    // One that has left the list meanwhile must not return with the next start.
    const conversation = this.conversations.getConversationById(id);
    if (!conversation) return;
    try {
      await this.db.conversationTable.save(conversation.mapToDbInterface());
    } catch {
      this.loggerService.error('ConversationService: could not store conversation', id);
    }
  }
}

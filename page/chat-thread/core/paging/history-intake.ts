import { inject, Injectable } from '@angular/core';
import type { Conversation } from '@core/conversations/conversation';
import { isThreadReply, MessageContentType, quoteOf, type RelayJson } from '@core/records';
import { UserState } from '@core/state/user-state';
import { DbOperationService } from '@db/db-operation.service';
import { Admission } from '@relay/incoming/admission';
import { MessageDeletionService } from '@relay/incoming/message-deletion.service';
import { updateMessageAfterSyncFromMobile } from '@relay/incoming/stored-form';
import { ConversationService } from '@relay/conversations/conversation.service';
import type { HistoryAnswer } from '@relay/dispatch/phone-payloads';
import { MessageInfoService } from '@relay/receipts/message-info.service';
import { MessageReactionService } from '@relay/reactions/message-reaction.service';
import { MessageThreadService } from '@relay/threads/message-thread.service';
import { Subject } from 'rxjs';
import { checkIfAnyKeyHasChanged } from './history-rules';

/** Stores the pages of history that the phone sends, with their receipts, reactions and threads. */
@Injectable({ providedIn: 'root' })
export class HistoryIntake {
  private readonly messageTable = inject(DbOperationService).messageTable;
  private readonly admission = inject(Admission);
  private readonly messageInfoService = inject(MessageInfoService);
  private readonly messageReactionService = inject(MessageReactionService);
  private readonly messageThreadService = inject(MessageThreadService);
  private readonly deletion = inject(MessageDeletionService);
  private readonly users = inject(UserState);
  private readonly conversationService = inject(ConversationService);

  /** The store doesn't announce a bulk write: every column of the conversation learns of it here. */
  readonly stored$ = new Subject<{ conversationId: string; messages: RelayJson[] }>();

  /** Gives the messages that were not held, or not as the phone has them. Rejects when none of them could be written. */
  storeMessageResponseInDB(conversation: Conversation, answer: HistoryAnswer): Promise<RelayJson[]> {
    return this.deletion.apartFromDeletions(conversation.id, () => this.takeIn(conversation, answer));
  }

  private async takeIn(conversation: Conversation, answer: HistoryAnswer): Promise<RelayJson[]> {
    const isStanding = (record: RelayJson) => !this.admission.wasDeleted(record, null);
    const texts = answer.payloads.filter((record) => record.contentType !== MessageContentType.reaction && isStanding(record));
    const rows = await Promise.all(texts.map((record) => this.storedCopyOf(record)));
    const oldest = texts.findLast((record) => !isThreadReply(record));
    const cutOff = oldest && (await this.messageTable.markGapBefore(oldest));
    const news = texts.flatMap((record, index) => {
      // The line about one's return to a group comes before all that is older, and stood above it until now.
      const row = cutOff?.messageId === record.messageId ? cutOff : rows[index];
      return row && !checkIfAnyKeyHasChanged(record, row) ? [] : updateMessageAfterSyncFromMobile(record, row);
    });

    const held = rows.flatMap((row) => row?.messageId ?? []);
    const messages = await this.store(news.filter(isStanding), held);
    const missing = new Set(news.map(({ messageId }) => messageId));
    for (const { messageId } of messages) missing.delete(messageId);
    await this.messageInfoService.saveMsgStatusFromMessageResponsePayload(
      texts.filter(({ messageId }, index) => !rows[index] && !missing.has(messageId)),
    );
    const payloads = answer.payloads.filter((record) => !missing.has(quoteOf(record).sourceMessageId ?? ''));
    await this.messageReactionService.storeReactionsFromMobileMessageResponseIntoDB({ ...answer, payloads });
    this.stored$.next({ conversationId: conversation.id, messages });

    for (const message of messages) {
      this.messageThreadService.takeIn(message);
      if (!conversation.lastMessageId)
        await this.conversationService.constructLastMessageForConversation(message, conversation.id);
    }
    return messages;
  }

  /** One message that the table refuses takes none of its page along. */
  private async store(messages: RelayJson[], held: string[]): Promise<RelayJson[]> {
    try {
      return await this.messageTable.saveHistory(messages, held);
    } catch (error) {
      const outcomes = await Promise.allSettled(messages.map((message) => this.messageTable.saveHistory([message], held)));
      if (outcomes.every(({ status }) => status === 'rejected')) throw error;
      return outcomes.flatMap((outcome) => (outcome.status === 'fulfilled' ? outcome.value : []));
    }
  }

  /**
   * While a message is not stored here, nothing tells whose it is, and anybody can send an "edit" under its id. Such a record
   * goes now, or it would keep the genuine one out.
   */
  private async storedCopyOf(record: RelayJson): Promise<RelayJson | null> {
    const stored = await this.messageTable.getById(record.messageId);
    const isShared = !record.from || record.contentType === MessageContentType.note;
    const hasSameAuthor = stored?.fromLinkId === record.fromLinkId || stored?.from === record.from;
    if (!stored || isShared || hasSameAuthor || this.users.isMe(stored)) return stored;
    await this.deletion.deleteSingleMessage(stored.messageId);
    return null;
  }
}

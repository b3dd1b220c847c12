import { inject, Injectable } from '@angular/core';
import { ChatThreadInfoList } from '@core/columns';
import type { Conversation } from '@core/conversations/conversation';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import {
  DELETION_HEADER,
  isTombstone,
  MessageContentType,
  MessageStatus,
  quoteOf,
  QuoteType,
  type RelayJson,
  saysTheSame,
} from '@core/records';
import { UserState } from '@core/state/user-state';
import { constructConversationFromUser } from '@core/conversations/conversation-records';
import { unlessDeleted } from '@db/db-errors';
import { DbOperationService } from '@db/db-operation.service';
import { MessageOrderingControlService } from '../connection/message-ordering-control.service';
import { NotificationSources } from '../notifications/notification-sources';
import { ConversationService } from '../conversations/conversation.service';
import { MessageInfoService } from '../receipts/message-info.service';
import { MessageReactionService } from '../reactions/message-reaction.service';
import type { Admitted } from './admission';
import { ContentPrefetch } from './content-prefetch';
import { MessageDeletionService } from './message-deletion.service';
import { RecentDeletions } from './recent-deletions';
import { arrivalOf } from './rules/arrival';
import { changeKindOf } from './rules/change-rights';
import { storedFormOf } from './stored-form';

/**
 * Turns an admitted record into stored state. When a promise of this class resolves, what must not be lost is written.
 * A record may come again after the program was cut off anywhere in here; the second pass finishes the first.
 */
@Injectable({ providedIn: 'root' })
export class InboxProcessor {
  private readonly db = inject(DbOperationService);
  private readonly users = inject(UserState);
  private readonly columns = inject(ChatThreadInfoList);
  private readonly conversations = inject(ConversationListModel);
  private readonly ordering = inject(MessageOrderingControlService);
  private readonly conversationService = inject(ConversationService);
  private readonly messageInfoService = inject(MessageInfoService);
  private readonly reactions = inject(MessageReactionService);
  private readonly deletion = inject(MessageDeletionService);
  private readonly recentDeletions = inject(RecentDeletions);
  private readonly prefetch = inject(ContentPrefetch);
  private readonly notificationPayload$ = inject(NotificationSources).notificationPayload$;

  async processInboxPayload({ record, stored }: Admitted, notify = true): Promise<void> {
    const kind = changeKindOf(record);
    if (kind === 'chatDeletion') return this.deleteChat(record, stored);
    if (kind === 'deletion') return this.deleteMessage(record, stored);

    const arrival = arrivalOf(record, stored);
    if (arrival === 'stale') return;
    const message = storedFormOf(await this.sequenced(record, stored), stored);
    if (kind === 'reaction') return this.react(message, notify && arrival !== 'repeat');
    if (arrival === 'repeat') return void (await this.finish(stored!, Promise.resolve(stored!)));

    if (stored) await this.prepareChange(message, stored);
    const conversation = await this.conversationOf(message);
    // The phone's list of conversations has brought each one's last message.
    const isKnown = !!stored || conversation?.lastMessageId === message.messageId;
    const row = await this.finish(message, this.store(message, conversation)).catch(unlessDeleted);
    if (row && notify && this.isWorthTelling(row, isKnown, stored)) this.notificationPayload$.next(row);
  }

  /** Needs no admission and no receipt: a system message made here, or a call that the own phone passed on. False for a repeat. */
  async addLine(record: RelayJson): Promise<boolean> {
    const stored = await this.db.messageTable.getById(record.messageId);
    if (stored && (!record.from || stored.contentType !== record.contentType || arrivalOf(record, stored) !== 'change'))
      return false;
    const conversation = await this.conversationService.getConversation(record.conversationRefId, !!record.groupId);
    const row = storedFormOf(await this.sequenced(record, stored), stored);
    const line = await this.store(row, conversation).catch(unlessDeleted);
    if (!line) return false;
    if (this.users.isMe(line)) await this.messageInfoService.saveOwnMessageStatus(line, MessageStatus.sent);
    await this.conversationService.constructLastMessageForConversation(line, line.conversationRefId);
    return true;
  }

  private async sequenced(record: RelayJson, stored: RelayJson | null): Promise<RelayJson> {
    // A line is written on each device alone, so it must not drive this one's count away from the others'.
    if (!record.from) return { ...record, sequenceId: this.ordering.currentMaxSequenceId || 1 };
    const sequenceId = record.sequenceId || stored?.sequenceId || (await this.ordering.getMaxSequenceId());
    this.ordering.setMaxSequenceId(sequenceId);
    return { ...record, sequenceId };
  }

  private async prepareChange(message: RelayJson, stored: RelayJson): Promise<void> {
    const wasUnread = await this.messageInfoService.resetMsgStatusForEditedAndDeletedMsg(message);
    if (!wasUnread && this.onlyJoins(message, stored) && this.messageInfoService.shouldPublishAckStatus(message))
      await this.messageInfoService.publishMessageReadAck(message);
    if (message.contentUrls?.[0] !== stored.contentUrls?.[0]) await this.deletion.deleteMedias(stored.messageId);
  }

  /**
   * Of all changes only that of a note is news, unless it only joins what is here already. But a message may have been edited before
   * it left, and then its edit comes alone: it is as new as any other, unless it is from before all that is held here.
   */
  private isWorthTelling(message: RelayJson, isKnown: boolean, stored: RelayJson | null): boolean {
    const isEdited = quoteOf(message).quoteType === QuoteType.edited;
    if (!isKnown && !(isEdited && message.hasGapAfter)) return true;
    return isEdited && message.contentType === MessageContentType.note && !(stored && this.onlyJoins(message, stored));
  }

  /**
   * Such a version of a note was sent by a program and not by a person, and says nothing that hasn't counted as unread here. But what
   * came late and is for others to join was taken in without a word: so the version that joins it is the first to tell of it.
   */
  private onlyJoins(message: RelayJson, stored: RelayJson): boolean {
    return message.contentType === MessageContentType.note && !stored.joiners?.length && saysTheSame(stored, message);
  }

  /** Of a stranger whose account is gone by now, nothing is known but what the message says. */
  private async conversationOf(message: RelayJson): Promise<Conversation | undefined> {
    const { conversationRefId: id, groupId, senderName = '' } = message;
    const known = await this.conversationService.getConversation(id, !!groupId);
    if (known || groupId) return known;
    const fullName = this.users.isMe(message) ? '' : senderName;
    return this.conversations.addOrUpdate(constructConversationFromUser({ linkId: id, fullName, phone: '', photo: '' }));
  }

  private async store(message: RelayJson, conversation: Conversation | undefined): Promise<RelayJson> {
    return this.db.messageTable.save(await this.untitled(message), { last: conversation?.lastMessageObj });
  }

  /** A reply that comes after the deletion of its thread's root still carries that one's text. */
  private async untitled(message: RelayJson): Promise<RelayJson> {
    const { threadId } = message;
    if (!threadId || this.recentDeletions.deletersOf(threadId).length === 0) return message;
    const root = await this.db.messageTable.getById(threadId);
    return root ? message : { ...message, threadTitle: DELETION_HEADER.headerText };
  }

  /** The status row is written beside the message, so that a bubble is never on screen before it counts as unread. */
  private async finish(message: RelayJson, storing: Promise<RelayJson>): Promise<RelayJson> {
    const marking = this.mark(message);
    let row: RelayJson;
    try {
      [row] = await Promise.all([storing, marking]);
    } catch (error) {
      await marking;
      if (!this.users.isMe(message)) {
        await this.messageInfoService.dropUnread([message.messageId]);
        // Or it would count as received already when it is tried again, and not as unread.
        this.messageInfoService.forgetMessages([message.messageId]);
      }
      throw error;
    }
    void this.conversationService.constructLastMessageForConversation(row, row.conversationRefId);
    this.messageInfoService.publishMessageDeliveredStatus(row);
    this.prefetch.request(row);
    return row;
  }

  private async mark(message: RelayJson): Promise<void> {
    if (this.users.isMe(message)) await this.messageInfoService.saveOwnMessageStatus(message, MessageStatus.sent);
    else await this.messageInfoService.receivedHere(message);
  }

  private async react(reaction: RelayJson, notify: boolean): Promise<void> {
    const held = await this.reactions.storeReactionsToDB([reaction]);
    if (held.length === 0) return;
    await this.conversationService.getConversation(reaction.conversationRefId, !!reaction.groupId);
    void this.conversationService.constructLastMessageForConversation(reaction, reaction.conversationRefId);
    if (notify && !reaction.forwarded && !isTombstone(reaction)) this.notificationPayload$.next(reaction);
  }

  private async deleteMessage(record: RelayJson, stored: RelayJson | null): Promise<void> {
    const deletions = this.recentDeletions.remember(record.messageId, record.fromLinkId!);
    if (!stored) {
      await this.db.versionTable.saveRecentDeletions(deletions);
      return this.deletion.dropFromPreview(record);
    }
    await this.deletion.deleteSingleMessage(record.messageId, deletions);
    this.messageInfoService.publishMessageDeliveredStatus(record);
  }

  /** It comes under the id of the last message that its sender had. */
  private async deleteChat(marker: RelayJson, stored: RelayJson | null): Promise<void> {
    await this.deletion.deleteChat({ ...marker, orderId: stored?.orderId });
    this.columns.withdraw(marker.conversationRefId);
  }
}

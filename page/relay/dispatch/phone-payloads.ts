import { inject, Injectable } from '@angular/core';
import { LoggerService } from '@core/logging/logger.service';
import {
  type EncryptedInboxEnvelope,
  isJson,
  type MarkAsUnreadPayload,
  MessageContentType,
  type PhoneContact,
  QueryType,
  type RelayJson,
  RelayMessageType,
  type RelayPayload,
} from '@core/records';
import { UserState } from '@core/state/user-state';
import { Subject } from 'rxjs';
import { PingPongService } from '../connection/ping-pong.service';
import { ContactDirectory, Directory } from '../directory';
import { type Asker, LookUps } from '../encryption/look-ups';
import { SequentialTaskService } from '../publishing/sequential-task.service';
import { UserEventHandler } from '../events/user-event-handler';
import { InboxProcessor } from '../incoming/inbox-processor';
import { MessageDeletionService } from '../incoming/message-deletion.service';
import { RecentDeletions } from '../incoming/recent-deletions';
import { isId, readRecord } from '../record-shape';
import { MessageInfoService } from '../receipts/message-info.service';
import { ConversationService } from '../conversations/conversation.service';
import { PhoneVersion } from '../phone/phone-version';

/** A page of the phone's history, decrypted; each record has its conversation and its sender's link id. */
export interface HistoryAnswer extends RelayPayload<RelayJson[]> {
  payloads: RelayJson[];
  /** How many the phone sent, those that could not be read included: only this tells a last page from a full one. */
  itemCount: number;
  /** What the next page lies before: the last item's id, whether or not that one could be read. */
  oldestId: string;
}

/** What the phone, or another device of the account, sends down the relay. */
@Injectable({ providedIn: 'root' })
export class PhonePayloads {
  private readonly phoneVersion = inject(PhoneVersion);
  private readonly userState = inject(UserState);
  private readonly pingPongService = inject(PingPongService);
  private readonly sequentialTaskService = inject(SequentialTaskService);
  private readonly conversationService = inject(ConversationService);
  private readonly messageInfoService = inject(MessageInfoService);
  private readonly inbox = inject(InboxProcessor);
  private readonly deletion = inject(MessageDeletionService);
  private readonly recentDeletions = inject(RecentDeletions);
  private readonly users = inject(UserEventHandler);
  private readonly directory = inject(Directory);
  private readonly contacts = inject(ContactDirectory);
  private readonly lookUps = inject(LookUps);
  private readonly loggerService = inject(LoggerService);

  readonly pongPayload$ = new Subject<RelayPayload>();
  readonly messageResponsePayload$ = new Subject<HistoryAnswer>();
  /** The answers to all who asked for the list of conversations. */
  readonly conversationResponsePayload$ = new Subject<RelayPayload>();

  async handle(payload: RelayPayload, asker = this.lookUps.asker()): Promise<void> {
    const { messageType, queryType, messageId } = payload;
    this.loggerService.info('PayloadProcessorService: MQTT', messageType, queryType, messageId);
    if (messageType === RelayMessageType.markAsUnread) {
      await this.markAsUnread(payload);
      // Another desktop repeats the phone's version as it stored it, which says nothing about the phone now.
      if (payload.senderId !== this.userState.getCurrentUserLinkId()) return;
    }
    if (!this.phoneVersion.callVersionCompatibilityCheck(payload)) {
      this.loggerService.warn('PayloadProcessorService: incompatible MQTT', messageType, messageId);
      return this.phoneVersion.versionIncompatible$.next({ isCompatible: false, queryType });
    }

    this.pingPongService.clearPingerAndVariables();
    const [first] = itemsOf(payload);
    switch (messageType) {
      case RelayMessageType.inbox:
      case RelayMessageType.outbox:
        return this.processRelayInboxPayloadForCall(payload, first, asker);
      case RelayMessageType.response:
        return this.processResponsePayload(payload, asker);
      case RelayMessageType.conversation:
        return this.processConversationPayloadOnConvoChange(payload, asker);
      case RelayMessageType.users:
        return isPhoneContact(first) ? this.users.processUsersPayloadOnUserChange(first) : undefined;
      case RelayMessageType.pong:
        return this.pongPayload$.next(payload);
    }
  }

  /** This device's own comes back to it; by then the message may have been read again. */
  private async markAsUnread({ senderId, linkId, payloads }: RelayPayload): Promise<void> {
    if (senderId === this.userState.getCurrentUserId()) return;
    if (linkId !== this.userState.getCurrentUserLinkId() || !isJson(payloads)) return;
    const { messageId, conversationId, threadId } = payloads as Partial<MarkAsUnreadPayload>;
    if (!isId(messageId)) return;
    // A message that is not stored here is older than all that is, unless it was deleted before its mark came.
    const isDeleted = this.recentDeletions.deletersOf(messageId).length > 0;
    const place = isDeleted ? undefined : { conversationRefId: conversationId, threadId };
    await this.messageInfoService.markAsUnreadMessage(messageId, null, place);
  }

  private async processResponsePayload(answer: RelayPayload, asker: Asker): Promise<void> {
    switch (answer.queryType) {
      case QueryType.contact:
        return this.contacts.processContactsQueryResponse(answer);
      case QueryType.conversation:
        this.conversationResponsePayload$.next(answer);
        return this.conversationService.processConversationsQueryResponse(answer);
      case QueryType.message:
        // Every desktop of the account gets the answer, but only the one that asked can read it.
        if (answer.senderId && answer.senderId !== this.userState.getCurrentUserId()) return;
        return this.takeHistory(answer, asker);
    }
  }

  private async takeHistory(answer: RelayPayload, asker: Asker): Promise<void> {
    const page = await this.preProcessMessageResponsePayload(answer, asker);
    const payloads = page.payloads.map(async (record) => ({ ...record, fromLinkId: await this.linkIdOf(record, asker) }));
    this.messageResponsePayload$.next({ ...page, payloads: await Promise.all(payloads) });
  }

  /** The own phone passes on other people's messages, so they need no admission. An item that can't be read is left out. */
  private async preProcessMessageResponsePayload(answer: RelayPayload, asker: Asker): Promise<HistoryAnswer> {
    const items = itemsOf(answer);
    const conversationRefId = answer.conversationRefId || answer.groupRefId || '';
    const payloads: RelayJson[] = [];
    for (const item of items) {
      const isEnciphered = isJson(item) && item['cipherType'] != null;
      const record = readRecord(
        isEnciphered ? await this.sequentialTaskService.decrypt(item as unknown as EncryptedInboxEnvelope, asker) : item,
      );
      if (!record) continue;
      const contentType = record.from ? record.contentType : MessageContentType.systemMessage;
      payloads.push({ ...record, contentType, conversationRefId });
    }
    const last = items.at(-1);
    const oldestId = isJson(last) && isId(last['messageId']) ? last['messageId'] : (payloads.at(-1)?.messageId ?? '');
    return { ...answer, payloads, itemCount: items.length, oldestId };
  }

  private async processRelayInboxPayloadForCall(payload: RelayPayload, item: unknown, asker: Asker): Promise<void> {
    const call =
      isJson(item) && item['contentType'] === MessageContentType.call && readRecord({ ...item, msg: '', quoteJson: '' });
    if (!call) return;
    const fromLinkId = await this.linkIdOf(call, asker);
    const conversationRefId = await this.directory.getConversationRefIdFromRelayPayload({
      ...payload,
      payloads: [{ ...call, fromLinkId }],
    });
    const groupId = call.groupId || payload.groupRefId;
    if (conversationRefId) await this.inbox.addLine({ ...call, fromLinkId, conversationRefId, groupId });
  }

  private async processConversationPayloadOnConvoChange(
    { senderId, deletedConversations }: RelayPayload,
    asker: Asker,
  ): Promise<void> {
    if (!senderId || !Array.isArray(deletedConversations)) return;
    if ((await this.lookUps.linkIdOf(senderId, asker)) !== this.userState.getCurrentUserLinkId()) return;
    for (const id of deletedConversations.filter(isId)) await this.deletion.deleteFromList(id);
  }

  private async linkIdOf({ from, fromLinkId }: RelayJson, asker: Asker): Promise<string> {
    return fromLinkId || (from && this.lookUps.linkIdOf(from, asker));
  }
}

function itemsOf({ payloads }: RelayPayload): unknown[] {
  return Array.isArray(payloads) ? payloads : [];
}

function isPhoneContact(item: unknown): item is PhoneContact {
  return isJson(item) && isId(item['id']) && typeof item['fullName'] === 'string';
}

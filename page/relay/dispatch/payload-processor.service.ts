import { inject, Injectable } from '@angular/core';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import { LoggerService } from '@core/logging/logger.service';
import {
  type EncryptedInboxEnvelope,
  type EventPayload,
  GroupCategory,
  isJson,
  MessageContentType,
  type PresencePayload,
  quoteOf,
  QuoteType,
  type RelayJson,
  type RelayPayload,
  splitMqttTopic,
  type TypingPayload,
} from '@core/records';
import { UserState } from '@core/state/user-state';
import { Subject, type Subscription } from 'rxjs';
import { MqttConnectorService } from '../connection/mqtt-connector.service';
import { type IncomingPayload, InboxQueue } from '../encryption/inbox-queue';
import { EventProcessor, subjectOf } from '../events/event-processor';
import { MissedMessages } from './missed-messages';
import { PhonePayloads } from './phone-payloads';
import { MessageInfoService } from '../receipts/message-info.service';
import { isAckPayload } from '../receipts/receipt-rules';
import { Admission, type Admitted } from '../incoming/admission';
import { InboxProcessor } from '../incoming/inbox-processor';
import { OutgoingMessages } from '../outgoing/outgoing-messages';
import { changeKindOf } from '../incoming/rules/change-rights';
import { isId, readRecord } from '../record-shape';

/**
 * Where every payload of the relay enters the page. Its topic alone decides what it is. What the broker keeps for the
 * device comes through the inbox queue, in order; live traffic comes straight from the connector.
 */
@Injectable({ providedIn: 'root' })
export class PayloadProcessorService {
  private readonly users = inject(UserState);
  private readonly conversations = inject(ConversationListModel);
  private readonly mqttConnectorService = inject(MqttConnectorService);
  private readonly inboxQueue = inject(InboxQueue);
  private readonly admission = inject(Admission);
  private readonly inbox = inject(InboxProcessor);
  private readonly outgoing = inject(OutgoingMessages);
  private readonly events = inject(EventProcessor);
  private readonly phone = inject(PhonePayloads);
  private readonly missedMessages = inject(MissedMessages);
  private readonly messageInfoService = inject(MessageInfoService);
  private readonly loggerService = inject(LoggerService);

  /** Call rooms, unchecked. */
  readonly callEventsPayload$ = new Subject<unknown>();
  /** The presence of other devices. */
  readonly statusPayload$ = new Subject<PresencePayload>();
  readonly typingPayload$ = new Subject<TypingPayload>();
  /** Every event that was addressed to this device. */
  readonly userEvents$ = new Subject<EventPayload>();
  readonly pongPayload$ = this.phone.pongPayload$;
  readonly messageResponsePayload$ = this.phone.messageResponsePayload$;

  private liveTraffic?: Subscription;

  init(): void {
    this.destroy();
    this.inboxQueue.start({
      handle: (incoming) => this.dispatchInTurn(incoming),
      isHeldUp: (incoming) => this.isHeldUp(incoming),
      independentIdOf: (incoming) => this.independentIdOf(incoming),
      missed: (payload) => void this.missedMessages.fetch(payload),
    });
    void this.missedMessages.resume();
    this.liveTraffic = this.mqttConnectorService.mqttPayload$.subscribe((incoming) => {
      this.dispatch(incoming).catch((error: unknown) =>
        this.loggerService.error(`PayloadProcessorService: could not process a payload on ${incoming.topic}`, error),
      );
    });
  }

  destroy(): void {
    this.inboxQueue.stop();
    this.liveTraffic?.unsubscribe();
  }

  /** A new message that refers to no other, from a known sender into a listed conversation. */
  private independentIdOf({ topic, payload, plaintext }: IncomingPayload): string | undefined {
    const record = topic.endsWith('inbox') ? readRecord(plaintext ?? payload) : undefined;
    if (!record?.sequenceId || record.threadId || record.contentType === MessageContentType.reaction) return undefined;
    const { quoteType, deleteChat } = quoteOf(record);
    if (deleteChat || quoteType === QuoteType.edited || quoteType === QuoteType.deleted) return undefined;

    const conversationId = this.conversationIdOf(record);
    const isKnown = this.users.hasInUserState(record.from) && this.conversations.isExistById(conversationId);
    return isKnown && !this.events.turns.isBusy(conversationId) ? record.messageId : undefined;
  }

  private isHeldUp(incoming: IncomingPayload): boolean {
    const { topic, payload } = incoming;
    return topic.endsWith('/events') ? isEvent(payload) && !!subjectOf(payload) : !!this.busyConversationOf(incoming);
  }

  private dispatchInTurn(incoming: IncomingPayload): Promise<void> {
    const busyId = this.busyConversationOf(incoming);
    return busyId ? this.events.turns.run(busyId, () => this.dispatch(incoming)) : this.dispatch(incoming);
  }

  /** Where a message belongs, or what the phone has deleted, while an event about that conversation is under way. */
  private busyConversationOf({ topic, payload, plaintext }: IncomingPayload): string | undefined {
    const { turns } = this.events;
    if (turns.isIdle) return undefined;
    const record = topic.endsWith('inbox') ? readRecord(plaintext ?? payload) : undefined;
    const ids = record ? [this.conversationIdOf(record)] : deletedConversationsOf(payload);
    return ids.find((id) => turns.isBusy(id));
  }

  private conversationIdOf({ from, groupId, receivers }: RelayJson): string {
    const linkId = this.users.getUserFromState(from)?.linkId;
    const peerId = linkId === this.users.getCurrentUserLinkId() ? receivers?.[0] : linkId;
    return groupId || peerId || '';
  }

  private async dispatch({ topic, payload, plaintext }: IncomingPayload): Promise<void> {
    if (!isJson(payload)) return;
    const { id, suffix } = splitMqttTopic(topic);
    const ownUserId = this.users.getCurrentUserId();
    switch (suffix) {
      case 'inbox':
        return id === ownUserId ? this.takeFromInbox(payload, plaintext) : undefined;
      case 'ginbox':
        // What this device sent comes back to it, and would undo its "Message was deleted".
        return payload['from'] === ownUserId ? undefined : this.takeFromGroup(payload, id);
      case 'read':
      case 'delivered':
        // This device applied its own receipts when it made them; a late echo would undo "mark as unread".
        if (!isAckPayload(payload) || payload.from === ownUserId) return;
        return this.messageInfoService.storeMessageInfoFromReadDeliveredPayload(payload);
      case 'events':
        return isEvent(payload) ? this.takeEvent(payload, id === ownUserId) : undefined;
      case 'relay/downstream':
      case 'relay/live_downstream':
        return id === this.users.getCurrentUserLinkId() ? this.phone.handle(payload as unknown as RelayPayload) : undefined;
      case 'call_events':
        return id === ownUserId ? this.callEventsPayload$.next(payload) : undefined;
      case 'status':
        return id !== ownUserId && isJson(payload['status'])
          ? this.statusPayload$.next(payload as unknown as PresencePayload)
          : undefined;
      case 'typing':
        return this.typingPayload$.next(payload as unknown as TypingPayload);
    }
  }

  private async takeFromInbox(payload: object, plaintext: string | undefined): Promise<void> {
    const envelope = plaintext === undefined ? undefined : (payload as EncryptedInboxEnvelope);
    const admitted = await this.admission.admit(plaintext ?? payload, { envelope });
    if (!admitted) return;
    // A large group's messages are notified when they come on the group's own topic.
    const isLargeGroup = this.conversations.getConversationById(admitted.record.groupId)?.groupCategory === GroupCategory.large;
    await this.takeIn(admitted, !!envelope || !isLargeGroup);
  }

  private async takeFromGroup(payload: object, topicGroupId: string): Promise<void> {
    const admitted = await this.admission.admit(payload, { topicGroupId });
    if (admitted) await this.takeIn(admitted);
  }

  private async takeIn(admitted: Admitted, notify = true): Promise<void> {
    await this.inbox.processInboxPayload(admitted, notify);
    const { record, stored } = admitted;
    if (stored && record.contentType === MessageContentType.note && changeKindOf(record) === 'message')
      await this.outgoing.joinNote(record);
  }

  private takeEvent(event: EventPayload, isForThisDevice: boolean): Promise<void> {
    if (isForThisDevice) this.userEvents$.next(event);
    return this.events.processEventPayload(event);
  }
}

function deletedConversationsOf(payload: unknown): string[] {
  const ids = isJson(payload) ? payload['deletedConversations'] : undefined;
  return Array.isArray(ids) ? ids.filter(isId) : [];
}

function isEvent(payload: unknown): payload is EventPayload {
  return isJson(payload) && isJson(payload['data']);
}

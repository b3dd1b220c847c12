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
  type RelayPayload,
  splitMqttTopic,
  type TypingPayload,
} from '@core/records';
import { UserState } from '@core/state/user-state';
import { Subject, type Subscription } from 'rxjs';
import { MqttConnectorService } from '../connection/mqtt-connector.service';
import { type IncomingPayload, InboxQueue } from '../encryption/inbox-queue';
import { ConversationPreferences } from '../conversations/conversation-preferences';
import { EventProcessor } from '../events/event-processor';
import { ArrivalOrder, isEvent, deliveryOf } from './arrival-order';
import { MissedMessages } from './missed-messages';
import { PhonePayloads } from './phone-payloads';
import { MessageInfoService } from '../receipts/message-info.service';
import { isAckPayload } from '../receipts/receipt-rules';
import { Admission, type Admitted, type Delivery } from '../incoming/admission';
import { InboxProcessor } from '../incoming/inbox-processor';
import { OutgoingMessages } from '../outgoing/outgoing-messages';
import { changeKindOf } from '../incoming/rules/change-rights';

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
  private readonly order = inject(ArrivalOrder);
  private readonly phone = inject(PhonePayloads);
  private readonly missedMessages = inject(MissedMessages);
  private readonly preferences = inject(ConversationPreferences);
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
      // Async, so that whatever an envelope holds can fail this one payload alone.
      handle: async (incoming, postpone) => this.order.take(incoming, (...job) => this.dispatch(...job), postpone),
      independentIdOf: (incoming) => this.order.independentIdOf(incoming),
      missed: (payload, context) => this.missedMessages.fetch(payload as EncryptedInboxEnvelope, context),
    });
    void this.missedMessages.resume();
    this.preferences.start();
    this.liveTraffic = this.mqttConnectorService.mqttPayload$.subscribe((incoming) => {
      this.dispatch(incoming).catch((error: unknown) =>
        this.loggerService.error(`PayloadProcessorService: could not process a payload on ${incoming.topic}`, error),
      );
    });
  }

  destroy(): void {
    this.inboxQueue.stop();
    this.preferences.stop();
    this.liveTraffic?.unsubscribe();
  }

  private async dispatch(incoming: IncomingPayload, delivery: Delivery = {}): Promise<void> {
    const { topic, payload } = incoming;
    if (!isJson(payload)) return;
    const { id, suffix } = splitMqttTopic(topic);
    const ownUserId = this.users.getCurrentUserId();
    switch (suffix) {
      case 'inbox':
        return id === ownUserId ? this.takeFromInbox(incoming, delivery) : undefined;
      case 'ginbox':
        // What this device sent comes back to it, and would undo its "Message was deleted".
        return payload['from'] === ownUserId ? undefined : this.takeFromGroup(payload, { ...delivery, topicGroupId: id });
      case 'read':
      case 'delivered':
        // This device applied its own receipts when it made them; a late echo would undo "mark as unread".
        if (!isAckPayload(payload) || payload.from === ownUserId) return;
        return this.messageInfoService.storeMessageInfoFromReadDeliveredPayload(payload, delivery.asker);
      case 'events':
        return isEvent(payload) ? this.takeEvent(payload, id === ownUserId) : undefined;
      case 'relay/downstream':
      case 'relay/live_downstream':
        return id === this.users.getCurrentUserLinkId()
          ? this.phone.handle(payload as unknown as RelayPayload, delivery.asker)
          : undefined;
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

  private async takeFromInbox(incoming: IncomingPayload, asked: Delivery): Promise<void> {
    const delivery = { ...asked, ...deliveryOf(incoming) };
    const admitted = await this.admission.admit(incoming.plaintext ?? incoming.payload, delivery);
    if (!admitted) return;
    // A large group's messages are notified when they come on the group's own topic.
    const isLargeGroup = this.conversations.getConversationById(admitted.record.groupId)?.groupCategory === GroupCategory.large;
    await this.takeIn(admitted, !!delivery.envelope || !isLargeGroup);
  }

  private async takeFromGroup(payload: object, delivery: Delivery): Promise<void> {
    const admitted = await this.admission.admit(payload, delivery);
    if (admitted) await this.takeIn(admitted);
  }

  private async takeIn(admitted: Admitted, notify = true): Promise<void> {
    await this.inbox.processInboxPayload(admitted, notify);
    const { record, stored } = admitted;
    if (changeKindOf(record) === 'chatDeletion') this.order.forget(record.conversationRefId, record.modifyAt);
    if (stored && record.contentType === MessageContentType.note && changeKindOf(record) === 'message')
      await this.outgoing.joinNote(record);
  }

  private takeEvent(event: EventPayload, isForThisDevice: boolean): Promise<void> {
    if (isForThisDevice) this.userEvents$.next(event);
    return this.events.processEventPayload(event);
  }
}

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
import { Turns } from '../events/turns';
import { MissedMessages } from './missed-messages';
import { PhonePayloads } from './phone-payloads';
import { MessageInfoService } from '../receipts/message-info.service';
import { isAckPayload } from '../receipts/receipt-rules';
import { Admission, type Admitted, type Road } from '../incoming/admission';
import { InboxProcessor } from '../incoming/inbox-processor';
import { OutgoingMessages } from '../outgoing/outgoing-messages';
import { changeKindOf } from '../incoming/rules/change-rights';
import { KeyedQueue } from '../keyed-queue';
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
  private readonly turns = inject(Turns);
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
  /** Anybody can make up thousands of senders, so the back end is asked about one at a time of those that are not listed. */
  private readonly strangers = new KeyedQueue();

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
  private independentIdOf(incoming: IncomingPayload): string | undefined {
    const record = recordIn(incoming);
    if (!record?.sequenceId || record.threadId || record.contentType === MessageContentType.reaction) return undefined;
    const { quoteType, deleteChat } = quoteOf(record);
    if (deleteChat || quoteType === QuoteType.edited || quoteType === QuoteType.deleted) return undefined;
    const isListed = this.conversations.isExistById(this.conversationIdOf(record, incoming));
    return isListed && !this.mustWait(incoming, record) ? record.messageId : undefined;
  }

  private isHeldUp(incoming: IncomingPayload): boolean {
    const { topic, payload } = incoming;
    if (topic.endsWith('/events')) return isEvent(payload) && !!subjectOf(payload);
    const record = recordIn(incoming);
    return !!this.busyAmongDeleted(incoming, record) || this.mustWait(incoming, record);
  }

  private dispatchInTurn(incoming: IncomingPayload): Promise<void> {
    const dispatch = () => this.dispatch(incoming);
    const record = recordIn(incoming);
    const busyId = this.busyAmongDeleted(incoming, record);
    if (busyId) return this.turns.followEvent(busyId, dispatch);
    const message = incoming.decrypt ? (incoming.payload as EncryptedInboxEnvelope) : record;
    if (!message || !this.mustWait(incoming, record)) return dispatch();

    const conversationId = this.conversationIdOf(message, incoming);
    const isKnown = () => this.users.hasInUserState(message.from) && this.conversations.isExistById(conversationId);
    const take = () => (isKnown() ? dispatch() : this.strangers.run('', dispatch));
    const taking = this.turns.takeMessage(conversationId, authorOf(message), take);
    return this.mustAsk(incoming, record) ? this.missedMessages.watch(message as Partial<RelayJson>, taking) : taking;
  }

  /** For the back end, or for a payload before it. */
  private mustWait(incoming: IncomingPayload, record: RelayJson | undefined): boolean {
    const isBehind = !!record && this.turns.holdsUp(this.conversationIdOf(record, incoming), authorOf(record));
    return isBehind || this.mustAsk(incoming, record);
  }

  private mustAsk(incoming: IncomingPayload, record: RelayJson | undefined): boolean {
    return record ? !this.admission.knowsEnoughFor(record, roadOf(incoming)) : !!incoming.decrypt;
  }

  /** Of the conversations that go with all they hold, one in which something is still about to be stored. */
  private busyAmongDeleted(incoming: IncomingPayload, record: RelayJson | undefined): string | undefined {
    const own = record && quoteOf(record).deleteChat ? [this.conversationIdOf(record, incoming)] : [];
    return (record ? own : deletedConversationsOf(incoming.payload)).find((id) => this.turns.isBusy(id));
  }

  private conversationIdOf(message: RelayJson | EncryptedInboxEnvelope, incoming: IncomingPayload): string {
    return this.admission.conversationIdOf(message, roadOf(incoming).envelope);
  }

  private async dispatch({ topic, payload, plaintext, decrypt }: IncomingPayload): Promise<void> {
    if (!isJson(payload)) return;
    const { id, suffix } = splitMqttTopic(topic);
    const ownUserId = this.users.getCurrentUserId();
    switch (suffix) {
      case 'inbox':
        return id === ownUserId ? this.takeFromInbox({ topic, payload, plaintext: plaintext ?? (await decrypt?.()) }) : undefined;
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

  private async takeFromInbox(incoming: IncomingPayload): Promise<void> {
    const road = roadOf(incoming);
    const admitted = await this.admission.admit(incoming.plaintext ?? incoming.payload, road);
    if (!admitted) return;
    // A large group's messages are notified when they come on the group's own topic.
    const isLargeGroup = this.conversations.getConversationById(admitted.record.groupId)?.groupCategory === GroupCategory.large;
    await this.takeIn(admitted, !!road.envelope || !isLargeGroup);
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

/** A message that can be read already. */
function recordIn({ topic, payload, plaintext, decrypt }: IncomingPayload): RelayJson | undefined {
  return topic.endsWith('inbox') && !decrypt ? readRecord(plaintext ?? payload) : undefined;
}

function roadOf({ topic, payload, plaintext }: IncomingPayload): Road {
  const { id, suffix } = splitMqttTopic(topic);
  if (suffix === 'ginbox') return { topicGroupId: id };
  return plaintext === undefined ? {} : { envelope: payload as EncryptedInboxEnvelope };
}

/** One for each conversation in which a device writes, whatever is known of it here. */
function authorOf({ from, groupId, receivers }: RelayJson | EncryptedInboxEnvelope): string {
  return `${from} ${groupId || receivers?.[0]}`;
}

function deletedConversationsOf(payload: unknown): string[] {
  const ids = isJson(payload) ? payload['deletedConversations'] : undefined;
  return Array.isArray(ids) ? ids.filter(isId) : [];
}

function isEvent(payload: unknown): payload is EventPayload {
  return isJson(payload) && isJson(payload['data']);
}

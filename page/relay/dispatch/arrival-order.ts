import { inject, Injectable } from '@angular/core';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import {
  type EncryptedInboxEnvelope,
  type EventPayload,
  isJson,
  MessageContentType,
  quoteOf,
  QuoteType,
  type RelayJson,
  splitMqttTopic,
} from '@core/records';
import { UserState } from '@core/state/user-state';
import type { IncomingPayload } from '../encryption/inbox-queue';
import { subjectOf } from '../events/event-processor';
import { Turns } from '../events/turns';
import { Admission, type Road } from '../incoming/admission';
import { KeyedQueue } from '../keyed-queue';
import { isAckPayload } from '../receipts/receipt-rules';
import { isId, readRecord } from '../record-shape';
import { MissedMessages } from './missed-messages';

/** Whatever the back end must be asked about waits for the answer, with what belongs behind it. All else is taken in meanwhile. */
@Injectable({ providedIn: 'root' })
export class ArrivalOrder {
  private readonly users = inject(UserState);
  private readonly conversations = inject(ConversationListModel);
  private readonly admission = inject(Admission);
  private readonly turns = inject(Turns);
  private readonly missedMessages = inject(MissedMessages);

  /** Anybody can make up thousands of senders, so the back end is asked about one at a time. */
  private readonly strangers = new KeyedQueue();

  /** A new message that refers to no other, from a known sender into a listed conversation. */
  independentIdOf(incoming: IncomingPayload): string | undefined {
    const record = recordIn(incoming);
    if (!record?.sequenceId || record.threadId || record.contentType === MessageContentType.reaction) return undefined;
    const { quoteType, deleteChat } = quoteOf(record);
    if (deleteChat || quoteType === QuoteType.edited || quoteType === QuoteType.deleted) return undefined;
    const isListed = this.conversations.isExistById(this.conversationIdOf(record, incoming));
    return isListed && !this.mustWait(incoming, record) ? record.messageId : undefined;
  }

  isHeldUp(incoming: IncomingPayload): boolean {
    const { topic, payload } = incoming;
    if (topic.endsWith('/events')) return isEvent(payload) && !!subjectOf(payload);
    const record = recordIn(incoming);
    return !!this.busyAmongDeleted(incoming, record) || this.mustWait(incoming, record) || this.isStrangersReceipt(payload);
  }

  /** Does the job at once, or when it is the payload's turn. */
  take(incoming: IncomingPayload, job: () => Promise<void>): Promise<void> {
    const record = recordIn(incoming);
    const busyId = this.busyAmongDeleted(incoming, record);
    if (busyId) return this.turns.followEvent(busyId, job);
    const message = incoming.decrypt ? (incoming.payload as EncryptedInboxEnvelope) : record;
    if (!message && this.isStrangersReceipt(incoming.payload)) return this.strangers.run('', job);
    if (!message || !this.mustWait(incoming, record)) return job();

    const conversationId = this.conversationIdOf(message, incoming);
    const isKnown = () => this.users.hasInUserState(message.from) && this.conversations.isExistById(conversationId);
    const taking = this.turns.takeMessage(conversationId, authorOf(message), () =>
      isKnown() ? job() : this.strangers.run('', job),
    );
    return this.mustAsk(incoming, record) ? this.missedMessages.watch(message, taking) : taking;
  }

  /** For the back end, or for a payload before it. */
  private mustWait(incoming: IncomingPayload, record: RelayJson | undefined): boolean {
    const isBehind = !!record && this.turns.holdsUp(this.conversationIdOf(record, incoming), authorOf(record));
    return isBehind || this.mustAsk(incoming, record);
  }

  private mustAsk(incoming: IncomingPayload, record: RelayJson | undefined): boolean {
    return record ? !this.admission.knowsEnoughFor(record, roadOf(incoming)) : !!incoming.decrypt;
  }

  /** It may name people by their devices alone. */
  private isStrangersReceipt(payload: unknown): boolean {
    if (!isAckPayload(payload)) return false;
    const { from, fromLinkId, msgOriginator, msgOriginatorLinkId } = payload;
    const devices = [fromLinkId ? '' : from, msgOriginatorLinkId ? '' : msgOriginator];
    return devices.some((userId) => userId && !this.users.hasInUserState(userId));
  }

  /**
   * Of the conversations that go with all they hold, one in which something is still about to be stored. Only who is known to have
   * the right can make the others there wait.
   */
  private busyAmongDeleted(incoming: IncomingPayload, record: RelayJson | undefined): string | undefined {
    const isWipe = record && quoteOf(record).deleteChat && !this.mustAsk(incoming, record);
    const deleted = isWipe ? [this.conversationIdOf(record, incoming)] : deletedConversationsOf(incoming);
    return deleted.find((id) => this.turns.isBusy(id));
  }

  private conversationIdOf(message: RelayJson | EncryptedInboxEnvelope, incoming: IncomingPayload): string {
    return this.admission.conversationIdOf(message, roadOf(incoming).envelope);
  }
}

export function isEvent(payload: unknown): payload is EventPayload {
  return isJson(payload) && isJson(payload['data']);
}

export function roadOf({ topic, payload, plaintext }: IncomingPayload): Road {
  const { id, suffix } = splitMqttTopic(topic);
  if (suffix === 'ginbox') return { topicGroupId: id };
  return plaintext === undefined ? {} : { envelope: payload as EncryptedInboxEnvelope };
}

/** A message that can be read already. */
function recordIn({ topic, payload, plaintext, decrypt }: IncomingPayload): RelayJson | undefined {
  return topic.endsWith('inbox') && !decrypt ? readRecord(plaintext ?? payload) : undefined;
}

/** One for each conversation in which a device writes, whatever is known of it here. */
function authorOf({ from, groupId, receivers }: RelayJson | EncryptedInboxEnvelope): string {
  return `${from} ${groupId || receivers?.[0]}`;
}

/** As the phone tells them. */
function deletedConversationsOf({ topic, payload }: IncomingPayload): string[] {
  const ids = topic.endsWith('downstream') && isJson(payload) ? payload['deletedConversations'] : undefined;
  return Array.isArray(ids) ? ids.filter(isId) : [];
}

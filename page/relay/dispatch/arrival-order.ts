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
import { type IncomingPayload, lineOf, type PutBy } from '../encryption/inbox-queue';
import { type Asker, LookUps } from '../encryption/look-ups';
import { subjectOf } from '../events/event-processor';
import { EventTurns } from '../events/turns';
import { Admission, type Place, type Road } from '../incoming/admission';
import { KeyedQueue } from '../keyed-queue';
import { isId, readRecord } from '../record-shape';
import { MissedMessages } from './missed-messages';

/** Does what has to be done for a payload. Whatever it has to ask goes through the road's asker, and so holds up nothing else. */
export type Job = (road: Road & { asker: Asker }) => Promise<void>;

/**
 * What arrives waits only for events about its conversation, and behind what the same device has written there. It never waits
 * for an answer that somebody else needs.
 */
@Injectable({ providedIn: 'root' })
export class ArrivalOrder {
  private readonly conversations = inject(ConversationListModel);
  private readonly admission = inject(Admission);
  private readonly events = inject(EventTurns);
  private readonly missedMessages = inject(MissedMessages);
  private readonly lookUps = inject(LookUps);

  /** What waits, and what stands behind it. */
  private readonly lines = new KeyedQueue();
  /** Of the messages that wait. */
  private readonly places = new Map<Place, () => void>();

  /** A new message that refers to no other, into a listed conversation. */
  independentIdOf(incoming: IncomingPayload): string | undefined {
    const record = recordIn(incoming);
    if (!record?.sequenceId || record.threadId || record.contentType === MessageContentType.reaction) return undefined;
    const { quoteType, deleteChat } = quoteOf(record);
    if (deleteChat || quoteType === QuoteType.edited || quoteType === QuoteType.deleted) return undefined;
    const conversationId = this.conversationIdOf(record, incoming);
    const isFree = !this.events.isBusy(conversationId) && !this.lines.isBusy(lineOf(record, incoming.plaintext !== undefined));
    return isFree && this.conversations.isExistById(conversationId) ? record.messageId : undefined;
  }

  /** Does the job at once, or when it is the payload's turn. */
  take(incoming: IncomingPayload, job: Job, putBy: PutBy): Promise<void> {
    const { topic, payload } = incoming;
    const message = incoming.decrypt ? (payload as EncryptedInboxEnvelope) : recordIn(incoming);
    if (message) return this.takeMessage(message, incoming, job, putBy);

    if (topic.endsWith('/events') && isEvent(payload) && subjectOf(payload)) putBy();
    const deleted = deletedConversationsOf(incoming);
    for (const id of deleted) this.forget(id);
    const start = () => job({ asker: this.lookUps.asker('', putBy) });
    const busyId = deleted.find((id) => this.events.isBusy(id));
    if (!busyId) return start();
    putBy();
    return this.events.run(busyId, start);
  }

  /** What still waits there goes with the conversation, or with what was written in it until then. */
  forget(conversationId: string, upTo = Number.MAX_SAFE_INTEGER): void {
    for (const [place, putBy] of this.places) {
      if (place.conversationId !== conversationId) continue;
      place.deletedUpTo = Math.max(upTo, place.deletedUpTo ?? 0);
      putBy();
    }
  }

  private takeMessage(
    message: RelayJson | EncryptedInboxEnvelope,
    incoming: IncomingPayload,
    job: Job,
    putBy: PutBy,
  ): Promise<void> {
    // Of a device that is not known yet, the chat with the person whose it is said to be.
    const conversationId = this.conversationIdOf(message, incoming) || (message.fromLinkId ?? '');
    const line = lineOf(message, incoming.plaintext !== undefined);
    const place: Place = { conversationId, ...incoming.place };
    const settlePlace = () => (place.author ??= this.admission.authorOf(message));

    const wait = () => {
      putBy(place.author && place);
      if (this.places.has(place)) return;
      this.places.set(place, () => putBy(place));
      const taking = this.lines.run(line, () => work).finally(() => this.places.delete(place));
      this.missedMessages.watch(message, taking).catch(() => undefined);
    };
    const asker = this.lookUps.asker(message.fromLinkId ?? '', wait);
    const start = () => {
      settlePlace();
      return job({ asker, place });
    };

    const isBehindEvent = this.events.isBusy(conversationId);
    const isBehind = isBehindEvent || this.lines.isBusy(line);
    if (!isBehindEvent) settlePlace();
    const before = [this.events.idle(conversationId).then(settlePlace), this.lines.idle(line)];
    const work: Promise<void> = isBehind ? Promise.all(before).then(start) : start();
    if (isBehind || incoming.decrypt) wait();
    return work;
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

/** As the phone tells them. */
function deletedConversationsOf({ topic, payload }: IncomingPayload): string[] {
  const ids = topic.endsWith('downstream') && isJson(payload) ? payload['deletedConversations'] : undefined;
  return Array.isArray(ids) ? ids.filter(isId) : [];
}

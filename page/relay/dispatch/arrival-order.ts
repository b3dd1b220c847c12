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
import type { IncomingPayload, Postpone } from '../encryption/inbox-queue';
import { type Asker, LookUps } from '../encryption/look-ups';
import { subjectOf } from '../events/event-processor';
import { EventQueue } from '../event-queue';
import { Admission, type ArrivalContext, type Delivery, Unproven } from '../incoming/admission';
import { KeyedQueue } from '../keyed-queue';
import { isId, readRecord } from '../record-shape';
import { untilThereIsRoom } from '../retry';
import { MissedMessages } from './missed-messages';

/** Does what has to be done for a payload. Whatever it has to ask goes through the delivery's asker, and so holds up nothing else. */
export type Job = (incoming: IncomingPayload, delivery: Delivery & { asker: Asker }) => Promise<void>;

type Message = RelayJson | EncryptedInboxEnvelope;

/**
 * What arrives waits only for events about its conversation, and behind what the same device has written there. It never waits
 * for an answer that somebody else needs.
 */
@Injectable({ providedIn: 'root' })
export class ArrivalOrder {
  private readonly conversations = inject(ConversationListModel);
  private readonly admission = inject(Admission);
  private readonly events = inject(EventQueue);
  private readonly missedMessages = inject(MissedMessages);
  private readonly lookUps = inject(LookUps);

  /** The messages that wait, and those behind them, by device and conversation. */
  private readonly waiting = new KeyedQueue();
  /** Of the messages in hand. */
  private readonly contexts = new Map<ArrivalContext, Postpone>();

  /** A new message into a listed conversation. Of others it may name its thread's root, without which it is stored as well. */
  independentIdOf(incoming: IncomingPayload): string | undefined {
    const record = recordIn(incoming);
    if (!record?.sequenceId || record.contentType === MessageContentType.reaction) return undefined;
    const { quoteType, deleteChat } = quoteOf(record);
    if (deleteChat || quoteType === QuoteType.edited || quoteType === QuoteType.deleted) return undefined;
    const { conversationId } = this.contextOf(record, incoming);
    return this.isFree(conversationId, writerOf(record, incoming)) && this.conversations.isExistById(conversationId)
      ? record.messageId
      : undefined;
  }

  /** Does the job at once, or when it is the payload's turn. */
  take(incoming: IncomingPayload, job: Job, postpone: Postpone): Promise<void> {
    const message = incoming.decrypt ? (incoming.payload as EncryptedInboxEnvelope) : recordIn(incoming);
    const patientJob: Job = (readable, delivery) =>
      untilThereIsRoom(
        () => job(readable, delivery),
        () => delivery.asker.waits(),
      );
    return message ? this.takeMessage(message, incoming, patientJob, postpone) : this.takeOther(incoming, patientJob, postpone);
  }

  /** What still waits there goes with the conversation, or with what was written in it until then. */
  forget(conversationId: string, upTo = Number.MAX_SAFE_INTEGER): void {
    for (const [context, postpone] of this.contexts) {
      if (context.conversationId !== conversationId) continue;
      context.deletedUpTo = Math.max(upTo, context.deletedUpTo ?? 0);
      postpone(context);
    }
  }

  private async takeMessage(message: Message, incoming: IncomingPayload, job: Job, postpone: Postpone): Promise<void> {
    const context = this.contextOf(message, incoming);
    const writer = writerOf(message, incoming);
    let noted: Promise<void> | undefined;
    const wait = () => (noted ??= this.noteWait(message, context, postpone));
    let taking: Promise<void>;
    const asker = this.lookUps.asker(message.fromLinkId ?? '', () => {
      // What its writer writes next stays behind it.
      if (!noted) void this.waiting.run(writer, () => taking);
      return wait();
    });
    try {
      if (incoming.decrypt) void wait();
      // One that can never be read stands before nobody.
      const plaintext = incoming.decrypt ? await incoming.decrypt() : incoming.plaintext;
      const start = () => job({ ...incoming, plaintext }, { asker, context });
      const isNext = !noted && this.isFree(context.conversationId, writer);
      if (!isNext) void wait();
      taking = isNext ? start() : this.waiting.run(writer, () => wait().then(start));
      await taking;
    } catch (error) {
      // The phone is asked for it by its context.
      await noted;
      if (!(error instanceof Unproven)) throw error;
      await this.missedMessages.fetch(message, { ...context, members: error.members ?? context.members });
    } finally {
      this.contexts.delete(context);
    }
  }

  /** From now on later messages are taken in before this one. So it takes along what counts now, and hears of what is deleted meanwhile. */
  private async noteWait(message: Message, context: ArrivalContext, postpone: Postpone): Promise<void> {
    this.contexts.set(context, postpone);
    postpone(context);
    const following = this.events
      .idle(context.conversationId)
      .then(() => (context.members ??= this.admission.membersOf(message)));
    if (context.lastArrival === undefined)
      Object.assign(context, await this.missedMessages.lastArrivalBefore(message, context.conversationId));
    await following;
    postpone(context);
  }

  /** An event, a receipt, or what the own phone says. */
  private takeOther(incoming: IncomingPayload, job: Job, postpone: Postpone): Promise<void> {
    const { topic, payload } = incoming;
    const subject = topic.endsWith('/events') && isEvent(payload) && subjectOf(payload);
    if (subject) postpone({ conversationId: subject });
    const deleted = deletedConversationsOf(incoming);
    for (const id of deleted) this.forget(id);
    const asker = this.lookUps.asker(topic.endsWith('downstream') ? undefined : '', () => postpone());
    const start = () => job(incoming, { asker });
    const busyId = deleted.find((id) => this.events.isBusy(id));
    if (!busyId) return start();
    postpone();
    return this.events.run(busyId, start);
  }

  private isFree(conversationId: string, writer: string): boolean {
    return !this.events.isBusy(conversationId) && !this.waiting.isBusy(writer);
  }

  private contextOf(message: Message, incoming: IncomingPayload): ArrivalContext {
    return { conversationId: this.admission.conversationIdOf(message, deliveryOf(incoming).envelope), ...incoming.context };
  }
}

export function isEvent(payload: unknown): payload is EventPayload {
  return isJson(payload) && isJson(payload['data']);
}

export function deliveryOf({ topic, payload, plaintext }: IncomingPayload): Delivery {
  const { id, suffix } = splitMqttTopic(topic);
  if (suffix === 'ginbox') return { topicGroupId: id };
  return plaintext === undefined ? {} : { envelope: payload as EncryptedInboxEnvelope };
}

/** A message that can be read already. */
function recordIn({ topic, payload, plaintext, decrypt }: IncomingPayload): RelayJson | undefined {
  return topic.endsWith('inbox') && !decrypt ? readRecord(plaintext ?? payload) : undefined;
}

/**
 * A device, in one conversation: what it writes there is taken in in its order. Anybody can write in anybody's name, so who has
 * proven it by a key is another writer.
 */
function writerOf({ from, groupId, receivers }: Message, { plaintext, decrypt }: IncomingPayload): string {
  return `${plaintext === undefined && !decrypt ? 'claimed' : 'proven'} ${from} ${groupId || receivers?.[0]}`;
}

/** As the phone tells them. */
function deletedConversationsOf({ topic, payload }: IncomingPayload): string[] {
  const ids = topic.endsWith('downstream') && isJson(payload) ? payload['deletedConversations'] : undefined;
  return Array.isArray(ids) ? ids.filter(isId) : [];
}

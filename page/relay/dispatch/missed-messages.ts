import { inject, Injectable } from '@angular/core';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import { LoggerService } from '@core/logging/logger.service';
import type { RelayJson } from '@core/records';
import { UserState } from '@core/state/user-state';
import { DbOperationService } from '@db/db-operation.service';
import { distinctUntilChanged, filter, firstValueFrom, takeUntil } from 'rxjs';
import { MqttConnectorService } from '../connection/mqtt-connector.service';
import { PingPongService } from '../connection/ping-pong.service';
import { SealedRows } from '../encryption/sealed-rows';
import { Admission } from '../incoming/admission';
import { InboxProcessor } from '../incoming/inbox-processor';
import { isId } from '../record-shape';
import { KeyedQueue } from '../keyed-queue';
import { MessageInfoService } from '../receipts/message-info.service';
import { HISTORY_PAGE_SIZE, historyQuery, SEARCHED_MESSAGES } from '../phone/history-query';
import { type HistoryAnswer, PhonePayloads } from './phone-payloads';

interface MissedMessage {
  readonly messageId: string;
  readonly conversationId: string;
  readonly isGroup: boolean;
  /** When the newest message was written that had come before; 0 when none had, or nobody knows. */
  readonly lastArrival: number;
}

const PREFIX = 'missed_';
/** No id of a conversation. */
const UNLISTED = '';

/**
 * What no key in use proves counts once the own phone has it: messages that could not be read here, or whose sender's device
 * has signed out or was never known. The phone was there when they came. What is forged, it does not hold.
 *
 * They lie beside the inbox journal until the phone has answered, so that one is written as the other goes.
 */
@Injectable({ providedIn: 'root' })
export class MissedMessages {
  private readonly rows = inject(SealedRows);
  private readonly users = inject(UserState);
  private readonly conversations = inject(ConversationListModel);
  private readonly db = inject(DbOperationService);
  private readonly connector = inject(MqttConnectorService);
  private readonly pingPong = inject(PingPongService);
  private readonly phone = inject(PhonePayloads);
  private readonly admission = inject(Admission);
  private readonly inbox = inject(InboxProcessor);
  private readonly messageInfoService = inject(MessageInfoService);
  private readonly logger = inject(LoggerService);

  /** By conversation id. */
  private readonly searches = new KeyedQueue();
  /** The `lastArrival` of messages that are waiting, by their ids. */
  private readonly lastArrivals = new Map<string, Promise<number>>();

  constructor() {
    this.admission.unproven$.subscribe((record) => void this.fetch(record));
  }

  /** Asks for what an earlier run did not get. */
  async resume(): Promise<void> {
    await this.rows.open();
    await this.rows.prepare((id) => id.startsWith(PREFIX));
    for (const conversationId of new Set(this.missed().map((message) => message.conversationId))) this.search(conversationId);
  }

  /** For one that may turn out to be missed only after others have been taken in: these didn't come before it. */
  async watch(message: Partial<RelayJson>, taking: Promise<void>): Promise<void> {
    const { messageId } = message;
    const conversationId = this.conversationIdOf(message);
    if (isId(messageId) && isId(conversationId) && !this.lastArrivals.has(messageId))
      this.lastArrivals.set(
        messageId,
        this.lastArrivalIn(conversationId).catch(() => 0),
      );
    await taking;
    this.lastArrivals.delete(messageId!);
  }

  /** For a record, or the envelope of one, as it came. What names neither itself nor its conversation is none. */
  async fetch(missed: Partial<RelayJson>): Promise<void> {
    const { messageId, groupId } = missed;
    const conversationId = this.conversationIdOf(missed);
    if (!isId(messageId) || !isId(conversationId)) return;

    await this.rows.open();
    if (this.rows.get(PREFIX + messageId)) return;
    const message: MissedMessage = { messageId, conversationId, isGroup: !!groupId, lastArrival: 0 };
    this.rows.put(PREFIX + messageId, message);
    try {
      const lastArrival = await (this.lastArrivals.get(messageId) ?? this.lastArrivalIn(conversationId));
      this.lastArrivals.delete(messageId);
      this.rows.put(PREFIX + messageId, { ...message, lastArrival });
    } catch (error) {
      this.logger.warn(`MissedMessages: no bound for the search in ${conversationId}`, error);
    }
    this.search(conversationId);
  }

  private conversationIdOf({ groupId, from, fromLinkId, receivers }: Partial<RelayJson>): string | undefined {
    const peerId = fromLinkId === this.users.getCurrentUserLinkId() ? receivers?.[0] : fromLinkId || from;
    return groupId || peerId;
  }

  /**
   * The table answers in order, so nothing that comes later is among the rows. What was written on this device says nothing of
   * how far the others' messages have come.
   */
  private async lastArrivalIn(conversationId: string): Promise<number> {
    const rows = await this.db.messageTable.getPaginatedMessages(conversationId);
    return rows.findLast(({ from }) => from !== this.users.getCurrentUserId())?.createAt ?? 0;
  }

  private missed(): MissedMessage[] {
    return this.rows.ids().flatMap((id) => (id.startsWith(PREFIX) ? (this.rows.get<MissedMessage>(id) ?? []) : []));
  }

  /** Anybody can make up thousands of conversations, so the phone is asked for one at a time of those that are not listed. */
  private search(conversationId: string): void {
    const search = () => this.searchIn(conversationId);
    const isListed = this.conversations.isExistById(conversationId);
    void this.searches.refresh(conversationId, isListed ? search : () => this.searches.run(UNLISTED, search));
  }

  private async searchIn(conversationId: string): Promise<void> {
    const messages = this.missed().filter((message) => message.conversationId === conversationId);
    try {
      if (messages.length > 0) await this.searchFor(messages);
      for (const { messageId } of messages) this.rows.remove(PREFIX + messageId);
      await this.rows.flush();
    } catch (error) {
      this.logger.error(`MissedMessages: the phone's copies for ${conversationId} could not be taken in`, error);
    }
  }

  /**
   * Page by page, from the newest message back to those that came before. Their senders tell their time, so there is an end in
   * any case.
   */
  private async searchFor(messages: MissedMessage[]): Promise<void> {
    const missing = new Set(messages.map(({ messageId }) => messageId));
    const lastArrival = Math.min(...messages.map((message) => message.lastArrival));
    let lastMessageId = '';
    for (let searched = 0; searched < SEARCHED_MESSAGES; searched += HISTORY_PAGE_SIZE) {
      const { payloads, itemCount, oldestId } = await this.ask(messages[0], lastMessageId);
      for (const copy of payloads.toReversed()) if (missing.delete(copy.messageId)) await this.take(copy);
      const oldestTime = payloads.at(-1)?.createAt ?? Infinity;
      if (missing.size === 0 || itemCount < HISTORY_PAGE_SIZE || oldestTime < lastArrival) return;
      lastMessageId = oldestId;
    }
  }

  /** A question to an absent phone may be lost, so it is put again whenever the phone is back, until there is an answer. */
  private ask({ conversationId, isGroup }: MissedMessage, lastMessageId: string): Promise<HistoryAnswer> {
    const query = historyQuery(conversationId, isGroup, lastMessageId);
    const answer = firstValueFrom(
      this.phone.messageResponsePayload$.pipe(filter(({ messageId }) => messageId === query.messageId)),
    );
    const returns$ = this.pingPong.isPongActive.pipe(distinctUntilChanged(), filter(Boolean), takeUntil(answer));
    returns$.subscribe(() => this.connector.publishToRelayUpstream(query));
    this.pingPong.sendPing('missed messages');
    return answer;
  }

  /** Like any message that comes now, but for who has read it already. */
  private async take(copy: RelayJson): Promise<void> {
    const admitted = await this.admission.admit(copy, { isPhoneCopy: true });
    if (!admitted) return;
    await this.messageInfoService.saveMsgStatusFromMessageResponsePayload([copy]);
    await this.inbox.processInboxPayload(admitted, !this.messageInfoService.isReadByMe(copy.messageId));
  }
}

import { inject, Injectable } from '@angular/core';
import { noteMissedMessage, settleMissedMessages } from '@core/device/stored-keys';
import { LoggerService } from '@core/logging/logger.service';
import type { RelayJson } from '@core/records';
import { UserState } from '@core/state/user-state';
import { DbOperationService } from '@db/db-operation.service';
import { filter, firstValueFrom } from 'rxjs';
import { MqttConnectorService } from '../connection/mqtt-connector.service';
import { Admission } from '../incoming/admission';
import { InboxProcessor } from '../incoming/inbox-processor';
import { isId } from '../record-shape';
import { KeyedQueue } from '../keyed-queue';
import { MessageInfoService } from '../receipts/message-info.service';
import { HISTORY_PAGE_SIZE, historyQuery, SEARCHED_MESSAGES } from '../phone/history-query';
import { type HistoryAnswer, PhonePayloads } from './phone-payloads';

interface Search {
  readonly conversationId: string;
  readonly isGroup: boolean;
  readonly messageIds: Set<string>;
  /** When the newest message was written that had come before; 0 when none had. */
  readonly lastArrival: Promise<number>;
}

/**
 * Fetches the phone's copy of what could not be read here, or not be proven: the sender's device may have signed out before this
 * one could ask whose it was. The phone was there when it came. What is forged, it does not hold.
 */
@Injectable({ providedIn: 'root' })
export class MissedMessages {
  private readonly users = inject(UserState);
  private readonly db = inject(DbOperationService);
  private readonly connector = inject(MqttConnectorService);
  private readonly phone = inject(PhonePayloads);
  private readonly admission = inject(Admission);
  private readonly inbox = inject(InboxProcessor);
  private readonly messageInfoService = inject(MessageInfoService);
  private readonly logger = inject(LoggerService);

  /** By conversation id; those that the phone has not been asked for yet. */
  private readonly waiting = new Map<string, Search>();
  private readonly queries = new KeyedQueue();

  constructor() {
    this.admission.unproven$.subscribe((record) => this.fetch(record));
  }

  /**
   * For a record, or the envelope of one, as it came. Until the phone has answered, the message counts as missed. What names
   * neither itself nor its conversation is none.
   */
  fetch({ messageId, groupId, from, fromLinkId, receivers }: Partial<RelayJson>): void {
    const peerId = fromLinkId === this.users.getCurrentUserLinkId() ? receivers?.[0] : fromLinkId || from;
    const conversationId = groupId || peerId;
    if (!isId(messageId) || !isId(conversationId)) return;

    const search = this.waiting.get(conversationId) ?? {
      ...{ conversationId, isGroup: !!groupId, messageIds: new Set() },
      lastArrival: this.lastArrivalIn(conversationId),
    };
    if (search.messageIds.has(messageId)) return;
    noteMissedMessage();
    search.messageIds.add(messageId);
    this.waiting.set(conversationId, search);
    void this.queries.refresh(conversationId, () => this.begin(conversationId));
  }

  /**
   * The table answers in order, so nothing that comes later is among the rows. What was written on this device says nothing of
   * how far the others' messages have come.
   */
  private async lastArrivalIn(conversationId: string): Promise<number> {
    const rows = await this.db.messageTable.getPaginatedMessages(conversationId);
    return rows.findLast(({ from }) => from !== this.users.getCurrentUserId())?.createAt ?? 0;
  }

  private async begin(conversationId: string): Promise<void> {
    const search = this.waiting.get(conversationId)!;
    this.waiting.delete(conversationId);
    const { size } = search.messageIds;
    try {
      await this.search(search);
      settleMissedMessages(size);
    } catch (error) {
      this.logger.error(`MissedMessages: the phone's copies for ${conversationId} could not be taken in`, error);
    }
  }

  /**
   * Page by page, from the newest message back to those that came before. Their senders tell their time, so there is an end in
   * any case.
   */
  private async search(search: Search): Promise<void> {
    const { messageIds, lastArrival } = search;
    let lastMessageId = '';
    for (let searched = 0; searched < SEARCHED_MESSAGES; searched += HISTORY_PAGE_SIZE) {
      const { payloads, itemCount } = await this.ask(search, lastMessageId);
      for (const copy of payloads.toReversed()) if (messageIds.delete(copy.messageId)) await this.take(copy);
      const oldest = payloads.at(-1);
      if (messageIds.size === 0 || itemCount < HISTORY_PAGE_SIZE || !oldest || oldest.createAt < (await lastArrival)) return;
      lastMessageId = oldest.messageId;
    }
  }

  private ask({ conversationId, isGroup }: Search, lastMessageId: string): Promise<HistoryAnswer> {
    const query = historyQuery(conversationId, isGroup, lastMessageId);
    const answer = this.phone.messageResponsePayload$.pipe(filter(({ messageId }) => messageId === query.messageId));
    this.connector.publishToRelayUpstream(query);
    return firstValueFrom(answer);
  }

  /** Like any message that comes now, but for who has read it already. */
  private async take(copy: RelayJson): Promise<void> {
    const admitted = await this.admission.admit(copy, { isPhoneCopy: true });
    if (!admitted) return;
    await this.messageInfoService.saveMsgStatusFromMessageResponsePayload([copy]);
    await this.inbox.processInboxPayload(admitted, !this.messageInfoService.isReadByMe(copy.messageId));
  }
}

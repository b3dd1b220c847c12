import { inject, Injectable } from '@angular/core';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import { LoggerService } from '@core/logging/logger.service';
import {
  type EncryptedInboxEnvelope,
  MessageContentType,
  type PhoneConversation,
  placedSequenceId,
  QueryType,
  type RelayJson,
  RelayMessageType,
  type RelayPayload,
  standsAfter,
} from '@core/records';
import { UserState } from '@core/state/user-state';
import { DbOperationService } from '@db/db-operation.service';
import { distinctUntilChanged, EMPTY, expand, filter, firstValueFrom, type Observable, switchMap, takeUntil, timer } from 'rxjs';
import { MqttConnectorService, type UpstreamMessage } from '../connection/mqtt-connector.service';
import { PingPongService } from '../connection/ping-pong.service';
import { ConversationService } from '../conversations/conversation.service';
import { GroupEventHandler } from '../events/group-event-handler';
import { InboxJournal } from '../encryption/inbox-journal';
import { type Asker, LookUps } from '../encryption/look-ups';
import { SealedRows } from '../encryption/sealed-rows';
import { Admission, type ArrivalContext, type LastArrival } from '../incoming/admission';
import { InboxProcessor } from '../incoming/inbox-processor';
import { updateMessageAfterSyncFromMobile } from '../incoming/stored-form';
import { isId } from '../record-shape';
import { KeyedQueue } from '../keyed-queue';
import { untilThereIsRoom } from '../retry';
import { MessageInfoService } from '../receipts/message-info.service';
import { HISTORY_PAGE_SIZE, historyQuery, SEARCHED_MESSAGES } from '../phone/history-query';
import { type HistoryAnswer, PhonePayloads } from './phone-payloads';

/** With what counted when it came: by the time of the phone's answer its writer may have left. */
interface MissedMessage extends ArrivalContext {
  /** `ANY` stands for all that the phone has and this device doesn't. */
  readonly messageId: string;
  readonly isGroup: boolean;
  /** Higher than all that its writer had seen. */
  readonly sequenceId?: number;
}

const PREFIX = 'missed_';
/** No id of a message. */
const ANY = '';
/** No id of a conversation. */
const UNLISTED = '';
/** Of each conversation, and of all that are not listed. Anybody can make up more, which then share a row. */
const MOST_ROWS = 100;
/** Two who write at the same moment may stand in another order on the phone, so a place is looked for in the middle of a page. */
const HALF_A_PAGE = HISTORY_PAGE_SIZE >> 1;
/** In search of one message. */
const MOST_PAGES = SEARCHED_MESSAGES / HISTORY_PAGE_SIZE;
/** Of the phone, for each page of a search in vain: anybody can have it asked. */
const REST_MS = 5000;

/**
 * What no key in use proves counts once the own phone has it: messages that could not be read here, or whose sender's device
 * has signed out or was never known. The phone was there when they came. What is forged, it does not hold.
 *
 * They lie beside the inbox journal until the phone has answered, so that one is written as the other goes.
 */
@Injectable({ providedIn: 'root' })
export class MissedMessages {
  private readonly rows = inject(SealedRows);
  private readonly journal = inject(InboxJournal);
  private readonly lookUps = inject(LookUps);
  private readonly users = inject(UserState);
  private readonly conversations = inject(ConversationListModel);
  private readonly db = inject(DbOperationService);
  private readonly conversationService = inject(ConversationService);
  private readonly connector = inject(MqttConnectorService);
  private readonly pingPong = inject(PingPongService);
  private readonly phone = inject(PhonePayloads);
  private readonly admission = inject(Admission);
  private readonly inbox = inject(InboxProcessor);
  private readonly messageInfoService = inject(MessageInfoService);
  private readonly logger = inject(LoggerService);

  /** By conversation id. */
  private readonly searches = new KeyedQueue();
  /** The ids of what a search has gone through in vain, down to the beginning. The next one stops there, unless it is for one of them. */
  private readonly seen = new Set<string>();

  constructor() {
    inject(GroupEventHandler).enteredLargeGroup$.subscribe((entry) => this.fetchSince(entry.groupId, true, entry.lastArrival));
  }

  /** Asks for what an earlier run did not get. */
  async resume(): Promise<void> {
    await this.rows.open();
    await this.rows.prepare((id) => id.startsWith(PREFIX));
    for (const conversationId of new Set(this.missed().map(([, message]) => message.conversationId))) this.search(conversationId);
  }

  /**
   * For a record, or the envelope of one, as it came. Resolves when it is noted. What names neither itself nor its conversation is
   * none.
   */
  async fetch(missed: RelayJson | EncryptedInboxEnvelope, context?: ArrivalContext): Promise<void> {
    const { messageId, groupId, sequenceId } = missed;
    const conversationId = context?.conversationId ?? this.admission.conversationIdOf(missed);
    if (!isId(messageId) || !isId(conversationId)) return;
    const members = context?.members ?? this.admission.membersOf(missed);
    const last = context?.lastArrival === undefined ? await this.lastArrivalBefore(missed, conversationId) : {};
    await this.rows.open();
    const message = { ...context, ...last, messageId, conversationId, isGroup: !!groupId, sequenceId, members };
    if (this.rows.get(rowIdOf(message))) return;
    const listedId = this.listedIdOf(conversationId);
    const isOneOfMany =
      this.missed().filter(([, other]) => this.listedIdOf(other.conversationId) === listedId).length >= MOST_ROWS;
    const ofMany = { ...message, messageId: ANY, conversationId: listedId, lastOrderId: undefined, sequenceId: undefined };
    this.note(isOneOfMany ? ofMany : message);
  }

  /** For all that the phone has of the conversation since then and this device doesn't. It counts as new. */
  fetchSince(conversationId: string, isGroup: boolean, lastArrival: number): void {
    this.note({ messageId: ANY, conversationId, isGroup, lastArrival });
  }

  /**
   * Of the newest message that had come before. What changes an older one stands where that does. The table answers in order, so
   * nothing that comes later is among the rows.
   */
  async lastArrivalBefore({ messageId }: RelayJson | EncryptedInboxEnvelope, conversationId: string): Promise<LastArrival> {
    try {
      const [stored, rows] = await Promise.all([
        this.db.messageTable.getStoredById(messageId),
        this.db.messageTable.getPaginatedMessages(conversationId, null, HISTORY_PAGE_SIZE),
      ]);
      // Anybody can use the id of a message that lies elsewhere.
      const changed = stored?.conversationRefId === conversationId ? stored : undefined;
      // Nobody writes a whole page while older ones still come.
      const last = changed ?? rows.findLast((row) => this.hasArrived(row)) ?? rows.at(-HISTORY_PAGE_SIZE);
      return last ? { lastArrival: last.createAt, lastOrderId: last.orderId } : { lastArrival: 0, lastOrderId: '' };
    } catch (error) {
      this.logger.warn('MissedMessages: no bound for a search', error);
      return { lastArrival: 0 };
    }
  }

  /** What was written on this device, lines about events included, says nothing of how far the others' messages have come. */
  private hasArrived({ from }: RelayJson): boolean {
    return !!from && from !== this.users.getCurrentUserId();
  }

  private note(message: MissedMessage): void {
    const id = rowIdOf(message);
    const held = this.rows.get<MissedMessage>(id);
    const members = new Map([...(held?.members ?? []), ...(message.members ?? [])].map((member) => [member.linkId, member]));
    const lastArrival = Math.min(held?.lastArrival ?? Infinity, message.lastArrival ?? 0);
    this.rows.put(id, { ...message, members: [...members.values()], lastArrival });
    this.search(message.conversationId);
  }

  /** By row id. */
  private missed(): [string, MissedMessage][] {
    const ids = this.rows.ids().filter((id) => id.startsWith(PREFIX));
    return ids.flatMap((id) => {
      const message = this.rows.get<MissedMessage>(id);
      return message ? [[id, message]] : [];
    });
  }

  private listedIdOf(conversationId: string): string {
    return this.conversations.isExistById(conversationId) ? conversationId : UNLISTED;
  }

  /** Anybody can make up thousands of conversations, so the phone is asked for one at a time of those that are not listed. */
  private search(conversationId: string): void {
    const search = () => this.searchIn(conversationId);
    const isInTurn = conversationId !== UNLISTED && this.listedIdOf(conversationId) === UNLISTED;
    void this.searches.refresh(conversationId, isInTurn ? () => this.searches.run(UNLISTED, search) : search);
  }

  private async searchIn(conversationId: string): Promise<void> {
    const missed = this.missed().filter(([, message]) => message.conversationId === conversationId);
    if (missed.length === 0) return;
    try {
      await (conversationId === UNLISTED ? this.searchUnlisted() : this.searchFor(missed.map(([, message]) => message)));
      // Otherwise more has come meanwhile.
      for (const [id, message] of missed) if (this.rows.get(id) === message) this.rows.remove(id);
      await this.rows.flush();
    } catch (error) {
      this.logger.error(`MissedMessages: the phone's copies for ${conversationId} could not be taken in`, error);
    }
  }

  private async searchUnlisted(): Promise<void> {
    const query = { messageType: RelayMessageType.query, queryType: QueryType.conversation, messageId: crypto.randomUUID() };
    const { payloads } = await this.ask(query, this.phone.conversationResponsePayload$);
    const listed = Array.isArray(payloads) ? (payloads as PhoneConversation[]) : [];
    const unlisted = listed.filter((entry) => isId(entry?.id) && this.listedIdOf(entry.id) === UNLISTED);
    for (const { id, type } of unlisted) this.fetchSince(id, type === 'group', 0);
  }

  /**
   * Page by page, from the newest message back to those that came before. The phone's first answer comes behind all that the relay has
   * kept, so what came after a missing one is held here by then, and is skipped. Senders tell their time, so there is an end in any
   * case.
   */
  private async searchFor(messages: MissedMessage[]): Promise<void> {
    const isSeen = ({ messageId }: Pick<RelayJson, 'messageId'>) => this.seen.has(messageId);
    const isNewer = !messages.some((message) => message.messageId === ANY || isSeen(message));
    const copies: RelayJson[] = [];
    let missing = messages;
    let cursors = [''];
    // Each further one may stand on a page of its own.
    const most = MOST_PAGES + messages.length - 1;
    let pages = 0;
    while (pages < most) {
      const { payloads, itemCount, oldestId } = await this.pageBefore(cursors, messages[0]);
      copies.push(...payloads);
      const isFar = ++pages >= MOST_PAGES;
      missing = missing.filter((message) => !isSettledBy(payloads, message, isFar));
      if (missing.length === 0 || itemCount < HISTORY_PAGE_SIZE) break;
      const followers = await this.followersOf(missing, payloads.at(-1));
      if (followers.length === 0 && isNewer && payloads.some(isSeen)) break;
      cursors = [...followers, oldestId];
    }
    let settle!: () => void;
    this.journal.backlog$.next(new Promise((resolve) => (settle = resolve)));
    const hasNews = await this.takeAll(copies.toReversed(), messages, settle).finally(settle);
    if (hasNews) return;
    if (missing.length > 0) for (const { messageId } of copies) this.seen.add(messageId);
    void this.searches.run(messages[0].conversationId, () => firstValueFrom(timer(pages * REST_MS)));
  }

  /** Before the first of these messages that the phone knows: anybody can write to this device alone. */
  private async pageBefore([messageId, ...others]: string[], missed: MissedMessage): Promise<HistoryAnswer> {
    const query = historyQuery(missed.conversationId, missed.isGroup, messageId);
    const page = await this.ask(query, this.phone.messageResponsePayload$);
    return page.itemCount === 0 && others.length > 0 ? this.pageBefore(others, missed) : page;
  }

  /** The ids of what came soon after the newest missing one, the last first. None when the search has come as far, or nobody knows. */
  private async followersOf(missing: MissedMessage[], oldest: RelayJson | undefined): Promise<string[]> {
    const places = missing.map(({ lastOrderId }) => lastOrderId);
    if (!oldest || places.includes(undefined)) return [];
    const { conversationId } = missing[0];
    const place = `${conversationId}_${places.sort().at(-1)}`;
    const rows = await this.db.messageTable.getNewerPaginatedMessages(conversationId, place, SEARCHED_MESSAGES);
    // What an earlier search has found there may stand before it. That is from devices that nobody knows.
    const followers = rows.filter((row) => this.hasArrived(row) && this.users.hasInUserState(row.from)).slice(-HALF_A_PAGE);
    const [last] = followers;
    return last && standsAfter(oldest, last) ? followers.map(({ messageId }) => messageId) : [];
  }

  /**
   * Oldest first, or what is being read would move away under those that come above it. `waits` hears when somebody has to be looked up:
   * that may take as long as the back end is away. Answers whether anything was new here.
   */
  private async takeAll(copies: RelayJson[], messages: MissedMessage[], waits: () => void): Promise<boolean> {
    const { conversationId } = messages[0];
    let hasNews = false;
    for (const copy of copies) {
      const meant = messages.filter(({ messageId }) => messageId === copy.messageId || messageId === ANY);
      if (meant.length === 0) continue;
      const members = meant.flatMap(({ messageId, members = [] }) => (messageId === ANY ? this.writerOf(copy) : members));
      // Its chat may have been deleted before the phone heard of it. One that came after that stays, whenever it was written.
      const deletedUntil = meant.some(({ messageId }) => messageId === ANY)
        ? await this.db.messageTable.deletedUntil(conversationId)
        : 0;
      const deletedUpTo = Math.min(...meant.map((message) => (message.messageId ? (message.deletedUpTo ?? 0) : deletedUntil)));
      const context = { conversationId, members, deletedUpTo };
      const asker = this.lookUps.asker(copy.fromLinkId, waits);
      if (await untilThereIsRoom(() => this.take(copy, context, asker), waits)) hasNews = true;
    }
    return hasNews;
  }

  /** Who has left before this device knew the group is in no list of members, but the phone was there when they wrote. */
  private writerOf(copy: RelayJson): NonNullable<ArrivalContext['members']> {
    const standing = { isMember: true, isAdmin: false, mayPost: true, isOwnAccount: this.users.isMe(copy) };
    return copy.fromLinkId ? [{ linkId: copy.fromLinkId, ...standing }] : [];
  }

  /**
   * A question to an absent phone may be lost, even if that has said something else since. So it is put again until there is an
   * answer, for as long as the phone is there, but less and less often.
   */
  private ask<Answer extends RelayPayload>(query: UpstreamMessage, answers$: Observable<Answer>): Promise<Answer> {
    const answer = firstValueFrom(answers$.pipe(filter(({ messageId }) => messageId === query.messageId)));
    const pauseAfter = (_: unknown, times: number) => timer((times + 1) * this.pingPong.ttl);
    const attempts$ = this.pingPong.isPongActive.pipe(
      distinctUntilChanged(),
      switchMap((isThere) => (isThere ? timer(0).pipe(expand(pauseAfter)) : EMPTY)),
      takeUntil(answer),
    );
    attempts$.subscribe(() => {
      this.connector.publishToRelayUpstream(query);
      this.pingPong.sendPing('missed messages');
    });
    return answer;
  }

  /**
   * Like any message that comes now, but for who has read it already. Of a reaction nobody tells that, so it makes no noise. Answers
   * whether it is a new one.
   */
  private async take(copy: RelayJson, context: ArrivalContext, asker: Asker): Promise<boolean> {
    if (!copy.from) return this.placeLine(copy).then(() => false);
    const admitted = await this.admission.admit(copy, { isPhoneCopy: true, context, asker });
    if (!admitted) return false;
    await this.messageInfoService.saveMsgStatusFromMessageResponsePayload([copy]);
    const isReaction = copy.contentType === MessageContentType.reaction;
    await this.inbox.processInboxPayload(admitted, !isReaction && !this.messageInfoService.isReadByMe(copy.messageId));
    return !admitted.stored;
  }

  /** This device wrote it when it heard of the event, which may have been before the messages above it came. */
  private async placeLine(copy: RelayJson): Promise<void> {
    const { messageId } = copy;
    const line = await this.db.messageTable.getById(messageId);
    if (!line) return;
    const { orderId, sortingId } = updateMessageAfterSyncFromMobile(copy, line);
    const placed = await this.db.messageTable.updateFieldsInMessageDB({ messageId, orderId, sortingId });
    if (placed) await this.conversationService.constructLastMessageForConversation(placed, placed.conversationRefId);
  }
}

/**
 * It is there, or the page goes back to what had come before it. What was written without a line stands further up, behind all that
 * its writer had seen. But anybody can name a low sequence id, so that counts no more once the search `isFar` back.
 */
function isSettledBy(page: RelayJson[], message: MissedMessage, isFar: boolean): boolean {
  const { messageId, lastArrival, lastOrderId, sequenceId = Infinity } = message;
  if (page.some((copy) => copy.messageId === messageId)) return true;
  const oldest = page.at(-1);
  const last = { createAt: lastArrival, orderId: lastOrderId };
  return !!oldest && standsAfter(last, oldest) && (isFar || sequenceId > placedSequenceId(oldest));
}

/**
 * Anybody can use the id of somebody else's message before it comes, so a row also says where and in whose name its message was
 * written. `ANY` has one for each conversation.
 */
function rowIdOf({ messageId, conversationId, members = [] }: MissedMessage): string {
  const writers = messageId === ANY ? [] : members.map(({ linkId }) => linkId);
  return PREFIX + [messageId, conversationId, ...writers].join('_');
}

import { computed, DestroyRef, inject, Injectable, signal } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import type { Conversation } from '@core/conversations/conversation';
import { LoggerService } from '@core/logging/logger.service';
import { type RelayJson, standsAfter } from '@core/records';
import { DbOperationService } from '@db/db-operation.service';
import { MqttConnectorService } from '@relay/connection/mqtt-connector.service';
import { PingPongService } from '@relay/connection/ping-pong.service';
import { PayloadProcessorService } from '@relay/dispatch/payload-processor.service';
import { HISTORY_PAGE_SIZE, historyQuery, SEARCHED_MESSAGES } from '@relay/phone/history-query';
import type { HistoryAnswer } from '@relay/dispatch/phone-payloads';
import { KeyboardOwner } from '@ui/keyboard';
import { filter } from 'rxjs';
import { ChatThreadState } from '../chat-thread-state';
import { ColumnConversation } from '../column-conversation';
import { ColumnScroll } from '../window/column-scroll';
import { MessageWindow } from '../window/message-window';
import { HistoryIntake } from './history-intake';
import { isKnownToPhone, numberOfNonReactionMessageInPayload } from './history-rules';
import { MessagePaging } from './message-paging';

const ROWS_PER_LOOK = 500;
/** As long as the phone has for a pong. */
const ANSWER_WAIT_MS = 10_000;

interface Query {
  conversation: Conversation;
  /** The message held here from which it asks, unless the phone itself has named the place. */
  from?: RelayJson;
}

/**
 * Older messages from the phone, asked for by hand or on the way to one of them. The relay keeps a query for a phone that is
 * away: the wait ends by itself, and an answer that comes later is still taken.
 */
@Injectable()
export class PhoneHistory {
  private readonly state = inject(ChatThreadState);
  private readonly conversation = inject(ColumnConversation);
  private readonly window = inject(MessageWindow);
  private readonly scroll = inject(ColumnScroll);
  private readonly paging = inject(MessagePaging);
  private readonly intake = inject(HistoryIntake);
  private readonly messageTable = inject(DbOperationService).messageTable;
  private readonly mqttConnectorService = inject(MqttConnectorService);
  private readonly pingPongService = inject(PingPongService);
  private readonly keyboard = inject(KeyboardOwner);
  private readonly loggerService = inject(LoggerService);

  /** This column's unanswered ones, by their ids. */
  private readonly messageQueries = new Map<string, Query>();
  private readonly awaitedQueryId = signal<string | null>(null);
  private totalNonReactionMessageLoadedFromMobile = 0;
  /** A message that lies beyond the held history, and whoever waits for it. */
  private sought?: { messageId: string; settle: () => void };
  /** The message before which a page could not be read whole. The phone enciphers it anew, once. */
  private repeatedBefore?: string;
  private waitTimer?: ReturnType<typeof setTimeout>;

  readonly isPaginationFromMobileCallActive = computed(() => this.awaitedQueryId() !== null);
  /** The phone has said that it can't give what is older. */
  readonly isOnlyOnPhone = computed(
    () => this.state.isConversationColumn() && !!this.state.currentSelectedConversation().olderMessageNotFound,
  );
  readonly mayHaveMore = computed(
    () => this.state.isConversationColumn() && !this.state.currentSelectedConversation().oldestMsgSyncCompleted,
  );

  constructor() {
    inject(PayloadProcessorService)
      .messageResponsePayload$.pipe(takeUntilDestroyed())
      .subscribe((answer) => void this.takeAnswer(answer));
    this.intake.stored$
      .pipe(
        filter(({ conversationId }) => conversationId === this.state.conversationId()),
        takeUntilDestroyed(),
      )
      .subscribe(({ messages }) => void this.show(messages));
    inject(DestroyRef).onDestroy(() => this.reset());
  }

  reset(): void {
    clearTimeout(this.waitTimer);
    this.awaitedQueryId.set(null);
    this.repeatedBefore = undefined;
    this.sought?.settle();
    this.sought = undefined;
  }

  /** Asks for what lies before the oldest message on screen, until a page's worth has come or the phone has no more. */
  onLoadMessage(): void {
    this.askForOlderThan(this.window.messages().find(isKnownToPhone));
  }

  /**
   * Asks for all that lies between the held history and a message before it, stored or not. Gives the message once they join,
   * if they do and it is still wanted.
   */
  async fetchBackTo(messageId: string, isWanted: () => boolean): Promise<RelayJson | null> {
    const [isCurrent, isUntouched] = [this.state.sameSwitch(), this.keyboard.untouched()];
    const oldest = await this.oldestUnbroken();
    if (!isCurrent()) return null;
    this.sought?.settle();
    await new Promise<void>((settle) => {
      this.sought = { messageId, settle };
      this.askForOlderThan(oldest);
    });
    const message = await this.messageTable.getById(messageId);
    const isFound = message && !this.window.isCutOff(message);
    // Whoever has gone on in this column has chosen that place. Another one may move out of their sight.
    if (isFound && !isUntouched() && !this.state.isCurrentColumnDisabled()) this.scroll.claimPlace();
    if (isFound && isWanted()) return message;
    void this.paging.showNewlyStoredOlder();
    return null;
  }

  /**
   * The phone goes by a message's id, and whoever writes to this device can take that of an older one. So it is asked from a message
   * that it has named itself, where there is one.
   */
  private askForOlderThan(oldest: RelayJson | undefined): void {
    if (this.isPaginationFromMobileCallActive()) return;
    this.totalNonReactionMessageLoadedFromMobile = 0;
    const { phoneLastMessageObj: last } = this.state.currentSelectedConversation();
    const isFromPhone = !oldest || oldest.isSynced;
    this.askFrom(!isFromPhone && last && standsAfter(last, oldest) ? last : oldest);
  }

  private askFrom(message: RelayJson | undefined): void {
    this.publishQueryToLoadMessage(message?.messageId ?? '', message);
  }

  private async isWorthAskingFor(messageId: string): Promise<boolean> {
    const message = await this.messageTable.getById(messageId);
    return message ? this.window.isCutOff(message) : this.totalNonReactionMessageLoadedFromMobile < SEARCHED_MESSAGES;
  }

  /** Of those that the phone knows. It may lie far above the window. */
  private async oldestUnbroken(): Promise<RelayJson | undefined> {
    let oldest = this.window.messages().find(isKnownToPhone);
    let cursor = this.window.oldest()?.sortingId;
    while (cursor && !this.state.isOldestMsgLoadedFromDb()) {
      const rows = await this.messageTable.getPaginatedMessages(this.state.conversationId(), cursor, ROWS_PER_LOOK);
      const unbroken = rows.slice(rows.findLastIndex((row) => this.window.isCutOff(row)) + 1);
      oldest = unbroken.find(isKnownToPhone) ?? oldest;
      cursor = unbroken.length === ROWS_PER_LOOK ? rows[0].sortingId : undefined;
    }
    return oldest;
  }

  private publishQueryToLoadMessage(lastMessageId: string, from?: RelayJson): void {
    const conversation = this.state.currentSelectedConversation();
    const query = historyQuery(conversation.id, this.state.isGroup(), lastMessageId);
    this.messageQueries.set(query.messageId, { conversation, from });
    this.awaitedQueryId.set(query.messageId);
    this.waitTimer = setTimeout(() => this.reset(), ANSWER_WAIT_MS);
    this.pingPongService.sendPing('message query');
    this.mqttConnectorService.publishToRelayUpstream(query);
  }

  private async takeAnswer(answer: HistoryAnswer): Promise<void> {
    const { messageId: queryId = '', lastMessageId = '', responseStatus, payloads, itemCount, oldestId } = answer;
    const query = this.messageQueries.get(queryId);
    if (!query) return;
    const { conversation, from } = query;
    this.messageQueries.delete(queryId);
    if (queryId === this.awaitedQueryId()) clearTimeout(this.waitTimer);

    let hasMore = false;
    let stored: RelayJson[] = [];
    try {
      if (responseStatus === 'NOT_FOUND' || skipsLast(payloads, query)) {
        if (!lastMessageId) await this.conversation.remember({ olderMessageNotFound: true }, conversation);
        else if (queryId === this.awaitedQueryId()) return this.askFrom(this.nextToAskFrom(lastMessageId));
      } else {
        stored = await this.intake.storeMessageResponseInDB(conversation, answer);
        hasMore = itemCount >= HISTORY_PAGE_SIZE;
        if (!hasMore) await this.conversation.remember({ oldestMsgSyncCompleted: true }, conversation);
      }
    } catch (error) {
      this.loggerService.error(`ChatThread: history of ${conversation.id} was not stored`, error);
    }

    if (queryId !== this.awaitedQueryId()) return;
    // What was held already brings the person nothing.
    this.totalNonReactionMessageLoadedFromMobile += numberOfNonReactionMessageInPayload(stored);
    const isPageFull = this.totalNonReactionMessageLoadedFromMobile >= HISTORY_PAGE_SIZE;
    const wantsMore = this.sought ? await this.isWorthAskingFor(this.sought.messageId) : !isPageFull;
    if (payloads.length < itemCount && this.repeatedBefore !== lastMessageId) {
      this.repeatedBefore = lastMessageId;
      return this.publishQueryToLoadMessage(lastMessageId, from);
    }
    if (hasMore && wantsMore && oldestId) this.publishQueryToLoadMessage(oldestId);
    else this.reset();
  }

  /**
   * The phone says the same of its oldest message and of one that it doesn't know, since anybody can write to this device alone. So
   * it is asked from rows further and further on, and at last for its newest page.
   */
  private nextToAskFrom(messageId: string): RelayJson | undefined {
    const known = this.window.messages().filter(isKnownToPhone);
    const index = known.findIndex((message) => message.messageId === messageId);
    return known[2 * (index + 1)];
  }

  /** What is older than the window is paged in from the store, like any other page. */
  private async show(stored: RelayJson[]): Promise<void> {
    const isCurrent = this.state.sameSwitch();
    this.conversation.noteOwnMessages(stored);
    this.window.takeAside(stored);
    // The window soon moves to the message, and until then the reader stays where they are.
    if (this.sought) return;
    await this.paging.showNewlyStoredOlder();
    if (!isCurrent()) return;
    for (const message of stored) {
      if (this.window.placeOf(message) === 'inside') this.window.checkStateAndPushMessagesIntoChats(message);
    }
  }
}

/**
 * Whether the page lies before an older message of the same id. Then what was the phone's last one at the sign-in lies between, and is
 * missing.
 */
function skipsLast([newest]: RelayJson[], { from, conversation: { phoneLastMessageObj: last } }: Query): boolean {
  return !!from && !!last && !!newest && standsAfter(from, last) && standsAfter(last, newest);
}

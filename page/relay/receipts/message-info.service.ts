import { HttpClient } from '@angular/common/http';
import { inject, Injectable } from '@angular/core';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import { environment } from '@core/environment';
import { LoggerService } from '@core/logging/logger.service';
import {
  type AckAggregate,
  type AckPayload,
  isThreadReply,
  MessageContentType,
  MessageStatus,
  type MessageStatusRecord,
  type PendingReading,
  type PendingStatusReset,
  PendingTaskQuery,
  type PendingUnreadMark,
  placedSequenceId,
  quoteOf,
  QuoteType,
  type RelayJson,
  type Success,
} from '@core/records';
import { DataShareService } from '@core/state/data-share.service';
import { UserState } from '@core/state/user-state';
import { getParticipantsChunksList } from '@core/utils/lists';
import { DbOperationService } from '@db/db-operation.service';
import { firstValueFrom, Subject, Subscription } from 'rxjs';
import { CentrifugalService } from '../connection/centrifugal.service';
import type { Asker } from '../encryption/look-ups';
import { MqttConnectorService } from '../connection/mqtt-connector.service';
import { PendingTasks } from '../connection/pending-tasks';
import { OpenNotifications } from './open-notifications';
import { ReceiptIntake } from './receipt-intake';
import { ReceiptPublisher } from './receipt-publisher';
import { refOf } from './receipt-rules';
import { ReceiptStore } from './receipt-store';
import type { FirstUnread } from './unread-messages';
import { UnreadState } from './unread-state';

export type { MessageStatusChange } from './receipt-intake';
export type { UnreadCountChange } from './unread-state';

const NOBODY: ReadonlySet<string> = new Set();
const READ_CHUNK = 50;

/**
 * The front of all receipts: who has received and read each message, and what the user has not read yet. Questions are
 * answered from memory. A "key" is a conversation's id or a thread root's.
 */
@Injectable({ providedIn: 'root' })
export class MessageInfoService {
  private readonly http = inject(HttpClient);
  private readonly db = inject(DbOperationService);
  private readonly dataShareService = inject(DataShareService);
  private readonly conversations = inject(ConversationListModel);
  private readonly users = inject(UserState);
  private readonly loggerService = inject(LoggerService);
  private readonly centrifugalService = inject(CentrifugalService);
  private readonly store = inject(ReceiptStore);
  private readonly unread = inject(UnreadState);
  private readonly intake = inject(ReceiptIntake);
  private readonly publisher = inject(ReceiptPublisher);
  private readonly connector = inject(MqttConnectorService);
  private readonly pendingTasks = inject(PendingTasks);
  private readonly notifications = inject(OpenNotifications);

  readonly unreadCountChanges$ = this.unread.changes$.asObservable();
  readonly messageStatusChanges$ = this.intake.changes$.asObservable();
  /** The id of a message that was marked unread, here or on another own device. */
  readonly markAsUnReadChanges$ = new Subject<string>();

  /** Resolves once what the last run left unread is known. */
  unreadMessageStatusListPromise: Promise<void> = Promise.resolve();

  private subscriptions = new Subscription();

  /** Forgets the account's receipts. */
  init(): void {
    this.store.clear();
    this.unread.messages.clear();
  }

  /** Loads what is unread, and follows the stored messages and the acknowledgement channel. */
  subcriptions(): void {
    this.destroy();
    this.subscriptions = this.db.messageTable.onMessageDbChanges().subscribe((message) => this.followOrder(message));
    this.subscriptions.add(
      this.centrifugalService.ackAggregate$.subscribe(
        ({ aggregate, conversationId }) => void this.processMessageACK(aggregate, conversationId),
      ),
    );
    this.unreadMessageStatusListPromise = this.unread.restore();
  }

  destroy(): void {
    this.subscriptions.unsubscribe();
  }

  // What the others tell

  storeMessageInfoFromReadDeliveredPayload(receipt: AckPayload, asker?: Asker): Promise<void> {
    return this.intake.takeReceipt(receipt, asker);
  }

  /** Takes the back end's counts of one message; nothing known is lowered. */
  async processMessageACK(aggregate: AckAggregate, conversationId: string, message?: RelayJson | null): Promise<void> {
    if (typeof aggregate?.message_id === 'string') await this.intake.takeAggregate(aggregate, conversationId, message);
  }

  /** Asks the back end for the counts of these messages. A failed request rejects and changes nothing. */
  async saveMessageStatusFromService(
    body: { message_ids: string[]; group_id: string },
    conversationId: string,
    messages?: ReadonlyMap<string, RelayJson | undefined>,
  ): Promise<void> {
    const url = `${environment.apiBaseUrl}/v2/messaging/ack-count`;
    const { success } = await firstValueFrom(this.http.post<Success<AckAggregate[]>>(url, body));
    await Promise.all(success.map((counts) => this.processMessageACK(counts, conversationId, messages?.get(counts.message_id))));
  }

  /** Takes the `readUsers` and `deliveredUsers` of messages from the phone's history. */
  async saveMsgStatusFromMessageResponsePayload(messages: readonly RelayJson[]): Promise<void> {
    const { reaction, systemMessage } = MessageContentType;
    const acknowledged = messages.filter(
      ({ from, contentType }) => from && contentType !== reaction && contentType !== systemMessage,
    );
    await Promise.all(acknowledged.map((message) => this.intake.takeHistory(message)));
  }

  // The counts of a message

  /** Reads ahead what is stored of a message that may never be shown. */
  loadReceipts(messageId: string): Promise<void> {
    return this.store.update(messageId, () => undefined);
  }

  /** Loads a message's stored receipts, its pending or sent mark included; tells whether its counts are known. */
  hydrateAggregatedCounts(messageId: string): Promise<boolean> {
    this.store.keep(messageId);
    return this.store.update(messageId, (receipts) => receipts.isCounted);
  }

  getReadCountOfMessage(messageId: string): number {
    return this.store.peek(messageId)?.readCount ?? 0;
  }

  /** Those who received the message and have not read it. */
  getDeliveredCountOfMessage(messageId: string): number {
    return this.store.peek(messageId)?.deliveredCount ?? 0;
  }

  /** Link ids. */
  getReadUsersOfMessage(messageId: string): ReadonlySet<string> {
    return this.store.peek(messageId)?.readers ?? NOBODY;
  }

  getDeliveredUsersOfMessage(messageId: string): ReadonlySet<string> {
    return this.store.peek(messageId)?.receivers ?? NOBODY;
  }

  getMessageStatusLastUpdatedTime(messageId: string): Date | undefined {
    return this.store.peek(messageId)?.updatedAt;
  }

  insertIntoLoadedMessages(messageId: string): void {
    this.store.of(messageId).isLoaded = true;
  }

  isMessageLoaded(messageId: string): boolean {
    return !!this.store.peek(messageId)?.isLoaded;
  }

  // Own messages

  /** Stores and announces the mark. Once sent, a message is pending again only after its receipts were reset. */
  saveOwnMessageStatus(message: RelayJson, status: MessageStatus.pending | MessageStatus.sent): Promise<void> {
    return this.intake.markOwn(refOf(message), status);
  }

  /** For an own message that the relay has taken, but nobody else. */
  async markAsUnsent(message: RelayJson): Promise<void> {
    await this.store.reset(message.messageId);
    await this.saveOwnMessageStatus(message, MessageStatus.pending);
  }

  isMessagePending(messageId: string): boolean {
    return this.store.peek(messageId)?.ownStatus === MessageStatus.pending;
  }

  isMessageSent(messageId: string): boolean {
    return this.store.peek(messageId)?.ownStatus === MessageStatus.sent;
  }

  // What the user has not read

  /** Another person's message counts as unread, unless an own device has read it already. */
  receivedHere(message: RelayJson): Promise<void> {
    return this.intake.receivedHere(refOf(message));
  }

  /** With `inThreads`, the replies of all threads of a conversation. */
  getSelfUnreadMessages(key: string, inThreads = false): ReadonlySet<string> {
    return inThreads ? this.unread.messages.repliesIn(key) : this.unread.messages.under(key);
  }

  isSelfUnreadMessageExist(messageId: string, key: string): boolean {
    return this.unread.messages.under(key).has(messageId);
  }

  isReadByMe(messageId: string): boolean {
    return !!this.store.peek(messageId)?.isReadByMe;
  }

  /** Despite its name: the message is not known to be read, so its bubble is worth watching. */
  isCurrentUserLinkIdExistInReadUserSet(messageId: string, key: string): boolean {
    return this.isSelfUnreadMessageExist(messageId, key) || !this.isReadByMe(messageId);
  }

  /** A conversation's count includes its threads. */
  getUnreadCount(key: string): number {
    return this.unread.messages.count(key);
  }

  getUnreadCountInThreads(conversationId: string): number {
    return this.unread.messages.repliesIn(conversationId).size;
  }

  /** Of the conversation and its threads. */
  getFirstUnreadMessageOrderId(conversationId: string): FirstUnread {
    const { messages } = this.unread;
    return messages.first([...messages.under(conversationId), ...messages.repliesIn(conversationId)]);
  }

  /** Of a main line, or of one thread; on request only of what stands at this sequence id or after it. */
  getFirstUnreadMessageDividerId(key: string, exceptIds: readonly string[] = [], from = 0): FirstUnread {
    const { messages } = this.unread;
    const isMeant = (id: string) => !exceptIds.includes(id) && (messages.refOf(id)?.sequenceId ?? 0) >= from;
    return messages.first([...messages.under(key)].filter(isMeant));
  }

  emitUnreadCountChange(key: string, isThread = false): void {
    this.unread.announce(key, isThread);
  }

  // What this device tells

  /** Whether this device acknowledges the message: another person's, in a conversation that the user is still in. */
  shouldPublishAckStatus(message: RelayJson): boolean {
    if (!message.from || this.users.isMe(message)) return false;
    return !message.groupId || this.conversations.isUserInGroup(message.groupId, this.intake.me.userId);
  }

  publishMessageDeliveredStatus(message: RelayJson): void {
    if (this.shouldPublishAckStatus(message)) this.publisher.publishDelivered(message, this.intake.me);
  }

  /** The message counts as read at once. With `storeOnly` nobody is told. Rejects when the receipt can't be written down. */
  async publishMessageReadAck(message: RelayJson, storeOnly = false): Promise<void> {
    const receipts = storeOnly ? [] : this.publisher.readReceipts([message], this.intake.me);
    await this.pendingTasks.save(receipts, () => this.intake.readByMe(refOf(message), this.users.isMe(message), receipts));
    void this.pendingTasks.sendReceipts(receipts);
  }

  /** Reads everything in the conversation, its threads included. Never rejects. */
  markAsRead(conversationId: string): Promise<void> {
    this.readNotificationMessagesByConvId(conversationId, true);
    return this.readAll(this.unreadIdsOf(conversationId));
  }

  /** For messages that are about to be deleted on all own devices: their senders are told that they were read. */
  async reportAsRead(conversationId: string, test: (message: RelayJson) => boolean): Promise<void> {
    await this.unreadMessageStatusListPromise;
    for (const chunk of getParticipantsChunksList(this.unreadIdsOf(conversationId), READ_CHUNK)) {
      await this.publishRead((await this.storedAmong(chunk)).filter(test), 'nobody');
    }
  }

  markThreadAsRead(threadId: string): Promise<void> {
    this.readNotificationMessagesByThreadId(threadId);
    return this.readAll(this.unreadIdsOf(threadId));
  }

  /** For a stored task in the caller's hand. In chunks, so that thousands of messages leave the window usable. Never rejects. */
  finishReading(order: PendingReading): Promise<void> {
    return this.pendingTasks.carryOut(order, async () => {
      for (const chunk of getParticipantsChunksList(order.messageIds, READ_CHUNK)) {
        const messages = await this.storedAmong(chunk);
        const marks = messages.map((message) => this.intake.readByMe(refOf(message), this.users.isMe(message)));
        await Promise.all([...marks, this.publishRead(messages)]);
      }
    });
  }

  /** Closes the conversation's notifications. A reaction, which has no bubble to be seen, counts as read then. */
  readNotificationMessagesByConvId(conversationId: string, withReplies = false): void {
    this.readNotifications((message) => message.conversationRefId === conversationId && (withReplies || !isThreadReply(message)));
  }

  readNotificationMessagesByThreadId(threadId: string): void {
    this.readNotifications((message) => message.threadId === threadId);
  }

  /** The phone and the other desktops hear of it however the program ends. Never rejects. */
  async markAsUnreadEverywhere(message: RelayJson, threadId: string): Promise<void> {
    const { messageId, conversationRefId: conversationId } = message;
    const query = PendingTaskQuery.unreadMark;
    const mark = { messageId, conversationId, threadId, linkId: this.intake.me.linkId };
    const task = { id: `${messageId}_${query}`, query, mark } as const;
    // Where there is no room for it, they hear of it unless the program ends before.
    await this.pendingTasks.save([task]).catch(() => undefined);
    await this.markAsUnreadMessage(messageId, message);
    void this.tellOfUnreadMark(task);
  }

  /** For a stored task in the caller's hand. What has been read again since, or was never marked, stays as it is. Never rejects. */
  tellOfUnreadMark(task: PendingUnreadMark): Promise<void> {
    return this.pendingTasks.carryOut(task, async () => {
      await this.unreadMessageStatusListPromise;
      if (!this.unread.messages.refOf(task.mark.messageId)) return;
      if (!(await this.connector.publishUnreadMark(task.mark))) throw new Error('The relay has not confirmed it');
    });
  }

  /** On this device alone. `fallback` says where the message lies, should it not be stored here. */
  async markAsUnreadMessage(
    messageId: string,
    known?: RelayJson | null,
    fallback?: { conversationRefId?: string; threadId?: string },
  ): Promise<void> {
    const message = known ?? (await this.db.messageTable.getById(messageId));
    const ref = refOf(
      message ?? { messageId, conversationRefId: fallback?.conversationRefId ?? '', threadId: fallback?.threadId },
    );
    if (!messageId || !ref.conversationRefId) {
      return this.loggerService.info('MessageInfoService:: markAsUnreadMessage message does not exist in DB', messageId);
    }
    // One that is not held here is new to whoever has its conversation open.
    if (message) this.dataShareService.markAsUnreadPerConversationMap.set(ref.conversationRefId, messageId);
    // Told any later, a column that shows the message would have read it again.
    await this.intake.markUnread(ref, !!message && this.users.isMe(message), () => this.markAsUnReadChanges$.next(messageId));
  }

  // Resets

  /** An edit or a deletion starts the receipts anew. The task lets the next run finish a reset that was cut off. */
  resetFor(message: RelayJson): PendingStatusReset | undefined {
    const { quoteType } = quoteOf(message);
    if (quoteType !== QuoteType.edited && quoteType !== QuoteType.deleted) return undefined;
    return { id: `${message.messageId}_status_reset`, query: PendingTaskQuery.msgStatusReset, payload: message };
  }

  /** Answers whether the message was unread. */
  async resetMsgStatusForEditedAndDeletedMsg(message: RelayJson): Promise<boolean> {
    const task = this.resetFor(message);
    if (!task) return false;
    await this.pendingTasks.save([task]);
    return this.finishReset(task);
  }

  /** For a stored task in the caller's hand. Answers the same. */
  async finishReset(task: PendingStatusReset): Promise<boolean> {
    const message = task.payload;
    await this.store.reset(message.messageId);
    const wasUnread = this.unread.remove([message.messageId]).length > 0;
    this.intake.announce(refOf(message), MessageStatus.sent);
    await this.pendingTasks.finish([task]);
    return wasUnread;
  }

  /** Drops from memory the receipts whose rows were just deleted. */
  resetCacheOfMessageStatus(rows: MessageStatusRecord[]): void {
    for (const row of new Map(rows.map((each) => [each.messageId, each])).values()) {
      if (!this.store.peek(row.messageId)) continue;
      this.store.forget(row.messageId);
      this.intake.announce(refOf(row), MessageStatus.sent);
    }
  }

  /** Nobody is told that the messages were read. */
  async clearUnreadCount(conversationId: string): Promise<void> {
    await this.dropUnread(this.unreadIdsOf(conversationId));
  }

  /** After a deletion: whatever is not stored here stops being unread. */
  async dropUnreadStrays(conversationId: string): Promise<void> {
    await this.unreadMessageStatusListPromise;
    await this.storedAmong(this.unreadIdsOf(conversationId));
  }

  /** The messages stop being unread without becoming read. */
  async dropUnread(messageIds: string[]): Promise<void> {
    const { linkId } = this.intake.me;
    this.unread.remove(messageIds);
    await Promise.all(messageIds.map((messageId) => this.db.messageStatusTable.deleteById(`${messageId}_${linkId}`)));
  }

  /** For messages that have left the store together with their status rows. */
  forgetMessages(messageIds: readonly string[]): void {
    this.unread.remove(messageIds);
    for (const messageId of messageIds) {
      this.store.forget(messageId);
      this.notifications.close(messageId);
    }
  }

  /** The counts fall at once. The task lets the next run finish what was cut off. */
  private async readAll(messageIds: string[]): Promise<void> {
    if (messageIds.length === 0) return;
    this.unread.remove(messageIds);
    const query = PendingTaskQuery.reading;
    const order = { id: `${messageIds[0]}_${query}`, query, messageIds } as const;
    // Where there is no room for it, they are read all the same.
    await this.pendingTasks.save([order]).catch(() => undefined);
    await this.finishReading(order);
  }

  private readNotifications(test: (message: RelayJson) => boolean): void {
    const reactions = this.notifications
      .closeWhere(test)
      .filter(({ contentType }) => contentType === MessageContentType.reaction);
    void this.readAll(reactions.map(({ messageId }) => messageId));
  }

  private unreadIdsOf(key: string): string[] {
    return this.unread.messages.allOf(key).map(({ messageId }) => messageId);
  }

  /** Those that are not stored here stop being unread. */
  private async storedAmong(messageIds: string[]): Promise<RelayJson[]> {
    const messages = await Promise.all(messageIds.map((messageId) => this.db.messageTable.getById(messageId)));
    await this.dropUnread(messageIds.filter((_, index) => !messages[index]));
    return messages.filter((message) => !!message);
  }

  /** In a group that the user has left, nobody is told. */
  private publishRead(messages: RelayJson[], alsoTo?: 'nobody'): Promise<void> {
    const hasLeft = (id: string) => !!this.conversations.getConversationById(id)?.hasLeftGroup;
    return this.publisher.publishRead(
      messages.filter(({ conversationRefId }) => !hasLeft(conversationRefId)),
      this.intake.me,
      alsoTo,
    );
  }

  private followOrder(message: RelayJson): void {
    const ref = this.unread.messages.refOf(message.messageId);
    const sequenceId = placedSequenceId(message);
    if (ref && ref.sequenceId !== sequenceId) this.unread.add({ ...ref, sequenceId });
  }
}

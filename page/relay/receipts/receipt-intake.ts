import { inject, Injectable } from '@angular/core';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import { type AckAggregate, type AckPayload, MessageStatus, type PendingReceipt, type RelayJson, tryParse } from '@core/records';
import { DataShareService } from '@core/state/data-share.service';
import { UserState } from '@core/state/user-state';
import { DbOperationService } from '@db/db-operation.service';
import { Subject } from 'rxjs';
import { Directory } from '../directory';
import { LookUps } from '../encryption/look-ups';
import { OpenNotifications } from './open-notifications';
import { AUTHOR, FORMER_READER, type MessageRef, type MessageReceipts, statusRow } from './message-receipts';
import { type Identity, isCountedByBackEnd, refOf, refOfReceipt, receiptEffect } from './receipt-rules';
import { ReceiptStore } from './receipt-store';
import { UnreadState } from './unread-state';

/** Says that something about a message's status changed; what it is now comes from the counts. */
export interface MessageStatusChange {
  messageId: string;
  conversationRefId: string;
  status: MessageStatus;
  threadId: string | null;
}

/** Applies what becomes known of a message, from whichever side. Each promise resolves once the rows are written. */
@Injectable({ providedIn: 'root' })
export class ReceiptIntake {
  private readonly db = inject(DbOperationService);
  private readonly dataShareService = inject(DataShareService);
  private readonly users = inject(UserState);
  private readonly conversations = inject(ConversationListModel);
  private readonly directory = inject(Directory);
  private readonly lookUps = inject(LookUps);
  private readonly store = inject(ReceiptStore);
  private readonly unread = inject(UnreadState);
  private readonly notifications = inject(OpenNotifications);

  readonly changes$ = new Subject<MessageStatusChange>();

  get me(): Identity {
    return { userId: this.users.getCurrentUserId(), linkId: this.users.getCurrentUserLinkId() };
  }

  /** It may name people by their devices alone. */
  async takeReceipt(ack: AckPayload, asker = this.lookUps.asker('')): Promise<void> {
    const personOf = (userId: string) => userId && this.lookUps.linkIdOf(userId, asker);
    const receipt = {
      ...ack,
      fromLinkId: ack.fromLinkId || (await personOf(ack.from)),
      msgOriginatorLinkId: ack.msgOriginatorLinkId || (await personOf(ack.msgOriginator)),
    };
    const ref = refOfReceipt(receipt, this.me);
    switch (receiptEffect(receipt, this.me)) {
      case 'delivered':
        return this.addPerson(ref, receipt.fromLinkId, MessageStatus.delivered);
      case 'read':
        return this.addPerson(ref, receipt.fromLinkId, MessageStatus.read);
      case 'receivedHere':
        return this.receivedHere(ref);
      case 'readByMe':
        return this.readByMe(ref, receipt.msgOriginatorLinkId === this.me.linkId);
    }
  }

  async takeAggregate(aggregate: AckAggregate, conversationRefId: string, known?: RelayJson | null): Promise<void> {
    const message = known ?? (await this.db.messageTable.getById(aggregate.message_id));
    if (!message || !isCountedByBackEnd(message, this.conversations.getConversationById(conversationRefId))) return;
    const ref = refOf({ ...message, conversationRefId });
    await this.store.update(ref.messageId, async (receipts) => {
      const isNews = receipts.report(aggregate.read, aggregate.delivered);
      receipts.isLoaded = true;
      receipts.updatedAt = new Date();
      if (!isNews) return;
      this.announce(ref, receipts.readCount > 0 ? MessageStatus.read : MessageStatus.delivered);
      await this.store.write(receipts.countRows(ref));
    });
  }

  /** The lists of a message from the phone's history. Where this device knows itself whether the user has read it, that is newer. */
  async takeHistory(message: RelayJson): Promise<void> {
    const ref = refOf(message);
    const { linkId: ownLinkId } = this.me;
    const recipients = async (list: unknown) => (await this.linkIdsIn(list)).filter((linkId) => linkId !== message.fromLinkId);
    const [readers, receivers] = await Promise.all([recipients(message.readUsers), recipients(message.deliveredUsers)]);
    if (message.fromLinkId === ownLinkId) await this.markOwn(ref, MessageStatus.sent);
    await Promise.all([
      ...readers.map((id) => (id === ownLinkId ? this.readEarlier(ref) : this.addPerson(ref, id, MessageStatus.read))),
      ...receivers.filter((id) => id !== ownLinkId).map((id) => this.addPerson(ref, id, MessageStatus.delivered)),
    ]);
  }

  /** Makes another person's message unread, unless an own device has read it already. */
  receivedHere(ref: MessageRef): Promise<void> {
    return this.store.update(ref.messageId, async (receipts) => {
      if (receipts.isReadByMe || !receipts.addReceiver(this.me.linkId)) return;
      this.unread.add(ref);
      await this.commit(receipts, ref, this.me.linkId, MessageStatus.delivered);
    });
  }

  /**
   * The message stops being unread at once, so that nobody reports it as read a second time. The receipts that tell others of it are
   * stored in the same step.
   */
  async readByMe(named: MessageRef, isOwnMessage: boolean, toSend?: readonly PendingReceipt[]): Promise<void> {
    // The receipt for an own one-to-one message does not tell its conversation.
    const ref = this.unread.messages.refOf(named.messageId) ?? named;
    const { markAsUnreadPerConversationMap: marks } = this.dataShareService;
    if (marks.get(ref.conversationRefId) === ref.messageId) marks.delete(ref.conversationRefId);
    this.notifications.close(ref.messageId);
    this.store.of(ref.messageId).isReadByMe = true;
    this.unread.remove([ref.messageId]);

    await this.store.update(ref.messageId, async (receipts) => {
      // Again, since a change that was queued before this one may have made the message unread.
      receipts.isReadByMe = true;
      this.unread.remove([ref.messageId]);
      if (!isOwnMessage) {
        receipts.addReader(this.me.linkId);
        await this.commit(receipts, ref, this.me.linkId, MessageStatus.read, toSend);
      } else {
        const status = receipts.ownStatus ?? MessageStatus.sent;
        await this.store.write([statusRow(ref, this.me.linkId, status, AUTHOR)], toSend);
      }
    });
  }

  private async readEarlier(ref: MessageRef): Promise<void> {
    const isKnown = await this.store.update(ref.messageId, ({ isReadByMe }) => isReadByMe !== undefined);
    if (!isKnown) await this.readByMe(ref, false);
  }

  /** The user stays among the readers: no count falls. `whenUnread` is called at once, before the mark is written down. */
  markUnread(ref: MessageRef, isOwnMessage: boolean, whenUnread: () => void): Promise<void> {
    return this.store.update(ref.messageId, async (receipts) => {
      receipts.isReadByMe = false;
      this.unread.add(ref);
      whenUnread();
      const { linkId } = this.me;
      const count = isOwnMessage ? AUTHOR : receipts.readers.has(linkId) ? FORMER_READER : undefined;
      await this.store.write([statusRow(ref, linkId, MessageStatus.delivered, count)]);
    });
  }

  /** An own message's status, which only rises. */
  markOwn(ref: MessageRef, status: MessageStatus.pending | MessageStatus.sent): Promise<void> {
    return this.store.update(ref.messageId, async (receipts) => {
      if (receipts.ownStatus === MessageStatus.sent) return;
      receipts.ownStatus = status;
      this.announce(ref, status);
      await this.store.write([statusRow(ref, this.me.linkId, status, AUTHOR)]);
    });
  }

  announce({ messageId, conversationRefId, threadId }: MessageRef, status: MessageStatus): void {
    this.changes$.next({ messageId, conversationRefId, status, threadId });
  }

  private addPerson(ref: MessageRef, linkId: string, status: MessageStatus.delivered | MessageStatus.read): Promise<void> {
    return this.store.update(ref.messageId, async (receipts) => {
      const isNews = status === MessageStatus.read ? receipts.addReader(linkId) : receipts.addReceiver(linkId);
      if (isNews) await this.commit(receipts, ref, linkId, status);
    });
  }

  /** The person's row is enough: only the back end's counts tell of more people than the rows. */
  private commit(
    receipts: MessageReceipts,
    ref: MessageRef,
    linkId: string,
    status: MessageStatus,
    toSend?: readonly PendingReceipt[],
  ): Promise<void> {
    receipts.updatedAt = new Date();
    this.announce(ref, status);
    return this.store.write([statusRow(ref, linkId, status)], toSend);
  }

  private async linkIdsIn(list: unknown): Promise<string[]> {
    const { value } = tryParse(list);
    const userIds = Array.isArray(value) ? value.filter((id) => typeof id === 'string') : [];
    return [...new Set(await Promise.all(userIds.map((id) => this.directory.getLinkIdFromUserId(id))))];
  }
}

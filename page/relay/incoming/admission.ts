import { inject, Injectable } from '@angular/core';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import { LoggerService } from '@core/logging/logger.service';
import {
  type ConversationRecord,
  type EncryptedInboxEnvelope,
  isThreadReply,
  MessageContentType,
  quoteOf,
  type RelayJson,
  type User,
} from '@core/records';
import { UserState } from '@core/state/user-state';
import { DbOperationService } from '@db/db-operation.service';
import type { EntryContext } from '../encryption/inbox-journal';
import { type Asker, LookUps, unlessItIsGone } from '../encryption/look-ups';
import { SignalManagerService } from '../encryption/signal-manager.service';
import { ConversationRows } from '../conversation-rows';
import { ConversationService } from '../conversations/conversation.service';
import { MessageInfoService } from '../receipts/message-info.service';
import { RecentDeletions } from './recent-deletions';
import { withPossibleTimes } from './rules/arrival';
import { changeKindOf, mayApply, mayDelete, type Standing, standingIn } from './rules/change-rights';
import { readRecord } from '../record-shape';

/** How a record came. */
export interface Delivery {
  /** What it was enciphered in. */
  envelope?: EncryptedInboxEnvelope;
  /** The large group on whose topic it came. */
  topicGroupId?: string;
  /** The own phone holds it, and says who sent it. */
  isPhoneCopy?: boolean;
  /** Whoever has to be asked about is asked in its name. */
  asker?: Asker;
  context?: ArrivalContext;
}

/** The newest message that had come before another one. */
export interface LastArrival {
  /** When it was written; 0 when there was none, or nobody knows. */
  lastArrival?: number;
  /** Where it stands; empty when there was none, and absent when nobody knows. */
  lastOrderId?: string;
}

/** What counts for a message however long it has to wait, over the end of the program too. */
export interface ArrivalContext extends EntryContext, LastArrival {
  /** Those of the group's members in whose names it came, and what they might do there then. */
  members?: readonly (Standing & { linkId: string })[];
  /** All that was written in the conversation until then has been deleted since. */
  deletedUpTo?: number;
}

export interface Admitted {
  /** With its sender's link id and its conversation. */
  record: RelayJson;
  /** The message under the same id. */
  stored: RelayJson | null;
}

type AskingDelivery = Delivery & { asker: Asker };

/** The reason is logged, so it names no content. */
class Refusal extends Error {}

/** No key that is in use tells who wrote this, or nobody whether they might. It counts once the own phone has it. */
export class Unproven extends Refusal {
  constructor(
    reason: string,
    /** What its writer is to the group, if the phone has it. */
    readonly members?: ArrivalContext['members'],
  ) {
    super(reason);
  }
}

/** The gate for records from the relay: settles who sent one and where it belongs, and whether the sender had the right. */
@Injectable({ providedIn: 'root' })
export class Admission {
  private readonly db = inject(DbOperationService);
  private readonly users = inject(UserState);
  private readonly conversations = inject(ConversationListModel);
  private readonly conversationService = inject(ConversationService);
  private readonly conversationRows = inject(ConversationRows);
  private readonly lookUps = inject(LookUps);
  private readonly signalManager = inject(SignalManagerService);
  private readonly messageInfoService = inject(MessageInfoService);
  private readonly deletions = inject(RecentDeletions);
  private readonly loggerService = inject(LoggerService);

  /** Nothing when the record is refused, which is logged. Rejects with `Unproven` when only the phone can tell. */
  async admit(input: unknown, delivery: Delivery): Promise<Admitted | undefined> {
    const received = readRecord(input);
    try {
      if (!received) throw new Refusal('malformed');
      const asker = delivery.asker ?? this.lookUps.asker(received.fromLinkId);
      return await this.check(await this.settle(received, { ...delivery, asker }), { ...delivery, asker });
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      const id = (received ?? delivery.envelope ?? (input as Partial<RelayJson> | null))?.messageId;
      this.loggerService.warn(
        `PayloadProcessorService: refused message ${JSON.stringify(String(id).slice(0, 64))}: ${error.message}`,
      );
      if (error instanceof Unproven) throw error;
      return undefined;
    }
  }

  /** As far as it is known here. Of a device that is not, it is the chat with the person whose it is said to be. */
  conversationIdOf(message: RelayJson | EncryptedInboxEnvelope, envelope?: EncryptedInboxEnvelope): string {
    const { from, fromLinkId, groupId, receivers } = message;
    const linkId = this.knownLinkIdOf(from, envelope) ?? (fromLinkId || from);
    return groupId || (linkId === this.users.getCurrentUserLinkId() ? receivers?.[0] : linkId) || '';
  }

  /** The person in whose name the message came, if they belong to its group, by what has come from the relay so far. */
  membersOf({ from, fromLinkId, groupId }: RelayJson | EncryptedInboxEnvelope): ArrivalContext['members'] {
    if (!groupId) return [];
    const linkId = fromLinkId || from;
    const group = this.conversations.getConversationById(groupId);
    const standing = this.standingOf(linkId, { groupId, conversationRefId: groupId }, group);
    return standing.isMember ? [{ linkId, ...standing }] : [];
  }

  /**
   * A deletion is final, even where an edit from another device bears a later time, and where the phone answers before it has
   * heard of it.
   */
  wasDeleted(record: RelayJson, stored: RelayJson | null): boolean {
    if (stored) return changeKindOf(stored) === 'deletion';
    const conversation = this.conversations.getConversationById(record.conversationRefId);
    return this.deletions
      .deletersOf(record.messageId)
      .some((linkId) => mayDelete(linkId, record, this.standingOf(linkId, record, conversation)));
  }

  private async settle(received: RelayJson, delivery: AskingDelivery): Promise<RelayJson> {
    const { envelope, topicGroupId, isPhoneCopy, asker } = delivery;
    if (received.contentType === MessageContentType.systemMessage) throw new Refusal('system messages are made here');
    if (!received.from || (envelope && envelope.from !== received.from)) throw new Refusal('names another sender');
    if (topicGroupId && topicGroupId !== received.groupId) throw new Refusal('names another group');
    if (!envelope && !topicGroupId && !isPhoneCopy) await this.checkInClear(received, asker);

    const fromLinkId = await this.linkIdOf(received, delivery);
    if (received.fromLinkId && received.fromLinkId !== fromLinkId) throw new Refusal('names another sender');

    const conversationRefId = received.groupId || (await this.peerOf(received, fromLinkId, delivery));
    const record = { ...received, fromLinkId, conversationRefId, isGroup: !!received.groupId };
    return record.threadId === conversationRefId ? { ...record, threadId: null, messageThreadId: null } : record;
  }

  /** This desktop always has keys, so whoever has some himself could have proved who he is by enciphering. */
  private async checkInClear({ from }: RelayJson, asker: Asker): Promise<void> {
    if (hasKeys(this.users.getUserFromState(from)) || hasKeys(await this.lookUps.freshUser(from, asker)))
      throw new Unproven('could have been enciphered');
  }

  /**
   * A registration that has ended is still known by the key in which it wrote. Nobody else may name their person themselves,
   * save in a large group, where nobody can prove anything.
   */
  private async linkIdOf({ from, fromLinkId }: RelayJson, delivery: AskingDelivery): Promise<string> {
    const { envelope, topicGroupId, isPhoneCopy, asker } = delivery;
    if (isPhoneCopy && fromLinkId) return fromLinkId;
    const linkId = this.knownLinkIdOf(from, envelope) ?? (await this.lookUps.user(from, asker))?.linkId;
    if (!linkId && !topicGroupId) throw new Unproven('the sender is unknown');
    return linkId ?? (fromLinkId || from);
  }

  private knownLinkIdOf(userId: string, envelope: EncryptedInboxEnvelope | undefined): string | undefined {
    const held = this.users.getUserFromState(userId)?.linkId;
    return held || !envelope ? held : this.signalManager.formerLinkIdOf(userId);
  }

  private async peerOf(record: RelayJson, linkId: string, { envelope, asker }: AskingDelivery): Promise<string> {
    if (linkId !== this.users.getCurrentUserLinkId()) {
      const conversation = this.conversations.getConversationById(linkId);
      if (conversation?.type === 'group') throw new Refusal('names a group as its sender');
      if (conversation?.blocked || (await this.lookUps.user(linkId, asker))?.blocked) throw new Refusal('the sender is blocked');
      return linkId;
    }
    const receiver = record.receivers?.[0] ?? envelope?.receivers?.[0];
    if (!receiver || typeof receiver !== 'string') throw new Refusal('names no receiver');
    return this.lookUps.linkIdOf(receiver, asker);
  }

  private async check(record: RelayJson, { asker, context, envelope }: AskingDelivery): Promise<Admitted> {
    const [stored] = await Promise.all([
      this.db.messageTable.getById(record.messageId),
      this.checkReferences(record),
      // Now, beside the others, so that storing the message need not wait for it.
      this.messageInfoService.loadReceipts(record.messageId),
    ]);
    const listed = this.conversations.getConversationById(record.conversationRefId);
    const then = context?.conversationId === record.conversationRefId ? context.members : undefined;
    const standing =
      then?.find(({ linkId }) => linkId === record.fromLinkId) ?? this.standingOf(record.fromLinkId!, record, listed);
    // The user may clear the chat of a group after leaving it.
    const belongsHere = standing.isMember || (standing.isOwnAccount && changeKindOf(record) === 'chatDeletion');
    if (!belongsHere || !mayApply(record, stored, standing)) await this.checkAfresh(record, stored, asker, !!envelope);
    const isGone = record.createAt <= (context?.deletedUpTo ?? -1);
    if (isGone || (changeKindOf(record) === 'message' && this.wasDeleted(record, stored))) throw new Refusal('was deleted');
    return { record: withPossibleTimes(record, stored), stored };
  }

  /** A reply is stored under its root's id and a reaction under its message's: neither may reach into another conversation. */
  private async checkReferences(record: RelayJson): Promise<void> {
    const rootId = isThreadReply(record) ? record.threadId : undefined;
    if (rootId && this.conversations.list.some(({ id }) => rootId.startsWith(id)))
      throw new Refusal('names a conversation as its thread');
    const reactedTo = changeKindOf(record) === 'reaction' ? quoteOf(record).sourceMessageId : undefined;
    const [root, source] = await Promise.all(
      [rootId, reactedTo].map(async (id) => (id ? this.db.messageTable.getById(id) : null)),
    );
    if ([root, source].some((target) => target && target.conversationRefId !== record.conversationRefId)) {
      throw new Refusal('refers to another conversation');
    }
    // A reaction quotes its message, and would bring a deleted text back into the preview and a notification.
    const quoted = reactedTo && { ...record, messageId: reactedTo, fromLinkId: quoteOf(record).sourceUserLinkId };
    if (quoted && this.wasDeleted(quoted, source)) throw new Refusal('refers to a deleted message');
  }

  /** What is known of members and roles may be behind, so the back end has the last word before a refusal. */
  private async checkAfresh(record: RelayJson, stored: RelayJson | null, asker: Asker, isProven: boolean): Promise<void> {
    const { groupId, fromLinkId = '' } = record;
    if (!groupId) throw new Refusal('the sender lacks the right');
    const request = () => this.conversationService.fetchGroup(groupId).catch(unlessItIsGone);
    const group = await this.lookUps.ask(`group ${groupId}`, asker, request);
    const standing = this.standingOf(fromLinkId, record, group);
    if (!standing.isMember) {
      // Whoever has gone by now is in no list, and nobody is once one has gone oneself.
      const members = [{ ...standing, linkId: fromLinkId, isMember: true, mayPost: true }];
      throw group && isProven
        ? new Unproven('the sender may have left the group', members)
        : new Refusal('the sender is not in the group');
    }
    if (!mayApply(record, stored, standing)) throw new Refusal('the sender lacks the right');
    if (group) await this.conversationRows.save(this.conversationService.listGroup(group));
  }

  private standingOf(
    linkId: string,
    record: Pick<RelayJson, 'groupId' | 'conversationRefId'>,
    conversation: ConversationRecord | undefined,
  ): Standing {
    const person = { linkId, userIds: this.users.getLinkedUserIds(linkId) };
    return standingIn(person, record, conversation, this.users.getCurrentUserLinkId());
  }
}

function hasKeys(sender: User | null | undefined): boolean {
  return !!sender?.identity_public_key;
}

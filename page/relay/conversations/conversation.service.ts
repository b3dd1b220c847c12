import { inject, Injectable } from '@angular/core';
import type { Conversation } from '@core/conversations/conversation';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import { constructConversationFromUser, constructConvoJsonFromGroupDetail } from '@core/conversations/conversation-records';
import { LoggerService } from '@core/logging/logger.service';
import {
  type ConversationRecord,
  type PhoneConversation,
  QueryType,
  type RelayJson,
  RelayMessageType,
  type RelayPayload,
} from '@core/records';
import { UserState } from '@core/state/user-state';
import { getParticipantsChunksList } from '@core/utils/lists';
import { DbOperationService } from '@db/db-operation.service';
import { MqttConnectorService } from '../connection/mqtt-connector.service';
import { PingPongService } from '../connection/ping-pong.service';
import { Directory, GroupDirectory } from '../directory';
import { EventQueue } from '../event-queue';
import { isId, readRecord } from '../record-shape';
import { retry } from '../retry';
import { ConversationRows } from '../conversation-rows';

/** Asks the phone for its conversations, lists those that turn up later, and keeps each one's last message current. */
@Injectable({ providedIn: 'root' })
export class ConversationService {
  private readonly db = inject(DbOperationService);
  private readonly conversations = inject(ConversationListModel);
  private readonly rows = inject(ConversationRows);
  private readonly users = inject(UserState);
  private readonly mqttConnectorService = inject(MqttConnectorService);
  private readonly pingPongService = inject(PingPongService);
  private readonly directory = inject(Directory);
  private readonly groups = inject(GroupDirectory);
  private readonly events = inject(EventQueue);
  private readonly loggerService = inject(LoggerService);

  private conversationQueryMessageId: string | null = null;
  private conversationResponseReceived = false;

  /** Asks unless the list is known or was asked for. With `again`, a query that got no usable answer is repeated. */
  publishConversationQueryToRelay(again = false): void {
    if (this.db.holdings().hasConversations || this.conversationResponseReceived) return;
    if (this.conversationQueryMessageId && !again) return;
    const id = (this.conversationQueryMessageId ??= crypto.randomUUID());
    this.mqttConnectorService.publishToRelayUpstream({
      messageType: RelayMessageType.query,
      queryType: QueryType.conversation,
      messageId: id,
      isLive: true,
    });
    this.pingPongService.sendPing('query-for-conversation');
    this.loggerService.info('ConversationService: Last Conversation Query id', id);
  }

  /** Takes the answer to the outstanding query, once. The phone's version has been checked before. */
  async processConversationsQueryResponse(answer: RelayPayload): Promise<void> {
    if (!answer.messageId || answer.messageId !== this.conversationQueryMessageId || this.conversationResponseReceived) return;
    this.mqttConnectorService.publishToNonPersistentClient(this.mqttConnectorService.liveUpstreamTopic(), {});
    if (answer.senderId !== this.users.getCurrentUserId()) return;

    this.conversationResponseReceived = true;
    const entries = Array.isArray(answer.payloads)
      ? (answer.payloads as PhoneConversation[]).filter((entry) => isId(entry?.id))
      : [];
    this.loggerService.info('ConversationService: payload-has-arrived-for-conversations', entries.length);
    try {
      await this.takeList(entries);
      this.conversationQueryMessageId = null;
    } catch (error) {
      // The next answer is taken.
      this.conversationResponseReceived = false;
      throw error;
    }
  }

  /**
   * Offers the message as the conversation's last one: at once for a listed conversation, else after it was fetched and
   * listed. Resolves once the row is stored, and never rejects.
   */
  async constructLastMessageForConversation(message: RelayJson | undefined, conversationId: string): Promise<void> {
    const conversation =
      this.conversations.getConversationById(conversationId) ?? (await this.getConversation(conversationId, !!message?.groupId));
    if (!conversation) return;
    conversation.updateLastMessageObj(message);
    await this.rows.save(conversation);
  }

  /**
   * The listed conversation, else one made from the back end's group or user and listed; nothing when there is none. While the back end
   * can't tell, the `makeshift` is listed, if there is one.
   */
  async getConversation(id: string, isGroup: boolean, makeshift?: ConversationRecord): Promise<Conversation | undefined> {
    const listed = this.conversations.getConversationById(id);
    if (listed) return listed;
    try {
      if (isGroup) return this.listGroup(await this.fetchGroup(id));
      const user = this.users.getUserFromState(id) ?? (await this.directory.fetchUser(id));
      return user ? this.conversations.addOrUpdate(constructConversationFromUser(user)) : undefined;
    } catch (error) {
      this.loggerService.error('ConversationService: could not fetch conversation', id, error);
      return makeshift && this.conversations.addOrUpdate(makeshift);
    }
  }

  /** The group with its members, as the back end has it now. Rejects when the group can't be fetched. */
  async fetchGroup(id: string): Promise<ConversationRecord> {
    const [group, members] = await Promise.all([this.groups.getConversationById(id), this.groups.getGroupMembersByGroupId(id)]);
    return { ...group, ...members };
  }

  /**
   * For whoever has changed who is in the group, since the event that tells of it comes later. It takes a turn among the group's events:
   * until the list is renewed, messages don't go by it. An event in front of that turn may bring a list from before the change, so no
   * earlier turn will do. Never rejects.
   */
  renewMembers(id: string): Promise<void> {
    const ask = async () => {
      const answer = await this.groups.getGroupMembersByGroupId(id);
      if (!answer) throw new Error(`The members of ${id} are unknown`);
      return answer;
    };
    const renew = async () => {
      const answer = await ask();
      const group = this.conversations.getConversationById(id);
      if (group) await this.rows.save(group.initOrUpdate({ id, ...answer }));
    };
    // A back end that is away holds up what others write here no more than once.
    const repeat = () => retry(ask, () => undefined).then(() => this.renewMembers(id));
    return this.events.run(id, renew).catch(repeat);
  }

  /** Adds the fetched group to the list, or updates the listed one. */
  listGroup(group: ConversationRecord): Conversation {
    const isListed = this.conversations.isExistById(group.id);
    return this.conversations.addOrUpdate(isListed ? group : constructConvoJsonFromGroupDetail(group));
  }

  destroy(): void {
    this.conversationResponseReceived = false;
    this.conversationQueryMessageId = null;
  }

  private async takeList(entries: PhoneConversation[]): Promise<void> {
    const merged: (Conversation | undefined)[] = [];
    for (const chunk of getParticipantsChunksList(entries))
      merged.push(...(await Promise.all(chunk.map((entry) => this.merge(entry)))));
    // One that has left the list meanwhile must not return with the next start.
    const listed = merged.filter((conversation) => !!conversation).filter(({ id }) => this.conversations.isExistById(id));
    // A line comes by its event.
    const lastMessages = listed.flatMap(({ phoneLastMessageObj: last }) => (last?.from ? last : []));
    const rows = listed.map((conversation) => conversation.mapToDbInterface());
    await this.db.saveConversationList(rows, lastMessages);
  }

  private async merge(entry: PhoneConversation): Promise<Conversation | undefined> {
    const lastMessage = readRecord(entry.lastMessageObj);
    const isGroup = entry.type === 'group' || !!lastMessage?.groupId;
    const stranger = constructConversationFromUser({ linkId: entry.id, fullName: 'Unknown Contact', phone: '', photo: '' });
    const conversation = await this.getConversation(entry.id, isGroup, isGroup ? undefined : stranger);
    if (!conversation) return undefined;
    // The phone may answer before it hears that the chat was deleted here.
    if (lastMessage && lastMessage.createAt > (await this.db.messageTable.deletedUntil(entry.id))) {
      conversation.phoneLastMessageObj = { ...lastMessage, conversationRefId: entry.id };
      conversation.updateLastMessageObj(conversation.phoneLastMessageObj);
    }
    const activeAt = Number(entry.lastMsgUpdateTime) || Number(entry.modifyAt) || 0;
    conversation.lastMsgUpdateTime = Math.max(conversation.lastMsgUpdateTime, activeAt);
    return conversation;
  }
}

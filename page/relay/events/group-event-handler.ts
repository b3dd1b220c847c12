import { inject, Injectable } from '@angular/core';
import type { Conversation } from '@core/conversations/conversation';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import { constructConversationPayload } from '@core/conversations/conversation-records';
import {
  type ConversationRecord,
  EventActionType,
  type EventData,
  type EventPayload,
  EventType,
  GroupCategory,
  groupEventLines,
  GroupUpdatedField,
  isAddedToANewGroupEvent,
  isGroupCreatedEvent,
  isGroupMemberRemovedEvent,
  isGroupNameUpdatedEvent,
  isOwnEntry,
  parseMqttTopic,
  TopicSuffix,
} from '@core/records';
import { DataShareService } from '@core/state/data-share.service';
import { UserState } from '@core/state/user-state';
import { DbOperationService } from '@db/db-operation.service';
import { Subject } from 'rxjs';
import { MqttConnectorService } from '../connection/mqtt-connector.service';
import { Directory, GroupMemberDirectory } from '../directory';
import { NotificationSources } from '../notifications/notification-sources';
import { ConversationRows } from '../conversation-rows';
import { ConversationService } from '../conversations/conversation.service';
import { MessageInfoService } from '../receipts/message-info.service';
import { SystemMessages } from './system-messages';

/** What an event says is applied first; the group as the back end has it now then has the last word. */
@Injectable({ providedIn: 'root' })
export class GroupEventHandler {
  private readonly db = inject(DbOperationService);
  private readonly dataShareService = inject(DataShareService);
  private readonly users = inject(UserState);
  private readonly conversations = inject(ConversationListModel);
  private readonly conversationService = inject(ConversationService);
  private readonly conversationRows = inject(ConversationRows);
  private readonly mqttConnectorService = inject(MqttConnectorService);
  private readonly messageInfoService = inject(MessageInfoService);
  private readonly directory = inject(Directory);
  private readonly groupMembers = inject(GroupMemberDirectory);
  private readonly systemMessages = inject(SystemMessages);
  private readonly notices$ = inject(NotificationSources).eventNotificationPayload$;

  /** Large groups that the person has come into: what was written before their topic was subscribed went past this device. */
  readonly enteredLargeGroup$ = new Subject<{ groupId: string; lastArrival: number }>();

  private get ownLinkId(): string {
    return this.users.getCurrentUserLinkId();
  }

  apply(event: EventPayload): void {
    const groupId = event.data.group_id!;
    const listed = this.conversations.getConversationById(groupId);
    if (listed) applyEvent(listed, event);
    if (!isGroupMemberRemovedEvent(event) || !event.data.target_user_id_list?.includes(this.ownLinkId)) return;
    this.mqttConnectorService.unSubscribeGroupTopicsOnGroupLeave(groupId);
    this.dataShareService.leftConversationIds$.next(groupId);
  }

  /** For one that has been applied. Rejects when the group couldn't be fetched. */
  async handle(event: EventPayload, fetched: Promise<ConversationRecord | undefined>): Promise<void> {
    const { data } = event;
    const groupId = data.group_id!;
    const isCreated = isGroupCreatedEvent(event);
    const hasNewMembers = isCreated || isAddedToANewGroupEvent(event);
    const isMyEntry = isOwnEntry(event, this.ownLinkId);

    const listed = this.conversations.getConversationById(groupId);
    // What is last there may be from after the entry, be it a change of the group or what the phone has told already.
    const lastArrival = Math.min(listed?.lastMessageObj?.createAt ?? 0, event.time ?? Infinity);

    let group = listed;
    try {
      const record = await fetched;
      if (!record) throw new Error('The back end has no such group');
      group = this.conversationService.listGroup(record);
    } finally {
      // Which topics a group has depends on its record; without one, its events must still arrive.
      if (isMyEntry) this.mqttConnectorService.subscribeGroupTopicsOnAddedToGroup(groupId);
      if (isMyEntry && group?.groupCategory === GroupCategory.large) this.enteredLargeGroup$.next({ groupId, lastArrival });
      if (group && data.updated_fields?.includes(GroupUpdatedField.accessPreset)) group.wasOpen = false;
      if (group) await this.saveAndAnnounce(group);
    }

    if (data.updated_fields === GroupUpdatedField.ackEnabled) await this.switchReceipts(group, event);
    if (hasNewMembers) void this.groupMembers.fetchGroupMembersDetails(group.members, groupId, group.groupCategory);
    if ((await this.writeSystemMessages(event, group, isMyEntry)) && isMyEntry) await this.tellOfEntry(data, group, isCreated);
  }

  private async saveAndAnnounce(group: Conversation): Promise<void> {
    await this.conversationRows.save(group);
    this.dataShareService.groupDetailsPayload$.next(constructConversationPayload(group.mapToDbInterface()));
    this.dataShareService.convoChange.next(group.id);
  }

  /** Receipts of single members and the back end's counts don't mix, so the group's receipts start anew. */
  private async switchReceipts({ id, ackEnabled }: Conversation, event: EventPayload): Promise<void> {
    const topics = [parseMqttTopic(TopicSuffix.read, id), parseMqttTopic(TopicSuffix.delivered, id)];
    if (ackEnabled === false) this.mqttConnectorService.unsubscribeFromPersistentClientTopic(topics);
    else this.mqttConnectorService.subscribeToPersistentClient(topics);
    // Its line is written last: the event has been here before, and what is unread has come since.
    if (event.id && (await this.db.messageTable.getById(event.id))) return;
    const rows = await this.db.messageStatusTable.deleteMessageStatusByConvoIdWithoutMyLinkedId(id);
    this.messageInfoService.resetCacheOfMessageStatus(rows);
    await this.messageInfoService.clearUnreadCount(id);
  }

  /** False when the event has been here before. */
  private async writeSystemMessages(event: EventPayload, group: Conversation, isEntry: boolean): Promise<boolean> {
    const { updated_by, target_user_id } = event.data;
    await Promise.all([updated_by, target_user_id].flatMap((id) => (id ? this.directory.getUserDetails(id) : [])));
    const nameOf = (linkId: string) => this.users.getUserFromState(linkId)?.fullName ?? undefined;
    const lines = groupEventLines(event, group, { ownLinkId: this.ownLinkId, nameOf });
    // Each of several quick renames finds the last name, which then has been told.
    if (isGroupNameUpdatedEvent(event) && group.lastMessageObj?.msg === lines[0]) return false;
    return this.systemMessages.write(event, lines, { conversationId: group.id, groupId: group.id, isEntry });
  }

  private async tellOfEntry({ updated_by }: EventData, group: Conversation, isCreated: boolean): Promise<void> {
    const updater = updated_by && updated_by !== this.ownLinkId ? await this.directory.getUserDetails(updated_by) : null;
    if (!updater) return;
    this.notices$.next({
      title: group.name ?? '',
      notificationMessage: isCreated
        ? `New group "${group.name}" created by ${updater.fullName}`
        : `${updater.fullName} added you to the group "${group.name}"`,
      conversationRefId: group.id,
    });
  }
}

function applyEvent(group: Conversation, event: EventPayload): void {
  const { action_type: action, target_user_id: target, target_role: role, target_user_id_list, group_member_info } = event.data;
  if (isGroupMemberRemovedEvent(event)) {
    for (const linkId of target_user_id_list ?? []) {
      group.removeGroupMembers(linkId);
      if (action === EventActionType.memberBanned) group.addMemberToBannedList(linkId);
    }
  } else if (isAddedToANewGroupEvent(event)) {
    group.addGroupMembers(target_user_id_list ?? []);
  } else if (action === EventActionType.memberUnbanned) {
    for (const { link_id } of group_member_info ?? []) group.removeMemberFromBannedList(link_id);
  } else if (event.type === EventType.groupMemberRoleUpdated && target) {
    if (role === 'admin') group.addAdmin(target);
    else if (role === 'owner') group.updateOwner(target);
    else group.removeAdmin(target);
  }
}

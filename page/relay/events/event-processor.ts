import { inject, Injectable } from '@angular/core';
import { LoggerService } from '@core/logging/logger.service';
import { type ConversationRecord, type EventPayload, EventType, isGroupMemberRemovedEvent } from '@core/records';
import { UserState } from '@core/state/user-state';
import { ConversationService } from '../conversations/conversation.service';
import { LookUps, unlessItIsGone } from '../encryption/look-ups';
import { MessageDeletionService } from '../incoming/message-deletion.service';
import { MessageThreadService } from '../threads/message-thread.service';
import { GroupEventHandler } from './group-event-handler';
import { TeamEventHandler } from './team-event-handler';
import { EventQueue } from '../event-queue';
import { UserEventHandler } from './user-event-handler';

const GROUP_CHANGES = [
  EventType.groupUpdated,
  EventType.groupMemberRemoved,
  EventType.groupMemberLeft,
  EventType.groupMemberRoleUpdated,
];

/** The group, team or conversation that the event is about; nothing for one about a person. */
export function subjectOf({ data }: EventPayload): string | undefined {
  return data.group_id ?? data.team_id ?? data.target_id;
}

/** Hands each of the back end's events to whoever follows its kind. */
@Injectable({ providedIn: 'root' })
export class EventProcessor {
  private readonly conversationService = inject(ConversationService);
  private readonly groups = inject(GroupEventHandler);
  private readonly teams = inject(TeamEventHandler);
  private readonly users = inject(UserEventHandler);
  private readonly threads = inject(MessageThreadService);
  private readonly deletion = inject(MessageDeletionService);
  private readonly account = inject(UserState);
  private readonly queue = inject(EventQueue);
  private readonly lookUps = inject(LookUps);
  private readonly loggerService = inject(LoggerService);

  /** A failure is logged and not repeated, save that of asking for a group. */
  async processEventPayload(event: EventPayload): Promise<void> {
    const { group_id: groupId } = event.data;
    if (groupId && GROUP_CHANGES.includes(event.type)) {
      const applying = this.queue.applyInTurn(event, groupId, () => this.groups.apply(event));
      await Promise.all([applying, this.followWithGroup(event, groupId)]);
      return;
    }
    const subject = subjectOf(event);
    await (subject ? this.queue.run(subject, () => this.follow(event)) : this.follow(event));
  }

  private async followWithGroup(event: EventPayload, groupId: string): Promise<void> {
    // Asked for now and not at the event's turn, so that one answer serves all that wait.
    const group = this.fetchGroup(groupId);
    await this.queue.run(groupId, () => this.follow(event, group));
    if (!(await group)) void this.catchUp(event, groupId);
  }

  /**
   * What could not be done without the group follows once the back end answers. Nothing that comes after the event waits for it, so
   * that answer may be older than what has come since: the group is asked for anew, in the order of the events. What the event itself
   * says has been applied, and may no longer hold.
   */
  private async catchUp(event: EventPayload, groupId: string): Promise<void> {
    // One's own exit has been dealt with, and one may be back by then.
    if (isGroupMemberRemovedEvent(event) && event.data.target_user_id_list?.includes(this.account.getCurrentUserLinkId())) return;
    const request = () => this.conversationService.fetchGroup(groupId).catch(unlessItIsGone);
    if (await this.lookUps.ask(`group ${groupId}`, this.lookUps.asker(), request)) await this.followWithGroup(event, groupId);
  }

  /** One request at a time, which serves all that had come before it. Nothing when it fails. */
  private fetchGroup(groupId: string): Promise<ConversationRecord | undefined> {
    const request = () => this.conversationService.fetchGroup(groupId).catch(() => undefined);
    return this.lookUps.ask(`changed group ${groupId}`, this.lookUps.asker(), request);
  }

  private async follow(event: EventPayload, group?: Promise<ConversationRecord | undefined>): Promise<void> {
    this.loggerService.info('PayloadProcessorService: process Event Payload', event.id, event.type, event.data.action_type);
    try {
      await (group ? this.groups.handle(event, group) : this.route(event));
    } catch (error) {
      this.loggerService.error('PayloadProcessorService: could not process event', event.id, error);
    }
  }

  private async route(event: EventPayload): Promise<unknown> {
    const { group_id: groupId, team_id: teamId, target_id: targetId, target_type: targetType } = event.data;
    switch (event.type) {
      case EventType.groupDeleted:
        return groupId && this.deletion.deleteConversation(groupId);
      case EventType.teamUpdated:
      case EventType.teamMemberRoleUpdated:
      case EventType.teamMemberRemoved:
        return teamId && this.teams.handle(event, teamId);
      case EventType.userUpdate:
        return this.users.processUserUpdate(event.data);
      case EventType.userPreferenceUpdate:
        if (!targetId) return undefined;
        return targetType === 'group' || targetType === 'user'
          ? this.users.processConversationPreferencePayload(event, targetId, targetType)
          : this.threads.renewPreferences(targetId, event.data.prefs ?? {});
      default:
        return undefined;
    }
  }
}

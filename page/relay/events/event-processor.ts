import { inject, Injectable } from '@angular/core';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import { LoggerService } from '@core/logging/logger.service';
import { type ConversationRecord, type EventPayload, EventType } from '@core/records';
import { ConversationService } from '../conversations/conversation.service';
import { LookUps } from '../encryption/look-ups';
import { MessageThreadService } from '../threads/message-thread.service';
import { GroupEventHandler } from './group-event-handler';
import { TeamEventHandler } from './team-event-handler';
import { EventQueue } from './event-queue';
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
  private readonly conversations = inject(ConversationListModel);
  private readonly conversationService = inject(ConversationService);
  private readonly groups = inject(GroupEventHandler);
  private readonly teams = inject(TeamEventHandler);
  private readonly users = inject(UserEventHandler);
  private readonly threads = inject(MessageThreadService);
  private readonly queue = inject(EventQueue);
  private readonly lookUps = inject(LookUps);
  private readonly loggerService = inject(LoggerService);

  /** A failure is logged and not repeated: a later event or the next start brings the state back in line. */
  processEventPayload(event: EventPayload): Promise<void> {
    const { group_id: groupId } = event.data;
    // Asked for now and not at the event's turn, so that one answer serves all that wait.
    const group = groupId && GROUP_CHANGES.includes(event.type) ? this.fetchGroup(groupId) : undefined;
    const subject = subjectOf(event);
    return subject ? this.queue.run(subject, () => this.follow(event, group)) : this.follow(event);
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
        return groupId && this.conversations.deleteConversationFromStateAndDB(groupId);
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
          : this.threads.processThreadPreferencePayload(targetId);
      default:
        return undefined;
    }
  }
}

import { inject, Injectable } from '@angular/core';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import { LoggerService } from '@core/logging/logger.service';
import { type EventPayload, EventType } from '@core/records';
import { MessageThreadService } from '../threads/message-thread.service';
import { GroupEventHandler } from './group-event-handler';
import { TeamEventHandler } from './team-event-handler';
import { UserEventHandler } from './user-event-handler';

/** Hands each of the back end's events to whoever follows its kind. */
@Injectable({ providedIn: 'root' })
export class EventProcessor {
  private readonly conversations = inject(ConversationListModel);
  private readonly groups = inject(GroupEventHandler);
  private readonly teams = inject(TeamEventHandler);
  private readonly users = inject(UserEventHandler);
  private readonly threads = inject(MessageThreadService);
  private readonly loggerService = inject(LoggerService);

  /** A failure is logged and not repeated: a later event or the next start brings the state back in line. */
  async processEventPayload(event: EventPayload): Promise<void> {
    this.loggerService.info('PayloadProcessorService: process Event Payload', event.id, event.type, event.data.action_type);
    try {
      await this.route(event);
    } catch (error) {
      this.loggerService.error('PayloadProcessorService: could not process event', event.id, error);
    }
  }

  private async route(event: EventPayload): Promise<unknown> {
    const { group_id: groupId, team_id: teamId, target_id: targetId, target_type: targetType } = event.data;
    switch (event.type) {
      case EventType.groupUpdated:
      case EventType.groupMemberRemoved:
      case EventType.groupMemberLeft:
      case EventType.groupMemberRoleUpdated:
        return groupId && this.groups.handle(event, groupId);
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

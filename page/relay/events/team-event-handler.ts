import { inject, Injectable } from '@angular/core';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import { LoggerService } from '@core/logging/logger.service';
import { EventActionType, type EventPayload, EventType, teamMemberId } from '@core/records';
import { TeamState } from '@core/state/team-state';
import { UserState } from '@core/state/user-state';
import { DbOperationService } from '@db/db-operation.service';
import { MqttConnectorService } from '../connection/mqtt-connector.service';
import { TeamDirectory } from '../directory';
import { unlessItIsGone } from '../encryption/look-ups';
import { MessageDeletionService } from '../incoming/message-deletion.service';
import { insist } from '../retry';
import { EventQueue } from '../event-queue';

/** Follows the teams that the user is in. */
@Injectable({ providedIn: 'root' })
export class TeamEventHandler {
  private readonly db = inject(DbOperationService);
  private readonly teamState = inject(TeamState);
  private readonly users = inject(UserState);
  private readonly conversations = inject(ConversationListModel);
  private readonly mqttConnectorService = inject(MqttConnectorService);
  private readonly teams = inject(TeamDirectory);
  private readonly deletion = inject(MessageDeletionService);
  private readonly queue = inject(EventQueue);
  private readonly loggerService = inject(LoggerService);

  async handle({ type, data }: EventPayload, teamId: string): Promise<void> {
    const { action_type: action, target_user_id: linkId, target_role: userRole } = data;
    if (type === EventType.teamUpdated) {
      const isEntry = action === EventActionType.created || action === EventActionType.memberAdded;
      if (isEntry) {
        this.teamState.enter(teamId);
        this.mqttConnectorService.subscribeTeamTopicsOnAddedToTeam(teamId);
      }
      await this.insist(async () => {
        await this.refresh(teamId);
        await this.teams.loadTeamMembers(teamId);
      });
    } else if (type === EventType.teamMemberRoleUpdated) {
      if (linkId && userRole) await this.teams.updateTeamMember({ id: teamMemberId(teamId, linkId), teamId, linkId, userRole });
      await this.insist(() => this.refresh(teamId));
    } else if (data.target_user_id_list?.includes(this.users.getCurrentUserLinkId())) {
      await this.removeTeamFromDB(teamId);
    }
  }

  /** The team's conversations go with it, their history included. */
  async removeTeamFromDB(teamId: string): Promise<void> {
    const ofTeam = this.conversations.list.filter(({ team }) => team?.teamId === teamId);
    // At their turn: an earlier event about one of them would list it again.
    await Promise.all(ofTeam.map(({ id }) => this.queue.run(id, () => this.deletion.deleteConversation(id))));
    this.teamState.leave(teamId);
    await this.db.teamTable.deleteById(teamId);
  }

  private insist(request: () => Promise<void>): Promise<void> {
    const onFailure = (error: unknown) => this.loggerService.warn('TeamEventHandler: no answer yet', error);
    return insist(() => request().catch(unlessItIsGone), onFailure);
  }

  private async refresh(teamId: string): Promise<void> {
    const team = await this.teams.getTeamById(teamId);
    if (team) await this.db.teamTable.bulkPut(this.teamState.take([team]));
  }
}

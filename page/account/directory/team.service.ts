import { inject, Injectable } from '@angular/core';
import { LoggerService } from '@core/logging/logger.service';
import {
  generateTeamTopicList,
  type RestTeam,
  type RestTeamMember,
  type Success,
  teamMemberId,
  type TeamMemberRecord,
  type TeamRecord,
  type TopicLists,
} from '@core/records';
import { DataShareService } from '@core/state/data-share.service';
import { TeamState } from '@core/state/team-state';
import { DbOperationService } from '@db/db-operation.service';
import type { TeamDirectory } from '@relay/directory';
import { unlessItIsGone } from '@relay/encryption/look-ups';
import { retry, RetryLine } from '@relay/retry';
import { BackendApi, path } from '../backend-api';

/** The account's teams and the roles of their members, in memory and stored. Failed requests reject. */
@Injectable({ providedIn: 'root' })
export class TeamService implements TeamDirectory {
  private readonly api = inject(BackendApi);
  private readonly dataShare = inject(DataShareService);
  private readonly teams = inject(TeamState);
  private readonly db = inject(DbOperationService);
  private readonly logger = inject(LoggerService);

  async getTeamById(teamId: string): Promise<TeamRecord | undefined> {
    const { success } = await this.api.get<Partial<Success<RestTeam>>>(path`/v2/team/t/${teamId}`);
    return success?.team_id ? teamOf(success) : undefined;
  }

  getAllTeams(): Promise<Success<{ team_list?: RestTeam[] }>> {
    return this.api.get('/v2/team/all');
  }

  async getTeamMembersByTeamId(teamId: string): Promise<{ users?: RestTeamMember[] }> {
    return (await this.api.get<Success<{ users?: RestTeamMember[] }>>(path`/v2/team/t/${teamId}/members`)).success;
  }

  async loadTeamMembers(teamId: string): Promise<void> {
    const { users = [] } = await this.getTeamMembersByTeamId(teamId);
    await this.keepMembers(users.map(({ link_id, user_role }) => memberOf(teamId, link_id, user_role)));
  }

  addTeamMember(teamId: string, linkId: string, userRole: string): Promise<void> {
    return this.keepMembers([memberOf(teamId, linkId, userRole)]);
  }

  /** Adds the member when there is no row yet. */
  updateTeamMember(member: TeamMemberRecord): Promise<void> {
    return this.keepMembers([member]);
  }

  getTeamMembersById(id: string): Promise<TeamMemberRecord | undefined> {
    return this.db.teamMemberTable.getById(id);
  }

  /** Gives the teams' topics; their members follow in the background. */
  async loadTeamList(): Promise<TopicLists> {
    const listed = (await this.getAllTeams()).success.team_list ?? [];
    const teams = this.teams.take(listed.filter(({ team_id }) => team_id).map(teamOf));
    await this.db.teamTable.bulkPut(teams);
    const line = new RetryLine();
    for (const { id } of teams)
      void retry(
        () => this.loadTeamMembers(id).catch(unlessItIsGone),
        (error) => this.logger.warn('TeamService: members not loaded', id, error),
        line,
      );
    this.dataShare.pendingTaskExecutionObserver.next();
    return generateTeamTopicList(teams);
  }

  leaveFromTeam(teamId: string): Promise<Partial<Success<boolean>>> {
    return this.api.delete(path`/v2/team/t/${teamId}/leave`);
  }

  private async keepMembers(members: TeamMemberRecord[]): Promise<void> {
    this.teams.teamMemberMapById.update((held) => ({ ...held, ...Object.fromEntries(members.map((row) => [row.id, row])) }));
    await this.db.teamMemberTable.bulkPut(members);
  }
}

function teamOf(team: RestTeam): TeamRecord {
  return {
    id: team.team_id,
    teamId: team.team_id,
    teamName: team.name,
    code: team.code,
    description: team.description,
    createdBy: team.created_by,
    createdAt: team.create_time,
    updatedBy: team.edited_by,
    updatedAt: team.edit_time,
    admins: team.admins,
    tagList: team.tag_list,
  };
}

function memberOf(teamId: string, linkId: string, userRole: string): TeamMemberRecord {
  return { id: teamMemberId(teamId, linkId), teamId, linkId, userRole };
}

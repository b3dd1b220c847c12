import type { TeamMemberRecord } from '@core/records';
import { type RowFields, TableName } from '../../stores';
import { WorkerTable } from '../worker-table';

/** Who is in which team, and in what role. Its reads pass a failure on. */
export class TeamMemberTable extends WorkerTable<TableName.teamMemberDB> {
  constructor() {
    super(TableName.teamMemberDB, 'TemMember');
  }

  save(member: TeamMemberRecord): Promise<TeamMemberRecord> {
    return this.putRow(member, 'TemMember::Webworker Error occurs when saving the team member into db');
  }

  bulkPut(members: readonly TeamMemberRecord[]): Promise<void> {
    return this.putRows(members, 'TemMember::Webworker Error occurs when saving the team member list into db');
  }

  updateFieldsInteamMemberDB(fields: RowFields<TeamMemberRecord>): Promise<TeamMemberRecord | undefined> {
    return this.updateRow(fields, 'TemMember::Webworker Error occur while updating team member fields of team member db');
  }

  getAllTeamMembers(): Promise<TeamMemberRecord[]> {
    return this.send('getAll', {}, 'TeamMemberTable::Webworker Error occur while getting all team members from db');
  }

  getById(id: string): Promise<TeamMemberRecord | undefined> {
    return this.send('get', { query: { id } }, 'TeamMemberTable::Webworker Error occur while getting team member by id from db');
  }

  deleteById(id: string): Promise<void> {
    return this.deleteRow(id, 'TemMember:- error during delete team member');
  }
}

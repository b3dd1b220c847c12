import type { TeamRecord } from '@core/records';
import { type RowFields, TableName } from '../../stores';
import { WorkerTable } from '../worker-table';

/** The user's teams. Its reads pass a failure on. */
export class TeamTable extends WorkerTable<TableName.teamDB> {
  constructor() {
    super(TableName.teamDB, 'TeamTable');
  }

  save(team: TeamRecord): Promise<TeamRecord> {
    return this.putRow(team, 'TeamTable::Webworker Error occurs when saving the team into db');
  }

  bulkPut(teams: readonly TeamRecord[]): Promise<void> {
    return this.putRows(teams, 'teamTable::Webworker Error occurs when saving the team list into db');
  }

  updateFieldsInTeamDB(fields: RowFields<TeamRecord>): Promise<TeamRecord | undefined> {
    return this.updateRow(fields, 'teamTable::Webworker Error occur while updating team fields of team db');
  }

  getAllTeam(): Promise<TeamRecord[]> {
    return this.send('getAll', {}, 'TeamTable::Webworker Error occur while getting all teams from db');
  }

  getById(id: string): Promise<TeamRecord | undefined> {
    return this.send('get', { query: { id } }, 'TeamTable::Webworker Error occur while getting team by id from db');
  }

  deleteById(id: string): Promise<void> {
    return this.deleteRow(id, 'teamTable:- error during delete team');
  }
}

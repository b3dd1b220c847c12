import { randomUUID } from 'node:crypto';
import { EventActionType, type EventData, EventType } from '@core/records';
import { refuse } from '../http/exchange';
import type { Store, Table } from '../store';
import type { Events } from './events';
import type { GroupActions } from './group-actions';
import type { Groups } from './groups';

export type TeamRole = 'admin' | 'member' | 'guest';

export interface Team {
  id: string;
  name: string;
  description: string;
  createdBy: string;
  createdAt: number;
  editedBy: string;
  editedAt: number;
  /** By link id. */
  roles: Record<string, TeamRole>;
}

/** Teams, and the events that their changes give. People are named by link id. */
export class Teams {
  private readonly teams: Table<Team>;

  constructor(
    store: Store,
    private readonly groups: Groups,
    private readonly groupActions: GroupActions,
    private readonly events: Events,
  ) {
    this.teams = store.table('teams');
  }

  get(id: string): Team {
    return this.teams.get(id) ?? refuse(404, 'no such team');
  }

  of(linkId: string): Team[] {
    return this.teams.values().filter((team) => team.roles[linkId]);
  }

  hasMember(id: string, linkId: string): boolean {
    return !!this.teams.get(id)?.roles[linkId];
  }

  /** Stores a team without telling anybody. */
  insert(creator: string, name: string, given: Partial<Team> = {}): Team {
    const now = Date.now();
    const made = { createdBy: creator, createdAt: now, editedBy: creator, editedAt: now };
    const team: Team = { id: randomUUID(), name, description: '', ...made, roles: { [creator]: 'admin' }, ...given };
    return this.teams.set(team.id, team);
  }

  create(creator: string, name: string): Team {
    const team = this.insert(creator, name);
    this.announce(team, EventType.teamUpdated, { action_type: EventActionType.created });
    return team;
  }

  rename(actor: string, id: string, name: string): void {
    const team = this.save(actor, { ...this.managedBy(actor, id), name });
    this.announce(team, EventType.teamUpdated, { action_type: EventActionType.fieldUpdated });
  }

  /** Adds the person, or changes the role of a member. */
  setRole(actor: string, id: string, target: string, role: TeamRole): void {
    const before = this.managedBy(actor, id);
    const team = this.save(actor, { ...before, roles: { ...before.roles, [target]: role } });
    if (before.roles[target]) this.announce(team, EventType.teamMemberRoleUpdated, { target_user_id: target, target_role: role });
    else this.announce(team, EventType.teamUpdated, { action_type: EventActionType.memberAdded });
  }

  /** Anybody may remove themselves. The team's groups go with it. */
  remove(actor: string, id: string, target: string): void {
    const before = actor === target ? this.get(id) : this.managedBy(actor, id);
    if (!before.roles[target]) refuse(400, 'not a member');
    this.save(actor, { ...before, roles: Object.fromEntries(Object.entries(before.roles).filter(([key]) => key !== target)) });
    for (const group of this.groups.of(target)) if (group.teamId === id) this.groupActions.withdraw(target, group);
    this.announce(before, EventType.teamMemberRemoved, { target_user_id_list: [target] });
    this.events.shutOut(id, [target]);
  }

  private managedBy(actor: string, id: string): Team {
    const team = this.get(id);
    return team.roles[actor] === 'admin' ? team : refuse(403, 'only for admins of the team');
  }

  private save(actor: string, team: Team): Team {
    return this.teams.set(team.id, { ...team, editedBy: actor, editedAt: Date.now() });
  }

  private announce(team: Team, type: EventType, data: EventData): void {
    this.events.toCircle(team.id, Object.keys(team.roles), type, { team_id: team.id, ...data });
  }
}

import { Injectable, signal } from '@angular/core';
import type { TeamMemberRecord, TeamRecord } from '../records';

/** The teams that the person belongs to, and their members. */
@Injectable({ providedIn: 'root' })
export class TeamState {
  readonly teamListMapById = signal<Readonly<Record<string, TeamRecord>>>({});
  readonly teamMemberMapById = signal<Readonly<Record<string, TeamMemberRecord>>>({});
  readonly isTeamFetchingCompleted = signal(false);

  private readonly left = new Set<string>();

  /** Lists the teams, save those that the person has left since they were asked for. Gives what is to be stored. */
  take(teams: TeamRecord[]): TeamRecord[] {
    const kept = teams.filter(({ id }) => !this.left.has(id));
    this.teamListMapById.update((held) => ({ ...held, ...Object.fromEntries(kept.map((team) => [team.id, team])) }));
    return kept;
  }

  enter(teamId: string): void {
    this.left.delete(teamId);
  }

  leave(teamId: string): void {
    this.left.add(teamId);
    this.teamListMapById.update((held) => Object.fromEntries(Object.entries(held).filter(([id]) => id !== teamId)));
  }

  clear(): void {
    this.left.clear();
    this.teamListMapById.set({});
    this.teamMemberMapById.set({});
    this.isTeamFetchingCompleted.set(false);
  }
}

import { Injectable, signal } from '@angular/core';
import type { TeamMemberRecord, TeamRecord } from '../records';

/** The teams that the person belongs to, and their members. */
@Injectable({ providedIn: 'root' })
export class TeamState {
  readonly teamListMapById = signal<Readonly<Record<string, TeamRecord>>>({});
  readonly teamMemberMapById = signal<Readonly<Record<string, TeamMemberRecord>>>({});
  readonly isTeamFetchingCompleted = signal(false);

  clear(): void {
    this.teamListMapById.set({});
    this.teamMemberMapById.set({});
    this.isTeamFetchingCompleted.set(false);
  }
}

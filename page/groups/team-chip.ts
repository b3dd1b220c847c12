/*
 * Shows a team's name as a chip, hidden while there is no name, in a hue worked out from the team
 * id alone, so that renaming a team keeps its colour.
 */
import { ChangeDetectionStrategy, Component, computed, inject, input } from '@angular/core';
import { TeamState } from '@core/state/team-state';

/** A team's name on the team's colour. */
@Component({
  selector: 'app-team-chip',
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: { class: 'vm-chip vm-chip--team vm-cut', '[hidden]': '!name()', '[title]': 'name()', '[style.--hue]': 'hue()' },
  styles: ':host { display: block; }',
  template: '{{ name() }}',
})
export class TeamChip {
  readonly teamId = input.required<string>();
  /** Serves for a team that is not known here. */
  readonly teamName = input<string>();

  private readonly teams = inject(TeamState).teamListMapById;
  protected readonly name = computed(() => this.teams()[this.teamId()]?.teamName ?? this.teamName() ?? '');
  protected readonly hue = computed(() => getHueValueFromTeamId(this.teamId()));
}

function getHueValueFromTeamId(teamId: string): number {
  // Adds up the character codes and wraps them into 0 to 359: 'ab' gives 97 + 98 = 195, 'zzz'
  // gives 366 and so 6.
  return teamId.split('').reduce((sum, unit) => sum + unit.charCodeAt(0), 0) % 360;
}

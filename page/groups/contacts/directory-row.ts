import { ChangeDetectionStrategy, Component, input } from '@angular/core';
import { Avatar } from '@ui/avatar';
import { TeamChip } from '../team-chip';
import type { DirectoryEntry } from './directory-entries';

/** The inside of a `vm-row` that stands for a person or a group. Its content stands at the end of the row. */
@Component({
  selector: 'app-directory-row',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Avatar, TeamChip],
  styles: `
    :host {
      display: contents;
    }
    app-avatar,
    .is-alone {
      grid-row: 1 / 3;
      align-self: center;
    }
  `,
  template: `
    @let subject = entry().conversation;
    <app-avatar [name]="subject.name" [picture]="subject.avatar" [kind]="subject.type === 'group' ? 'group' : 'person'" />
    <span class="vm-row__line" [class.is-alone]="!entry().detail">
      <span class="vm-row__name vm-cut" dir="auto" [title]="subject.name">{{
        entry().isSelf ? (ownName() ?? subject.name + ' (You)') : subject.name
      }}</span>
      @if (subject.team?.teamId; as teamId) {
        <app-team-chip [teamId]="teamId" />
      }
    </span>
    <ng-content />
    @if (entry().detail; as detail) {
      <span class="vm-row__text"
        ><span class="vm-cut" dir="auto">{{ detail }}</span></span
      >
    }
  `,
})
export class DirectoryRow {
  readonly entry = input.required<DirectoryEntry>();
  /** Stands in place of the own name. */
  readonly ownName = input<string>();
}

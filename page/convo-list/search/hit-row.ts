/*
 * Shows one found message or note as chat name, time and a line of preview text, all derived from
 * the `hit` input. The host has `display: contents`, so its children take their places directly in
 * the grid of the surrounding row.
 */
import { ChangeDetectionStrategy, Component, computed, inject, input } from '@angular/core';
import { Today } from '@core/state/today';
import { UserState } from '@core/state/user-state';
import { customDate } from '@core/utils/dates';
import { TeamChip } from '@groups';
import { Avatar } from '@ui/avatar';
import { getPreviewTextFromMessage } from '../rows/row-values';
import type { MessageHit } from './search-lookup';

/** The inside of a `vm-row` that stands for a message or note that was found. */
@Component({
  selector: 'app-hit-row',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Avatar, TeamChip],
  styles: `
    :host {
      display: contents;
    }
    app-avatar {
      grid-row: 1 / 3;
      align-self: center;
    }
  `,
  template: `
    @let chat = hit().conversation;
    <app-avatar [name]="chat.name" [picture]="chat.avatar" [kind]="chat.type === 'group' ? 'group' : 'person'" />
    <span class="vm-row__line">
      <span class="vm-row__name vm-cut" dir="auto" [title]="chat.name">{{ chat.name }}</span>
      @if (chat.team?.teamId; as teamId) {
        <app-team-chip [teamId]="teamId" />
      }
    </span>
    <time class="vm-row__time">{{ time() }}</time>
    <span class="vm-row__text"
      ><span class="vm-cut" [title]="preview()">{{ preview() }}</span></span
    >
  `,
})
export class HitRow {
  readonly hit = input.required<MessageHit>();

  private readonly users = inject(UserState);
  private readonly today = inject(Today);

  /**
   * The user state lets the preview name the sender: in a group, "Hi" from the current user reads
   * "You: Hi".
   */
  protected readonly preview = computed(() => getPreviewTextFromMessage(this.hit().message, this.users));
  protected readonly time = computed(() => {
    // The value is not used; reading it ties the computed to the date. `customDate` receives just
    // the timestamp, so otherwise the cached text would stay when the day changes.
    this.today.date();
    return customDate(this.hit().message.createAt);
  });
}

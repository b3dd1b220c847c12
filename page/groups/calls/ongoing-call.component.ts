/*
 * Lists the running calls in a dialog, split by whether they belong to a named group. Both lists
 * derive from one computed signal over CallContinuity, so rows come and go with the call events
 * while the dialog is open. Named groups pass through sortByGroupName and get a heading each,
 * unless the dialog was opened for a single group, whose name then stands in the title. The same
 * signal drives the effect that closes the dialog.
 */
import { ChangeDetectionStrategy, Component, computed, effect, inject, input, untracked } from '@angular/core';
import { closeOutline } from 'ionicons/icons';
import { OverlayHandle } from '@ui/overlays';
import { IconButton } from '@ui/icon-button';
import { TeamChip } from '../team-chip';
import { CallContinuity } from './call-continuity';
import { type CallRoom, sortByGroupName } from './call-rooms';
import { CallRow } from './call-row';

/** The running calls, each with the way into it. It closes when the last of them ends. */
@Component({
  selector: 'app-ongoing-call',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [CallRow, TeamChip, IconButton],
  host: { class: 'vm-dialog' },
  styles: `
    h2,
    h3 {
      display: flex;
      align-items: center;
      gap: var(--vm-4);
      min-width: 0;
    }
    h3 {
      margin: var(--vm-4) 0 0;
      font: var(--vm-type-strong);
    }
  `,
  template: `
    <header class="vm-dialog__head">
      <h2 class="vm-dialog__title">
        @if (groupId() && callsWithGroupName().at(0)?.at(0); as call) {
          <span class="vm-cut" dir="auto" [title]="call.group_name">{{ call.group_name }}</span>
          @if (call.team_id) {
            <app-team-chip [teamId]="call.team_id" [teamName]="call.team_name" />
          }
        } @else {
          Calls
        }
      </h2>
      <button appIconButton="Close" [icon]="closeIcon" (click)="overlay.dismiss()"></button>
    </header>
    <div class="vm-dialog__body vm-scroll">
      @for (calls of callsWithGroupName(); track calls[0].group_id) {
        @if (!groupId() && calls[0]; as group) {
          <h3>
            <span class="vm-cut" dir="auto" [title]="group.group_name">{{ group.group_name }}</span>
            @if (group.team_id) {
              <app-team-chip [teamId]="group.team_id" [teamName]="group.team_name" />
            }
          </h3>
        }
        @for (call of calls; track call.initial_room_id) {
          <app-call-row [call]="call" [isOpenToMe]="!!call.web_password" />
        }
      }
      @for (call of callsWithoutGroupName(); track call.initial_room_id) {
        @if ($first) {
          <h3>Ongoing Call</h3>
        }
        <app-call-row [call]="call" [isOpenToMe]="true" />
      }
    </div>
  `,
})
export class OngoingCallComponent {
  /** Lists only this group's calls. */
  readonly groupId = input<string>();

  protected readonly overlay = inject(OverlayHandle);
  private readonly callContinuity = inject(CallContinuity);
  private readonly calls = computed(() => this.callContinuity.callsOf(this.groupId()));

  protected readonly closeIcon = closeOutline;
  /**
   * With calls at 10 and 40 in one group and at 30 in another, the first group leads because 40 is
   * the latest, and its rows run 10, 40. A group here has at least one call, so the template may
   * read calls[0].
   */
  protected readonly callsWithGroupName = computed(() => sortByGroupName(this.calls().filter(hasGroupName)));
  /**
   * Keeps the order of runningCalls, so the calls that this desktop takes part in stay on top.
   */
  protected readonly callsWithoutGroupName = computed(() => this.calls().filter((call) => !hasGroupName(call)));

  constructor() {
    // Only calls may trigger this effect: untracked keeps signals that dismiss might read from
    // becoming dependencies. It also closes a dialog that opens when no call is running.
    effect(() => {
      if (this.calls().length === 0) untracked(() => void this.overlay.dismiss());
    });
  }
}

/**
 * Both are needed, the id to group by and the name for the heading. A call with an empty name
 * therefore goes under the general heading.
 */
function hasGroupName({ group_id, group_name }: CallRoom): boolean {
  return !!group_id && !!group_name;
}

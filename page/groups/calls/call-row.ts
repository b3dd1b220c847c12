/*
 * Lays out one call as a line of faces followed by either the join buttons or a note. The parent
 * passes in the call and decides through isOpenToMe which of the two appears; nothing is checked
 * again here. Both buttons hand the call to CallContinuity, one through join, the other straight
 * to the browser.
 */
import { ChangeDetectionStrategy, Component, computed, inject, input } from '@angular/core';
import { call, informationCircleOutline, openOutline, videocam } from 'ionicons/icons';
import { Avatar } from '@ui/avatar';
import { IconButton } from '@ui/icon-button';
import { Icon } from '@ui/icon';
import { Name } from '@ui/name';
import { Tooltip } from '@ui/tooltip';
import { CallContinuity } from './call-continuity';
import { type CallRoom, fitInto } from './call-rooms';

/**
 * Counts places, not people: four people fill all four, while five show three faces and +2. Those
 * with a picture are sorted to the front of connected, so they get the faces first.
 */
const FACES = 4;

/** One running call: who is in it, and the buttons that lead there. */
@Component({
  selector: 'app-call-row',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Avatar, Icon, Name, Tooltip, IconButton],
  styles: `
    :host {
      display: flex;
      align-items: start;
      gap: var(--vm-2);
      padding-block: var(--vm-4);
    }
    .person {
      display: grid;
      grid-template-columns: 48px;
      justify-items: center;
      gap: var(--vm-2);
      font: var(--vm-type-caption);
      color: var(--vm-text-2);
    }
    .person > .vm-cut {
      max-width: 100%;
    }
    .vm-icon-button {
      align-self: start;
      margin-top: var(--vm-1);
    }
  `,
  template: `
    @for (person of faces().shown; track $index) {
      <span class="person" [appTooltip]="person.fullName">
        <app-avatar size="md" [name]="person.fullName" [picture]="person.avatar" />
        <span class="vm-cut" dir="auto">{{ person.fullName.split(' ')[0] }}</span>
      </span>
    }
    @if (faces().others; as others) {
      <span class="person"
        ><span class="vm-avatar vm-avatar--md">+{{ others }}</span></span
      >
    }
    <span class="vm-spacer"></span>
    @if (isOpenToMe()) {
      <button class="vm-button vm-button--primary" (click)="callContinuity.join(call())">
        <app-icon class="vm-icon--sm" [icon]="call().call_type === 'audio' ? icons.call : icons.videocam" />
        {{ call().meetingType === 'web' ? 'Continue' : 'Join Call' }}
      </button>
      <button appIconButton="Open in browser" [icon]="icons.openOutline" (click)="callContinuity.openInBrowser(call())"></button>
    } @else {
      <span class="vm-icon-button" role="note" tabindex="0" [appName]="membersOnly">
        <app-icon [icon]="icons.informationCircleOutline" />
      </span>
    }
  `,
})
export class CallRow {
  readonly call = input.required<CallRoom>();
  /**
   * OngoingCallComponent passes true for a call without a named group, and otherwise whether the
   * call has a web_password.
   */
  readonly isOpenToMe = input.required<boolean>();

  protected readonly callContinuity = inject(CallContinuity);
  /**
   * The template reaches only members of the class, hence this object. The bare call in it is the
   * imported icon; the input of the same name is read as this.call().
   */
  protected readonly icons = { call, informationCircleOutline, openOutline, videocam };
  protected readonly membersOnly = 'Only group member can join this meeting';
  protected readonly faces = computed(() => fitInto(FACES, this.call().connected));
}

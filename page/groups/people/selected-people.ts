import {
  afterRenderEffect,
  ChangeDetectionStrategy,
  Component,
  computed,
  ElementRef,
  inject,
  input,
  output,
} from '@angular/core';
import { closeOutline } from 'ionicons/icons';
import type { User } from '@core/records';
import { Avatar } from '@ui/avatar';
import { IconButton } from '@ui/icon-button';

/** "Select All" may tick thousands. */
const MAX_CHIPS = 50;

/** The ticked people as chips, the latest in view. */
@Component({
  selector: 'app-selected-people',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Avatar, IconButton],
  host: { id: 'selected-participants', class: 'vm-scroll' },
  styles: `
    :host {
      display: flex;
      flex: none;
      flex-wrap: wrap;
      gap: var(--vm-2);
      max-height: min(160px, 20vh);
      padding: var(--vm-3) var(--vm-6);
    }
    .vm-chip:has(app-avatar) {
      padding-inline-start: 5px;
    }
  `,
  template: `
    @if (people().length - shown().length; as hiddenCount) {
      <span class="vm-chip vm-chip--field">+{{ hiddenCount }}&nbsp;</span>
    }
    @for (person of shown(); track person.linkId) {
      <span class="vm-chip vm-chip--field">
        <app-avatar size="xs" [name]="person.fullName" [picture]="person.photo" />
        <span class="vm-cut" dir="auto">{{ person.fullName }}</span>
        <button
          [appIconButton]="'Remove ' + person.fullName"
          [icon]="closeIcon"
          class="vm-icon-button--tiny"
          tabindex="-1"
          (click)="removed.emit(person)"
        ></button>
      </span>
    }
  `,
})
export class SelectedPeople {
  readonly people = input.required<readonly User[]>();
  readonly removed = output<User>();

  protected readonly closeIcon = closeOutline;
  protected readonly shown = computed(() => this.people().slice(-MAX_CHIPS));

  constructor() {
    const strip = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
    const latest = computed(() => this.people().at(-1)?.linkId);
    afterRenderEffect(() => {
      if (latest()) strip.scrollTop = strip.scrollHeight;
    });
  }
}

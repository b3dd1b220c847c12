import { ChangeDetectionStrategy, Component, input } from '@angular/core';
import { Icon } from './icon';
import { Tooltip } from './tooltip';

export interface Switch {
  name: 'freeze' | 'focus' | 'mute' | 'pin' | 'close';
  icon: string;
  tooltip: string;
  label: string;
  isActive?: boolean;
  isDisabled?: boolean;
  press: () => unknown;
}

/** The small switches on a column's top edge. */
@Component({
  selector: 'app-switch-strip',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Icon, Tooltip],
  host: { class: 'chat-thread-floating-actions' },
  template: `
    @for (switch of switches(); track switch.name) {
      <button
        type="button"
        class="chat-thread-floating-button chat-thread-floating-button--{{ switch.name }}"
        [class.chat-thread-floating-button--active]="switch.isActive"
        [attr.aria-label]="switch.label"
        [appTooltip]="switch.tooltip"
        [disabled]="switch.isDisabled"
        (click)="switch.press(); $event.stopPropagation()"
      >
        <app-icon [icon]="switch.icon" [class.vm-icon--pin]="switch.name === 'pin'" />
      </button>
    }
  `,
})
export class SwitchStrip {
  readonly switches = input.required<readonly Switch[]>();
}

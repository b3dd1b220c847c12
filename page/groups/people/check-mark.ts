import { ChangeDetectionStrategy, Component, input } from '@angular/core';
import { checkmarkOutline } from 'ionicons/icons';
import { Icon } from '@ui/icon';

/** The look of a check box, for a row or button that is itself the control. */
@Component({
  selector: 'app-check-mark',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Icon],
  host: { class: 'vm-check', '[class.is-on]': 'isOn()' },
  template: '<app-icon class="vm-icon--xs" [icon]="icon" />',
})
export class CheckMark {
  readonly isOn = input.required<boolean>();
  protected readonly icon = checkmarkOutline;
}

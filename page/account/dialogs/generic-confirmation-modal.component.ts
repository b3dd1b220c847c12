import { ChangeDetectionStrategy, Component, inject, input } from '@angular/core';
import { OverlayHandle } from '@ui/overlays';
import { TwoButtonsComponent } from './two-buttons.component';

/** Any question that is answered with the role "Yes" or "No", whatever the buttons are called. */
@Component({
  selector: 'app-generic-confirmation-modal',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [TwoButtonsComponent],
  host: { class: 'vm-dialog vm-dialog--ask' },
  template: `
    <header class="vm-dialog__head">
      <h2 class="vm-dialog__title">{{ title() }}</h2>
    </header>
    <app-two-buttons
      [left]="{ label: isOptionCancelOK() ? 'Cancel' : 'No', id: 'logout-no' }"
      [right]="{ label: isOptionCancelOK() ? 'Ok' : 'Yes', id: 'logout-yes', isDestructive: isDestructive() }"
      (leftPressed)="handle.dismiss(undefined, 'No')"
      (rightPressed)="handle.dismiss(undefined, 'Yes')"
    />
  `,
})
export class GenericConfirmationModalComponent {
  protected readonly handle = inject(OverlayHandle);

  readonly title = input('');
  readonly isOptionCancelOK = input(false);
  readonly isDestructive = input(false);
}

import { ChangeDetectionStrategy, Component, inject, input } from '@angular/core';
import { OverlayHandle } from '@ui/overlays';
import { TwoButtonsComponent } from '../../dialogs/two-buttons.component';

/** Closes with the role "ok" or "edit". */
@Component({
  selector: 'app-register-confirmation',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [TwoButtonsComponent],
  host: { class: 'vm-dialog vm-dialog--ask' },
  template: `
    <header class="vm-dialog__head">
      <h2 class="vm-dialog__title">We will be verifying the phone number:<br />{{ mobileNumber() }}</h2>
    </header>
    <div class="vm-dialog__body">Is this OK, or would you like to edit the number?</div>
    <app-two-buttons
      [left]="{ label: 'Edit' }"
      [right]="{ label: 'Ok' }"
      (leftPressed)="handle.dismiss(undefined, 'edit')"
      (rightPressed)="handle.dismiss(undefined, 'ok')"
    />
  `,
})
export class RegisterConfirmationComponent {
  protected readonly handle = inject(OverlayHandle);

  readonly mobileNumber = input.required<string>();
}

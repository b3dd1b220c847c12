import { ChangeDetectionStrategy, Component, computed, inject, input } from '@angular/core';
import { OverlayHandle } from '@ui/overlays';
import { Question } from '../../dialogs/question';

/** Closes with the role "ok" or "edit". */
@Component({
  selector: 'app-register-confirmation',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Question],
  host: { class: 'vm-dialog vm-dialog--ask' },
  template: `
    <app-question
      [heading]="heading()"
      [left]="{ label: 'Edit' }"
      [right]="{ label: 'Ok' }"
      (leftPressed)="handle.dismiss(undefined, 'edit')"
      (rightPressed)="handle.dismiss(undefined, 'ok')"
      >Is this OK, or would you like to edit the number?</app-question
    >
  `,
})
export class RegisterConfirmationComponent {
  readonly mobileNumber = input.required<string>();

  protected readonly handle = inject(OverlayHandle);
  protected readonly heading = computed(() => `We will be verifying the phone number:\n${this.mobileNumber()}`);
}

/*
 * Shows the opener's title above two answers and reports the pressed one as the role, without
 * data. `AccountDialogs.confirm` turns the role "Yes" into true and any other ending into false,
 * so the roles must stay the same whatever the labels say.
 */
import { ChangeDetectionStrategy, Component, inject, input } from '@angular/core';
import { OverlayHandle } from '@ui/overlays';
import { Question } from './question';

/** Any question that is answered with the role "Yes" or "No", whatever the buttons are called. */
@Component({
  selector: 'app-generic-confirmation-modal',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Question],
  host: { class: 'vm-dialog vm-dialog--ask' },
  template: `
    <app-question
      [heading]="title()"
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
  /**
   * Reaches the right button only, so nothing is red while the highlight is on the left.
   */
  readonly isDestructive = input(false);
}

/*
 * Puts one fixed question to the user and hands the answer to whoever opened the dialog, through
 * its overlay handle.
 */
import { ChangeDetectionStrategy, Component, inject, input } from '@angular/core';
import { OverlayHandle } from '@ui/overlays';
import { Question } from './question';

export type ActionConfirmationType = 'generic' | 'logout' | 'mobileOfflineAppEnter';

/** Closes with its type as data and the role "Yes" or "No". */
@Component({
  selector: 'app-action-confirmation',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Question],
  host: { class: 'vm-dialog vm-dialog--ask', '(keydown.escape)': '$event.preventDefault()' },
  template: `
    <app-question
      heading="Are you sure you want to continue?"
      [left]="{ label: 'No' }"
      [right]="{ label: 'Yes' }"
      (leftPressed)="handle.dismiss(type(), 'No')"
      (rightPressed)="handle.dismiss(type(), 'Yes')"
    />
  `,
})
export class ActionConfirmationComponent {
  protected readonly handle = inject(OverlayHandle);

  /**
   * Changes nothing in what is shown. It is read at the press and goes back as data, "generic"
   * when the opener passed none.
   */
  readonly type = input<ActionConfirmationType>('generic');
}

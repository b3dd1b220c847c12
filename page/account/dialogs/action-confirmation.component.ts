import { ChangeDetectionStrategy, Component, inject, input } from '@angular/core';
import { OverlayHandle } from '@ui/overlays';
import { TwoButtonsComponent } from './two-buttons.component';

export type ActionConfirmationType = 'generic' | 'logout' | 'mobileOfflineAppEnter';

/** Closes with its type as data and the role "Yes" or "No". */
@Component({
  selector: 'app-action-confirmation',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [TwoButtonsComponent],
  host: { class: 'vm-dialog vm-dialog--ask', '(keydown.escape)': '$event.preventDefault()' },
  template: `
    <header class="vm-dialog__head"><h2 class="vm-dialog__title">Are you sure you want to continue?</h2></header>
    <app-two-buttons
      [left]="{ label: 'No' }"
      [right]="{ label: 'Yes' }"
      (leftPressed)="handle.dismiss(type(), 'No')"
      (rightPressed)="handle.dismiss(type(), 'Yes')"
    />
  `,
})
export class ActionConfirmationComponent {
  protected readonly handle = inject(OverlayHandle);

  readonly type = input<ActionConfirmationType>('generic');
}

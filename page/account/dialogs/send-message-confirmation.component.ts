/*
 * Shows the opener's warning about one recipient and hands back the decision. The button at the
 * foot closes with the role "Yes" and no data, the one in the head with data and no role, so the
 * opener should send on "Yes" alone. The 30 days are mere wording: nothing here measures the
 * absence, which the opener has to judge before.
 */
import { ChangeDetectionStrategy, Component, inject, input } from '@angular/core';
import { Icon } from '@ui/icon';
import { IconButton } from '@ui/icon-button';
import { OverlayHandle } from '@ui/overlays';
import { closeOutline, moonOutline } from 'ionicons/icons';

/** Warns that a recipient has been away for long. Closes with the role "Yes" when the message is to go all the same. */
@Component({
  selector: 'app-send-message-confirmation',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Icon, IconButton],
  host: { class: 'vm-dialog vm-dialog--ask', '(keydown.escape)': '$event.preventDefault()' },
  template: `
    <header class="vm-dialog__head">
      <h2 class="vm-dialog__title">Send Message</h2>
      <button
        appIconButton="Close"
        [icon]="icons.close"
        (click)="handle.dismiss({ closeBtnClicked: true, type: 'dismiss' })"
      ></button>
    </header>
    <div class="vm-dialog__body vm-empty">
      <app-icon [icon]="icons.away" />
      <span
        >We've noticed <b dir="auto">{{ name() }}</b> is not active on Velmora for more than 30 days.</span
      >
    </div>
    <footer class="vm-dialog__foot">
      <button type="button" cdkFocusInitial class="vm-button vm-button--primary" (click)="handle.dismiss(undefined, 'Yes')">
        Send Message Anyway
      </button>
    </footer>
  `,
})
export class SendMessageConfirmationComponent {
  /**
   * Required: Angular throws when it is read without a value. The template shows it with
   * `dir="auto"`, so a right-to-left name keeps its own direction.
   */
  readonly name = input.required<string>();

  protected readonly handle = inject(OverlayHandle);
  protected readonly icons = { close: closeOutline, away: moonOutline };
}

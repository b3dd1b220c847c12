/*
 * Offers a retry or going on without the phone, and closes with the choice as its role. The
 * buttons close it directly. `confirmOfflineEntry` takes a longer way: it hides this dialog, opens
 * a second question and skips only after a yes.
 */
import { ChangeDetectionStrategy, Component, inject, signal } from '@angular/core';
import { Icon } from '@ui/icon';
import { OverlayHandle, Overlays } from '@ui/overlays';
import { logoAndroid, logoApple } from 'ionicons/icons';
import { ActionConfirmationComponent } from './action-confirmation.component';
import { Question } from './question';

/** Tells that the phone does not answer. Closes with the role "retry" or "skip". */
@Component({
  selector: 'app-phone-not-connected',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Icon, Question],
  host: {
    class: 'vm-dialog vm-dialog--ask',
    '[hidden]': 'isConfirming()',
    '(keydown.escape)': '$event.preventDefault()',
  },
  template: `
    <app-question
      heading="Connection Failed"
      [left]="{ label: 'Retry' }"
      [right]="{ label: 'Skip' }"
      (leftPressed)="retry()"
      (rightPressed)="skip()"
    >
      <p><app-icon [icon]="icons.apple" />Make sure your Apple mobile device has internet connection properly set up.</p>
      <p><app-icon [icon]="icons.android" />Make sure your Android device has internet connection properly set up.</p>
    </app-question>
  `,
  styles: `
    p {
      display: flex;
      gap: var(--vm-5);
      margin: 0 0 var(--vm-4);
    }
  `,
})
export class PhoneNotConnectedComponent {
  private readonly handle = inject(OverlayHandle);
  private readonly overlays = inject(Overlays);

  protected readonly icons = { apple: logoApple, android: logoAndroid };
  /**
   * Bound to `hidden` on the host: the dialog goes out of sight but stays open, so it can come
   * back as it was.
   */
  protected readonly isConfirming = signal(false);

  /** Steps back behind the question whether to go on without the phone, and returns unless that is answered with yes. */
  async confirmOfflineEntry(): Promise<void> {
    this.isConfirming.set(true);
    const options = { id: 'action-confirmation', inputs: { type: 'mobileOfflineAppEnter' } };
    // Settles however the question is closed; anything but "Yes" brings this dialog back.
    const { role } = await this.overlays.open(ActionConfirmationComponent, options).didDismiss;
    // The dialog stays hidden on this path, so it does not show up again just before it closes.
    if (role === 'Yes') this.skip();
    else this.isConfirming.set(false);
  }

  /**
   * The data is the same as in `skip`, so an opener has to go by the role.
   */
  protected retry(): void {
    void this.handle.dismiss({ dismissed: true }, 'retry');
  }

  protected skip(): void {
    void this.handle.dismiss({ dismissed: true }, 'skip');
  }
}

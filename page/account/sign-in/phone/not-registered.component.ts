import { ChangeDetectionStrategy, Component, inject } from '@angular/core';
import { ShellBridge } from '@core/shell/shell-bridge';
import { OverlayHandle } from '@ui/overlays';
import { TwoButtonsComponent } from '../../dialogs/two-buttons.component';
import { addressOf } from '../../links/maker-pages';

@Component({
  selector: 'app-not-registered',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [TwoButtonsComponent],
  host: { class: 'vm-dialog vm-dialog--ask' },
  template: `
    <div class="vm-dialog__body">
      <p>
        This number is not registered with any Velmora account. To use the desktop application, you need Velmora to be installed
        in the device using this phone number.
      </p>
      You can download the mobile version from
      <a class="vm-link" [href]="downloadPage" (click)="$event.preventDefault(); shellBridge.openInBrowser(downloadPage)">{{
        downloadPage
      }}</a>
    </div>
    <app-two-buttons [right]="{ label: 'ok' }" (rightPressed)="handle.dismiss()" />
  `,
  styles: `
    p {
      margin: var(--vm-7) 0 var(--vm-5);
      color: var(--vm-text);
    }
  `,
})
export class NotRegisteredComponent {
  protected readonly handle = inject(OverlayHandle);
  protected readonly shellBridge = inject(ShellBridge);
  protected readonly downloadPage = addressOf('/dl');
}

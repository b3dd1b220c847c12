import { ChangeDetectionStrategy, Component, inject } from '@angular/core';
import { ShellBridge } from '@core/shell/shell-bridge';
import { OverlayHandle } from '@ui/overlays';
import { Question } from '../../dialogs/question';
import { addressOf } from '../../links/maker-pages';

@Component({
  selector: 'app-not-registered',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Question],
  host: { class: 'vm-dialog vm-dialog--ask' },
  template: `
    <app-question heading="Number not registered" [right]="{ label: 'ok' }" (rightPressed)="handle.dismiss()">
      <p>
        This number is not registered with any Velmora account. To use the desktop application, you need Velmora to be installed
        in the device using this phone number.
      </p>
      You can download the mobile version from
      <a class="vm-link" [href]="downloadPage" (click)="$event.preventDefault(); shellBridge.openInBrowser(downloadPage)">{{
        downloadPage
      }}</a>
    </app-question>
  `,
  styles: `
    p {
      margin: 0 0 var(--vm-5);
    }
  `,
})
export class NotRegisteredComponent {
  protected readonly handle = inject(OverlayHandle);
  protected readonly shellBridge = inject(ShellBridge);
  protected readonly downloadPage = addressOf('/dl');
}

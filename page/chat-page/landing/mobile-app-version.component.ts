/*
 * Shows a QR code for the download page next to buttons for the app stores. The code is computed
 * once when the component is created, and the template draws it as a single SVG path. A store
 * button opens its address through ShellBridge.
 */
import { ChangeDetectionStrategy, Component, inject } from '@angular/core';
import { addressOf } from '@account/links/maker-pages';
import { environment } from '@core/environment';
import { ShellBridge } from '@core/shell/shell-bridge';
import { Icon } from '@ui/icon';
import { logoAppleAppstore, logoGooglePlaystore } from 'ionicons/icons';
import { generate } from 'lean-qr';
import { toSvgPath } from 'lean-qr/extras/svg';

/** Asks the person to update the app on the phone. */
@Component({
  selector: 'app-mobile-app-version',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Icon],
  styleUrl: './landing.css',
  template: `
    <svg class="code" role="img" aria-label="Download page" [attr.viewBox]="'-4 -4 ' + (code.size + 8) + ' ' + (code.size + 8)">
      <path [attr.d]="outline" />
    </svg>
    <h1>Install Latest Velmora App on Your Mobile</h1>
    <p>For more features and better user experience please update your mobile app to the latest version.</p>
    <div class="choices">
      @for (store of stores; track store.name) {
        <button
          type="button"
          class="vm-button vm-button--outlined vm-button--large"
          (click)="shellBridge.openInBrowser(store.url)"
        >
          <app-icon [icon]="store.icon" />{{ store.name }}
        </button>
      }
    </div>
  `,
})
export class MobileAppVersionComponent {
  protected readonly shellBridge = inject(ShellBridge);

  /** Leads the phone that reads it to where the app is to be had. */
  protected readonly code = generate(addressOf('/dl'));
  /**
   * Reads code, so it must stay below that field. The path uses one unit per module, and the
   * viewBox adds a margin of 4 units on each side that scanners need: a code of size 25 gets '-4
   * -4 33 33'.
   */
  protected readonly outline = toSvgPath(this.code);
  /**
   * The name is both the button's text and the key that the template tracks, so it must be unique.
   */
  protected readonly stores = [
    { name: 'Google Play', icon: logoGooglePlaystore, url: environment.mobileAppUrls.android },
    { name: 'App Store', icon: logoAppleAppstore, url: environment.mobileAppUrls.ios },
  ];
}

import { ChangeDetectionStrategy, Component, inject } from '@angular/core';
import { environment } from '@core/environment';
import { ShellBridge } from '@core/shell/shell-bridge';
import { Icon } from '@ui/icon';
import { logoAppleAppstore, logoGooglePlaystore, phonePortraitOutline } from 'ionicons/icons';

/** Asks the person to update the app on the phone. */
@Component({
  selector: 'app-mobile-app-version',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Icon],
  styleUrl: './landing.css',
  template: `
    <app-icon class="phone" [icon]="phone" />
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

  protected readonly phone = phonePortraitOutline;
  protected readonly stores = [
    { name: 'Google Play', icon: logoGooglePlaystore, url: environment.mobileAppUrls.android },
    { name: 'App Store', icon: logoAppleAppstore, url: environment.mobileAppUrls.ios },
  ];
}

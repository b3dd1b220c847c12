import { ChangeDetectionStrategy, Component, computed, inject, input } from '@angular/core';
import type { QueryType } from '@core/records';
import { getMobileAppVersion } from '@core/device/stored-keys';
import { PhoneVersion } from '@relay/phone/phone-version';
import { OverlayHandle } from '@ui/overlays';
import { Question } from '../dialogs/question';
import { LogoutModalType } from '../dialogs/logout-confirmation.component';
import { LogoutService } from '../sync/logout.service';

/** Tells that the phone's app is too old, and which version would serve. */
@Component({
  selector: 'app-version-compatibility',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Question],
  host: { class: 'vm-dialog vm-dialog--ask' },
  template: `
    <app-question
      [heading]="heading()"
      [left]="{ label: 'Log out', id: 'logout-button' }"
      [right]="{ label: 'Retry', id: 'continue-button' }"
      (leftPressed)="onLogout()"
      (rightPressed)="onContinueClick()"
    >
      @if (phone(); as phone) {
        You are currently on version <b>{{ phone.version }}</b>, please update your mobile application to continue.
      } @else {
        @if (descriptor().android_min_version) {
          <p>
            <b>Android: {{ descriptor().android_min_version }}</b
            ><br /><b>iOS: {{ descriptor().ios_min_version }}</b>
          </p>
        }
        Please update your mobile application to continue.
      }
    </app-question>
  `,
  styles: `
    b {
      font-weight: 600;
      color: var(--vm-text);
    }
    p {
      margin: 0 0 var(--vm-4);
    }
  `,
})
export class VersionCompatibilityComponent {
  private readonly handle = inject(OverlayHandle);
  private readonly logoutService = inject(LogoutService);
  protected readonly descriptor = inject(PhoneVersion).velmoraJson;

  /** The query whose answer was refused, if any. */
  readonly queryType = input<QueryType>();

  /** Absent for an app so old that it reports no version. */
  protected readonly phone = computed(() => {
    const [platform, version] = (getMobileAppVersion() ?? '').split('_');
    if (!version) return undefined;
    return platform === 'android'
      ? { platform: 'Android', version, required: this.descriptor().android_min_version }
      : { platform: 'iOS', version, required: this.descriptor().ios_min_version };
  });

  protected readonly heading = computed(() => {
    const phone = this.phone();
    return phone
      ? `Minimum required Velmora ${phone.platform} app version ${phone.required}`
      : 'Minimum required Velmora app versions';
  });

  protected onContinueClick(): void {
    void this.handle.dismiss({ dismissed: true, queryType: this.queryType() }, 'continue');
  }

  protected onLogout(): void {
    void this.logoutService.askAndLogOut(LogoutModalType.version);
  }
}

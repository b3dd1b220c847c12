import { WindowEvents } from '@account/host/window-events.service';
import { computed, inject, Injectable, signal } from '@angular/core';
import { takeUntilDestroyed, toSignal } from '@angular/core/rxjs-interop';
import { UserState } from '@core/state/user-state';
import { getAppVersion, getMobileAppPlatform } from '@core/device/stored-keys';
import { ConnectionState } from '@relay/connection/connection-state';
import { PhoneVersion } from '@relay/phone/phone-version';
import { filter, startWith } from 'rxjs';
import { UpdateService } from '@account/update/update.service';
import { LoggerService } from '@core/logging/logger.service';
import { isUpdateAvailable } from '@core/records';
import { ShellBridge } from '@core/shell/shell-bridge';
import { PingPongService } from '@relay/connection/ping-pong.service';

const RECONNECTING_MS = 1500;
const PHONES: Partial<Record<string, string>> = { ios: 'Apple mobile', android: 'Android', '': 'mobile' };

/** What the top of the sidebar has to tell: no connection, no phone, a newer version, a phone's app that is too old. */
@Injectable()
export class ListBanners {
  private readonly connections = inject(ConnectionState);
  private readonly users = inject(UserState);
  private readonly phoneVersion = inject(PhoneVersion);
  private readonly windowEvents = inject(WindowEvents);
  private readonly pingPongService = inject(PingPongService);
  private readonly updateService = inject(UpdateService);
  private readonly shellBridge = inject(ShellBridge);
  private readonly loggerService = inject(LoggerService);

  private readonly isPPActive = toSignal(this.pingPongService.isPongActive, { requireSync: true });

  readonly hasInternetConnection = toSignal(this.connections.connectionStatus, { requireSync: true });
  readonly isPhoneUnreachable = computed(() => !this.isPPActive() && this.users.hasMobileDevice());
  readonly isShowAppMinVersionModal = toSignal(this.phoneVersion.mobileAppRequiredVersionEvent$);
  readonly reconnecting = signal(false);

  /** The latest version, when it is newer than this one. */
  readonly newerVersion = computed(() => {
    const { version_name } = this.phoneVersion.velmoraJson();
    return isUpdateAvailable(getAppVersion(), version_name) ? version_name : undefined;
  });

  constructor() {
    this.windowEvents.isAppForegroundFromBackground
      .pipe(filter(Boolean), startWith(true), takeUntilDestroyed())
      .subscribe(() => this.checkForUpdate());
  }

  phoneHint(): string {
    const phone = PHONES[getMobileAppPlatform() ?? ''];
    return phone ? `Make sure your ${phone} device has internet connection properly set up.` : '';
  }

  /** The connections return by themselves; this only shows that they are being tried. */
  onTryReconnect(): void {
    this.reconnecting.set(true);
    setTimeout(() => this.reconnecting.set(false), RECONNECTING_MS);
  }

  downloadLatestApp(): void {
    const { store } = this.phoneVersion.velmoraJson();
    if (store) this.shellBridge.openInBrowser(store);
  }

  private checkForUpdate(): void {
    this.updateService
      .checkUpdateAvailability()
      .catch((error) => this.loggerService.error('ConvoList: error during getting app update info', error));
  }
}

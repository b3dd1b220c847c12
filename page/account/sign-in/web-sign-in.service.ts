import { inject, Injectable, signal } from '@angular/core';
import { environment } from '@core/environment';
import { LoggerService } from '@core/logging/logger.service';
import { AppInfo } from '@core/shell/app-info';
import { ShellBridge } from '@core/shell/shell-bridge';
import type { TokenAnswer } from '@core/records';
import { getDeviceId } from '@core/device/stored-keys';
import { AuthService } from '../auth/auth.service';
import { statusOf } from '../backend-api';
import { AccountDialogs } from '../dialogs/account-dialogs.service';
import { AlertType } from '../dialogs/alert-type';
import { LogoutService } from '../sync/logout.service';
import { DeviceRegistration } from './device-registration.service';

/** Signing in on the maker's web page, which answers with a link that carries a grant token. */
@Injectable({ providedIn: 'root' })
export class WebSignIn {
  private readonly auth = inject(AuthService);
  private readonly registration = inject(DeviceRegistration);
  private readonly appInfo = inject(AppInfo);
  private readonly logoutService = inject(LogoutService);
  private readonly shellBridge = inject(ShellBridge);
  private readonly dialogs = inject(AccountDialogs);
  private readonly logger = inject(LoggerService);

  /** The welcome screen shows the progress in place of its button. */
  readonly showProgress = signal(false);

  private prevGrantToken = '';

  /** Opens the sign-in page in the system's browser. Without a connection it says so, and "Retry" tries again. */
  async begin(): Promise<void> {
    try {
      await this.appInfo.requestAppInfoFromShell();
      const deviceId = await this.auth.deviceIdEncryption(getDeviceId() ?? '');
      this.shellBridge.openInBrowser(`${environment.loginUrl}&device_id=${encodeURIComponent(deviceId)}`);
      this.logger.log('WebSignIn: login url opened');
    } catch (error) {
      this.logger.error('WebSignIn: the device id could not be encrypted', error);
      if (statusOf(error) !== 0) return this.dialogs.alert(AlertType.genericError);
      await this.dialogs.presentNoInternetModal();
      await this.begin();
    }
  }

  /** Turns a grant token into a registered device. Each token is tried once, and one at a time. */
  async complete(grantToken: string): Promise<void> {
    if (grantToken === this.prevGrantToken || this.showProgress()) return;
    this.prevGrantToken = grantToken;
    this.showProgress.set(true);
    let tokens: TokenAnswer;
    try {
      await this.appInfo.requestAppInfoFromShell();
      tokens = await this.auth.getNewAccessTokenFromGrantToken(grantToken);
    } catch (error) {
      this.logger.error('WebSignIn: the grant token was not exchanged', error);
      await this.dialogs.alert(AlertType.genericError);
      return this.logoutService.restart();
    }
    const isRegistered = await this.registration.signIn(tokens);
    this.showProgress.set(false);
    if (!isRegistered) await this.dialogs.alert(AlertType.genericError);
  }
}

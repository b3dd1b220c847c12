import { inject, Injectable } from '@angular/core';
import { environment } from '@core/environment';
import { LoggerService } from '@core/logging/logger.service';
import type { HalyardCall, HalyardLaunchParameters } from '@core/records';
import { ShellBridge } from '@core/shell/shell-bridge';
import { UserState } from '@core/state/user-state';
import { Toasts } from '@ui/overlays';
import { getApiKey } from './call-requests';
import { getPlatformNameForUpdate } from '@core/device/platform';
import { getDeviceId } from '@core/device/stored-keys';
import { AuthService } from '../auth/auth.service';
import { UserService } from '../directory/user.service';

const CALLS_APP_ID = 'velm-call-extension';

/** Has the shell start the calls program, with a session of its own, and is the way to it. */
@Injectable({ providedIn: 'root' })
export class CallsLauncher {
  private readonly auth = inject(AuthService);
  private readonly userService = inject(UserService);
  private readonly users = inject(UserState);
  private readonly shellBridge = inject(ShellBridge);
  private readonly logger = inject(LoggerService);

  private launching?: Promise<void>;

  constructor() {
    const toasts = inject(Toasts);
    const say = () => toasts.presentToast('Velmora Calls is not installed on this computer');
    this.shellBridge.bridge.on('no calls program', say);
  }

  /** Once for the page. A failure is only logged, since messages work without calls; the next request tries again. */
  launch(): Promise<void> {
    return (this.launching ??= this.open().catch((error: unknown) => {
      this.launching = undefined;
      this.logger.error('DataSyncPage: the calls program was not started', error);
    }));
  }

  /** No answer comes back. A request that overtook the program's start would find nobody. */
  request(call: HalyardCall): void {
    void this.launch().then(() => this.shellBridge.bridge.send('make-halyard-call', call));
  }

  private async open(): Promise<void> {
    if (!this.shellBridge.isInShell) return;
    const parameters = await this.launchParameters();
    if (this.auth.isLoggedIn) this.shellBridge.bridge.send('open-halyard', parameters);
  }

  private async launchParameters(): Promise<HalyardLaunchParameters> {
    const mqtt = await this.auth.getMqttConfig();
    const access = await this.auth.getApiAccessToken(CALLS_APP_ID, getApiKey());
    const userId = this.users.getCurrentUserId();
    const user = await this.userService.getUserDetails(userId);
    const deviceId = getDeviceId() ?? '';
    return {
      caller: user?.phone ?? '',
      callerName: user?.serverName ?? '',
      callerAvatarUrl: user?.photo ?? '',
      userId,
      linkId: this.users.getCurrentUserLinkId(),
      deviceId,
      deviceType: getPlatformNameForUpdate(),
      encryptedDeviceId: await this.auth.deviceIdEncryption(deviceId),
      encryptionVersion: this.auth.fireBaseKeyVersion(),
      accessToken: access.access_token,
      refreshToken: access.refresh_token,
      mqttClient: access.mqtt_client,
      mqttCeClient: access.mqtt_ce_client,
      mqttUser: access.mqtt_username,
      mqttPassword: access.mqtt_password,
      mqtt,
      groupId: '',
      suffix: environment.velmoraCallSuffix,
    };
  }
}

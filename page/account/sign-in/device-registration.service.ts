import { inject, Injectable } from '@angular/core';
import { Router } from '@angular/router';
import { LoggerService } from '@core/logging/logger.service';
import type { RegisterInfoResponse } from '@core/records';
import { UserState } from '@core/state/user-state';
import { getDeviceType } from '@core/device/platform';
import { setSignalDeviceId } from '@core/device/stored-keys';
import { SignalManagerService } from '@relay/encryption/signal-manager.service';
import { firstValueFrom } from 'rxjs';
import { AuthService } from '../auth/auth.service';
import { UserService } from '../directory/user.service';
import { ShellEvents } from '../host/shell-events.service';
import { pause } from '../pause';
import { SessionWipe } from '../session/session-wipe.service';

const HIGHEST_DEVICE_ID = 2 ** 31 - 1;
/** Time for the back end to add the new device to the account's groups. */
const SETTLING_MS = 1500;

/** The end of both ways to sign in: the device gets its Signal identity and its access to the relay. */
@Injectable({ providedIn: 'root' })
export class DeviceRegistration {
  private readonly auth = inject(AuthService);
  private readonly userService = inject(UserService);
  private readonly signalManager = inject(SignalManagerService);
  private readonly shellEvents = inject(ShellEvents);
  private readonly sessionWipe = inject(SessionWipe);
  private readonly users = inject(UserState);
  private readonly router = inject(Router);
  private readonly logger = inject(LoggerService);

  /** Needs tokens, and leads on to the synchronisation. False after a failure, which leaves no partial session. */
  async register(): Promise<boolean> {
    try {
      this.store(await this.sendBundle());
    } catch (error) {
      this.logger.error('DeviceRegistration: error during register-info', error);
      await this.sessionWipe.wipe();
      return false;
    }
    await pause(SETTLING_MS);
    this.auth.verifyToken = null;
    await this.router.navigate(['/data-sync'], { queryParams: { from: 'otp' }, replaceUrl: true });
    return true;
  }

  private async sendBundle(): Promise<RegisterInfoResponse> {
    const bundle = await this.signalManager.initialize();
    if (!bundle) throw new Error('No Signal identity could be made');
    // From 1, since a user record reads 0 as no device.
    const deviceId = 1 + Math.floor(Math.random() * HIGHEST_DEVICE_ID);
    setSignalDeviceId(deviceId);
    return firstValueFrom(
      this.userService.registerUserInfo({
        ...bundle,
        apns_id: '',
        gcm_id: this.shellEvents.pushToken,
        device_type: getDeviceType(),
        device_id: deviceId,
      }),
    );
  }

  private store(answer: RegisterInfoResponse): void {
    this.users.setCurrentUserLinkId(answer.link_id);
    this.users.setCurrentUserId(answer.user_id);
    this.auth.setMqttPersistentClient(answer.mqtt_persistent_client ?? '');
    this.auth.setMqttNonPersistentClient(answer.mqtt_non_persistent_client ?? '');
    this.auth.setMqttUserName(answer.mqtt_username ?? '');
    this.auth.setMqttPassword(answer.mqtt_password ?? '');
    this.auth.setMqttClusterId(answer.cluster_id ?? '');
    if (!this.auth.isAllMqttFieldsAvailable()) throw new Error('The answer gives no access to the relay');
    this.logger.log('DeviceRegistration: registered', answer.user_id);
  }
}

import { inject, Injectable } from '@angular/core';
import { Router } from '@angular/router';
import { LoggerService } from '@core/logging/logger.service';
import type { TokenAnswer } from '@core/records';
import { getDeviceType } from '@core/device/platform';
import { DbOperationService } from '@db/db-operation.service';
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

/** Gives the device its Signal identity and its access to the relay. */
@Injectable({ providedIn: 'root' })
export class DeviceRegistration {
  private readonly auth = inject(AuthService);
  private readonly db = inject(DbOperationService);
  private readonly userService = inject(UserService);
  private readonly signalManager = inject(SignalManagerService);
  private readonly shellEvents = inject(ShellEvents);
  private readonly sessionWipe = inject(SessionWipe);
  private readonly router = inject(Router);
  private readonly logger = inject(LoggerService);

  private registration?: Promise<void>;

  /**
   * The end of both ways to sign in: takes the place of the session before, and leads on to the synchronisation. False after a
   * failure, which leaves no partial session.
   */
  async signIn(tokens: TokenAnswer): Promise<boolean> {
    try {
      await this.sessionWipe.wipe();
      this.auth.beginSession(tokens);
      await this.register();
    } catch (error) {
      this.logger.error('DeviceRegistration: error during register-info', error);
      await this.sessionWipe.wipe();
      return false;
    }
    this.auth.verifyToken = null;
    await this.router.navigate(['/data-sync'], { queryParams: { from: 'otp' }, replaceUrl: true });
    return true;
  }

  /**
   * Needs tokens. Whatever the device had been registered with before is worth nothing afterwards. Callers share a registration
   * under way: of two, the back end could keep the keys of one and this device those of the other.
   */
  register(): Promise<void> {
    return (this.registration ??= this.registerAnew().finally(() => (this.registration = undefined)));
  }

  private async registerAnew(): Promise<void> {
    const bundle = await this.signalManager.initialize();
    if (!bundle) throw new Error('No Signal identity could be made');
    // From 1, since a user record reads 0 as no device.
    const deviceId = 1 + Math.floor(Math.random() * HIGHEST_DEVICE_ID);
    const answer = await firstValueFrom(
      this.userService.registerUserInfo({
        ...bundle,
        apns_id: '',
        gcm_id: this.shellEvents.pushToken,
        device_type: getDeviceType(),
        device_id: deviceId,
      }),
    );
    // Fetched again for the new device.
    await this.db.versionTable.noteHoldings({ hasContacts: false, hasConversations: false, hasGroups: false, contactVersion: 0 });
    this.auth.storeRegistration(answer, deviceId);
    this.logger.log('DeviceRegistration: registered', answer.user_id);
    await pause(SETTLING_MS);
  }
}

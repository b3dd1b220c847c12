import { HttpErrorResponse } from '@angular/common/http';
import { ChangeDetectionStrategy, Component, inject, signal, viewChild } from '@angular/core';
import { Router } from '@angular/router';
import { LoggerService } from '@core/logging/logger.service';
import { AppInfo } from '@core/shell/app-info';
import { getDeviceType } from '@core/device/platform';
import { getDeviceId, getDeviceName } from '@core/device/stored-keys';
import { Overlays } from '@ui/overlays';
import { AuthService } from '../../auth/auth.service';
import { statusOf } from '../../backend-api';
import { AccountDialogs } from '../../dialogs/account-dialogs.service';
import { AlertType } from '../../dialogs/alert-type';
import { pause } from '../../pause';
import { NotRegisteredComponent } from './not-registered.component';
import { PhoneField } from './phone-field';
import { RegisterConfirmationComponent } from './register-confirmation.component';

const TO_CODE_SCREEN_MS = 1500;

/** Asks for the account's phone number, to which the back end then sends a code. */
@Component({
  selector: 'app-register',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [PhoneField],
  host: { class: 'vm-page' },
  templateUrl: './register.page.html',
  styleUrls: ['../sign-in-screen.css', './register.page.css'],
})
export class RegisterPage {
  private readonly auth = inject(AuthService);
  private readonly appInfo = inject(AppInfo);
  private readonly dialogs = inject(AccountDialogs);
  private readonly overlays = inject(Overlays);
  private readonly router = inject(Router);
  private readonly logger = inject(LoggerService);
  private readonly numberField = viewChild.required(PhoneField);

  protected readonly isSending = signal(false);

  constructor() {
    this.dialogs.coverWhileOffline();
  }

  protected async next(): Promise<void> {
    const phone = this.numberField().phone();
    if (!phone || this.isSending()) return;
    const options = { id: 'register-confirmation', inputs: { mobileNumber: phone }, backdropDismiss: false };
    const { role } = await this.overlays.open(RegisterConfirmationComponent, options).didDismiss;
    if (role === 'ok') await this.requestCode(phone);
    else this.numberField().focus();
  }

  private async requestCode(phone: string): Promise<void> {
    this.isSending.set(true);
    try {
      await this.appInfo.requestAppInfoFromShell();
      await this.auth.loginSms({
        phone,
        user_device_id: getDeviceId() ?? '',
        device_name: getDeviceName(),
        device_type: getDeviceType(),
      });
    } catch (error) {
      this.logger.error('RegisterPage: error during login', error);
      this.isSending.set(false);
      return this.explain(error);
    }
    await pause(TO_CODE_SCREEN_MS);
    await this.router.navigate(['/auth/otp', phone], { replaceUrl: true });
  }

  private async explain(error: unknown): Promise<void> {
    if (!navigator.onLine) return this.dialogs.presentNoInternetModal();
    if (statusOf(error) === 404 || statusOf(error) === 403) return void this.overlays.open(NotRegisteredComponent);
    const retryTime = secondsToWait(error);
    return retryTime === undefined
      ? this.dialogs.alert(AlertType.genericError)
      : this.dialogs.alert(AlertType.requestLimit, { retryTime });
  }
}

/** Reads a refusal such as "time to resend: 45s". */
function secondsToWait(error: unknown): number | undefined {
  if (!(error instanceof HttpErrorResponse) || error.status !== 400) return undefined;
  const message = String((error.error as { message?: string } | null)?.message);
  return message.includes('time to resend') ? Number(/: (\d+)/.exec(message)?.[1] ?? 0) : undefined;
}

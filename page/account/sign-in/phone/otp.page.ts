import { ChangeDetectionStrategy, Component, DestroyRef, inject, signal, viewChild } from '@angular/core';
import { ActivatedRoute, Router, RouterLink } from '@angular/router';
import { LoggerService } from '@core/logging/logger.service';
import type { TokenAnswer } from '@core/records';
import { getDeviceId } from '@core/device/stored-keys';
import { Icon } from '@ui/icon';
import { callOutline, chatbubbleOutline } from 'ionicons/icons';
import { AuthService } from '../../auth/auth.service';
import { isTokenRefused, statusOf } from '../../backend-api';
import { AccountDialogs } from '../../dialogs/account-dialogs.service';
import { AlertType } from '../../dialogs/alert-type';
import { Countdown } from '../../dialogs/countdown';
import { ignoreHistoryButtons } from '../../host/history-buttons';
import { DeviceRegistration } from '../device-registration.service';
import { CodeInputComponent } from './code-input.component';
import { FormatTimePipe } from './format-time.pipe';

const RESEND_AFTER_SECONDS = 60;
/** After these the sign-in can only begin anew. */
const FINAL_ALERTS = [AlertType.otpExpire, AlertType.maximumAttempts, AlertType.sessionTimeout];

/** Takes the code that was sent to the phone, and has the device registered when it is the right one. */
@Component({
  selector: 'app-otp',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [CodeInputComponent, FormatTimePipe, Icon, RouterLink],
  host: { class: 'vm-page' },
  templateUrl: './otp.page.html',
  styleUrl: '../sign-in-screen.css',
  styles: `
    b {
      font-weight: 600;
      color: var(--vm-text);
    }
    .resend {
      display: flex;
      align-items: center;
      gap: var(--vm-4);
      height: 36px;
      margin: var(--vm-8) 0 var(--vm-4);
      color: var(--vm-text-2);
      font-variant-numeric: tabular-nums;
    }
    .divider {
      height: 20px;
      border-inline-start: 1px solid var(--vm-line-strong);
    }
  `,
})
export class OtpPage {
  private readonly auth = inject(AuthService);
  private readonly registration = inject(DeviceRegistration);
  private readonly dialogs = inject(AccountDialogs);
  private readonly router = inject(Router);
  private readonly destroyRef = inject(DestroyRef);
  private readonly logger = inject(LoggerService);
  private readonly codeInput = viewChild.required(CodeInputComponent);

  protected readonly icons = { text: chatbubbleOutline, call: callOutline };
  protected readonly mobileNumber = inject(ActivatedRoute).snapshot.paramMap.get('mobile');
  protected readonly countdown = new Countdown();
  protected readonly isVerifying = signal(false);
  protected readonly resending = signal<'text' | 'call' | undefined>(undefined);

  constructor() {
    ignoreHistoryButtons();
    this.dialogs.coverWhileOffline();
    this.countdown.restart(RESEND_AFTER_SECONDS);
  }

  protected async verify(otp: string): Promise<void> {
    if (this.isVerifying()) return;
    this.isVerifying.set(true);
    let tokens: TokenAnswer;
    try {
      tokens = await this.auth.verifySms({ otp, user_device_id: getDeviceId() ?? '' });
    } catch (error) {
      this.logger.error('OtpPage: error during otp verification', error);
      this.isVerifying.set(false);
      const alert = { 400: AlertType.incorrectOtp, 404: AlertType.otpExpire }[statusOf(error) ?? 0] ?? alertFor(error);
      if (alert !== AlertType.incorrectOtp && !this.destroyRef.destroyed) this.codeInput().clear();
      return this.present(alert);
    }
    if (await this.registration.signIn(tokens)) return;
    this.isVerifying.set(false);
    await this.present(AlertType.genericError, true);
  }

  protected async onResendCode(voice: boolean): Promise<void> {
    this.resending.set(voice ? 'call' : 'text');
    try {
      await this.auth.resendOtp(voice);
      if (!this.destroyRef.destroyed) this.countdown.restart(RESEND_AFTER_SECONDS);
    } catch (error) {
      this.logger.error('OtpPage: resend-otp-error', error);
      if (!this.destroyRef.destroyed || isTokenRefused(error)) void this.present(alertFor(error));
    } finally {
      this.resending.set(undefined);
    }
  }

  /** A refused token leads to the welcome screen at once; its alert is then read there. */
  private async present(alert: AlertType, isFinal = FINAL_ALERTS.includes(alert)): Promise<void> {
    await this.dialogs.alert(alert);
    if (this.destroyRef.destroyed) return;
    if (isFinal) await this.router.navigateByUrl('/auth/welcome', { replaceUrl: true });
    else this.codeInput().focus();
  }
}

function alertFor(error: unknown): AlertType {
  if (isTokenRefused(error)) return AlertType.sessionTimeout;
  return statusOf(error) === 429 ? AlertType.maximumAttempts : AlertType.genericError;
}

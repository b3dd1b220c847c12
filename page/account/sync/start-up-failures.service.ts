import { DestroyRef, inject, Injectable } from '@angular/core';
import { LoggerService } from '@core/logging/logger.service';
import { isTokenRefused, statusOf } from '../auth/backend-api';
import { AccountDialogs } from '../dialogs/account-dialogs.service';
import { AlertType } from '../dialogs/alert-type';
import { pause } from '../pause';
import { LogoutService } from '../session/logout.service';

/** A request without an answer is repeated this often behind its dialog, which so closes by itself. */
const QUIET_RETRY_MS = 3000;

/** Shows why a step of the start-up failed, and repeats it: until it succeeds, or the start-up is over. */
@Injectable()
export class StartUpFailures {
  private readonly dialogs = inject(AccountDialogs);
  private readonly logoutService = inject(LogoutService);
  private readonly logger = inject(LoggerService);

  private hasEnded = false;
  private failingSteps = 0;

  constructor() {
    inject(DestroyRef).onDestroy(() => this.end());
  }

  /** Gives the step's result, or nothing when the start-up ended before there was one. */
  async insist<Result>(step: () => Promise<Result>): Promise<Result | undefined> {
    try {
      return await step();
    } catch (error) {
      return this.repeat(step, error);
    }
  }

  /** Waits for the first try only. After a failure that matters the step is insisted on beside the run. */
  async attempt(step: () => Promise<unknown>, matters: () => boolean): Promise<void> {
    try {
      await step();
    } catch (error) {
      if (matters()) void this.repeat(step, error);
      else this.logger.warn('DataSyncPage: went on after a failure', error);
    }
  }

  /** Shows the dialog that fits the error, and settles when it is time for another try. */
  async explain(error: unknown): Promise<void> {
    if (this.hasEnded) return;
    // The screen is about to give way to the logout's. A refusal that ends no session is an error like any other.
    if (isTokenRefused(error) && this.logoutService.isLoggingOut) return pause(QUIET_RETRY_MS);
    if (statusOf(error) === 0) return Promise.race([this.dialogs.presentNoInternetModal(), pause(QUIET_RETRY_MS)]);
    return this.dialogs.alert(statusOf(error) === 500 ? AlertType.serverError : AlertType.genericError);
  }

  /** Repeats nothing more, and closes what is still shown. */
  end(): void {
    if (this.hasEnded) return;
    this.hasEnded = true;
    this.dialogs.dismissNoInternetModal();
    for (const type of [AlertType.serverError, AlertType.genericError]) this.dialogs.dismissAlert(type);
  }

  private async repeat<Result>(step: () => Promise<Result>, firstError: unknown): Promise<Result | undefined> {
    this.failingSteps++;
    try {
      for (let error = firstError; ;) {
        this.logger.error('DataSyncPage: a step failed', error);
        if (statusOf(error) !== 0) this.dialogs.dismissNoInternetModal();
        await this.explain(error);
        if (this.hasEnded) return undefined;
        try {
          return await step();
        } catch (nextError) {
          error = nextError;
        }
      }
    } finally {
      if (--this.failingSteps === 0 && !this.hasEnded) this.dialogs.dismissNoInternetModal();
    }
  }
}

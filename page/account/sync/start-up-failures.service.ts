import { DestroyRef, inject, Injectable } from '@angular/core';
import { LoggerService } from '@core/logging/logger.service';
import { statusOf } from '../backend-api';
import { AccountDialogs } from '../dialogs/account-dialogs.service';
import { AlertType } from '../dialogs/alert-type';
import { pause } from '../pause';
import { LogoutService } from './logout.service';

/** What failed is tried again after this time, behind its dialog, which so closes by itself. */
const FIRST_PAUSE_MS = 3000;
/** A server that answers with errors is left more and more time to recover. */
const LONGEST_PAUSE_MS = 60_000;
const DATABASE_QUESTION = {
  id: 'database-question',
  text: 'Velmora cannot open the messages on this computer. Do you want to fetch them from your phone? What has not been sent yet is lost.',
};

/** Shows why a step of the start-up failed, and repeats it: until it succeeds, or the start-up is over. */
@Injectable()
export class StartUpFailures {
  private readonly dialogs = inject(AccountDialogs);
  private readonly logoutService = inject(LogoutService);
  private readonly logger = inject(LoggerService);

  private hasEnded = false;
  private failingSteps = 0;
  private nextPauseMs = FIRST_PAUSE_MS;
  private databaseAnswer?: Promise<void>;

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

  /** Shows the dialog that fits the error, and settles when it is time for another try: after a pause, or when it is closed. */
  async explain(error: unknown): Promise<void> {
    if (this.hasEnded) return;
    // The screen is about to give way to the logout's.
    if (this.logoutService.isLoggingOut) return pause(FIRST_PAUSE_MS);
    if (statusOf(error) === 0) return Promise.race([this.dialogs.presentNoInternetModal(), pause(FIRST_PAUSE_MS)]);
    const pauseMs = this.nextPauseMs;
    this.nextPauseMs = Math.min(2 * pauseMs, LONGEST_PAUSE_MS);
    if (isDatabaseDamaged(error)) {
      // A virus scanner may have held it for a moment.
      const isFirstTry = pauseMs === FIRST_PAUSE_MS;
      return isFirstTry ? pause(pauseMs) : Promise.race([this.offerNewDatabase(), pause(pauseMs)]);
    }
    const alert = statusOf(error) === 500 ? AlertType.serverError : AlertType.genericError;
    return Promise.race([this.dialogs.alert(alert), pause(pauseMs)]);
  }

  /** Repeats nothing more, and closes what is still shown. */
  end(): void {
    if (this.hasEnded) return;
    this.hasEnded = true;
    this.closeDialogs();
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
      if (--this.failingSteps === 0 && !this.hasEnded) this.closeDialogs();
    }
  }

  /** Asked once, however often the database is tried meanwhile: somebody may put a missing file back. */
  private offerNewDatabase(): Promise<void> {
    const { id, text } = DATABASE_QUESTION;
    this.databaseAnswer ??= this.dialogs.confirm(text, { id, isDestructive: true }).then((isWanted) => {
      this.databaseAnswer = undefined;
      if (isWanted) this.logoutService.restartPage();
    });
    return this.databaseAnswer;
  }

  private closeDialogs(): void {
    this.dialogs.dismissNoInternetModal();
    this.dialogs.dismissQuestion(DATABASE_QUESTION.id);
    for (const type of [AlertType.serverError, AlertType.genericError]) this.dialogs.dismissAlert(type);
  }
}

/** The browser itself begins anew when it finds a database damaged, but not when it cannot even tell. */
function isDatabaseDamaged(error: unknown): boolean {
  return error instanceof Error && error.name === 'UnknownError';
}

import { HttpErrorResponse } from '@angular/common/http';
import { inject, Injectable } from '@angular/core';
import { LoggerService } from '@core/logging/logger.service';
import { ClosingWork } from '@core/state/closing-work';
import { retry } from '@relay/retry';
import { Toasts } from '@ui/overlays';

const TOAST_MS = 2000;

/** Tells the person how a request about a group or a contact has ended. */
@Injectable({ providedIn: 'root' })
export class GroupRequests {
  private readonly toasts = inject(Toasts);
  private readonly closingWork = inject(ClosingWork);
  private readonly loggerService = inject(LoggerService);

  /**
   * Answers the reply's `success`. A reply without one is a refusal like any error: then the answer is nothing. A quit gives the
   * request the time to leave.
   */
  async attempt<Body>(
    request: Promise<{ success?: Body }>,
    failureText: string,
    successText?: string,
  ): Promise<Body | undefined> {
    try {
      const { success } = await this.closingWork.holdBriefly(request);
      if (!success) throw new Error('refused');
      if (successText) this.tell(successText);
      return success;
    } catch (error) {
      this.loggerService.error(`GroupRequests: ${failureText}`, error);
      this.tell(failureText);
      return undefined;
    }
  }

  /** Repeats the request for as long as the back end can't be reached. */
  untilAnswered<Answer>(request: () => Promise<Answer>): Promise<Answer> {
    return retry(request, (error) => {
      if (!(error instanceof HttpErrorResponse) || error.status > 0) throw error;
    });
  }

  tell(text: string): void {
    this.toasts.presentToast(text, TOAST_MS);
  }
}

import { inject, Injectable, type OnDestroy } from '@angular/core';
import { LoggerService } from '@core/logging/logger.service';

const GATHERING_MS = 2000;

/** Logs how long each database call took. A line costs about as much as a call, so one line tells of many. */
@Injectable({ providedIn: 'root' })
export class CallDurations implements OnDestroy {
  private readonly loggerService = inject(LoggerService);
  private readonly durations = new Map<string, number[]>();
  private timer?: ReturnType<typeof setTimeout>;

  note(call: string, milliseconds: number): void {
    if (this.durations.size === 0) this.timer = setTimeout(() => this.writeLine(), GATHERING_MS);
    if (!this.durations.has(call)) this.durations.set(call, []);
    this.durations.get(call)?.push(Math.round(milliseconds));
  }

  ngOnDestroy(): void {
    clearTimeout(this.timer);
  }

  private writeLine(): void {
    const calls = [...this.durations].map(([call, durations]) => `${call} took ${durations.join(', ')} ms`);
    this.durations.clear();
    this.loggerService.performance(`VelmoraDB:- ${calls.join('; ')}`);
  }
}

import { inject, Injectable } from '@angular/core';
import { environment } from '@core/environment';
import { LoggerService } from '@core/logging/logger.service';

/** Writes the events of the media cache and its lanes to the performance log, when the environment asks for it. */
@Injectable({ providedIn: 'root' })
export class MediaCacheInstrumentation {
  private readonly loggerService = inject(LoggerService);

  isEnabled(): boolean {
    return environment.logConfig.enableMediaCacheInstrumentation;
  }

  log(event: string, data: object = {}): void {
    if (this.isEnabled()) this.loggerService.performance(`MediaCacheInstrumentation::${event}`, data);
  }
}

export function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}

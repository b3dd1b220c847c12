import { inject, Injectable } from '@angular/core';
import { environment } from '../environment';
import { LoggerService } from './logger.service';

type Fields = Record<string, unknown>;

interface HeapFigures {
  usedJSHeapSize: number;
  totalJSHeapSize: number;
  jsHeapSizeLimit: number;
}

/** Writes time and memory of page loads to the performance log, when the environment asks for it. */
@Injectable({ providedIn: 'root' })
export class PaginationInstrumentationService {
  private readonly loggerService = inject(LoggerService);

  isEnabled(): boolean {
    return environment.logConfig.enablePaginationInstrumentation;
  }

  /** The result ends the measurement and logs it. */
  beginMeasurement(operation: string, context: Fields = {}): (result?: Fields) => void {
    if (!this.isEnabled()) return () => undefined;
    const [startedAt, startTime, start] = [new Date().toISOString(), performance.now(), heapSnapshot()];
    return (result) => {
      const end = heapSnapshot();
      this.loggerService.performance(`PaginationInstrumentation::${operation}`, {
        operation,
        startedAt,
        ...context,
        ...result,
        durationMs: round(performance.now() - startTime),
        ...(start && end && { memory: { start, end, deltaUsedMB: round(end.usedMB - start.usedMB) } }),
      });
    };
  }
}

function heapSnapshot(): { usedMB: number; totalMB: number; limitMB: number } | undefined {
  const heap = (performance as { memory?: HeapFigures }).memory;
  const megabytes = (bytes: number) => round(bytes / 2 ** 20);
  return (
    heap && {
      usedMB: megabytes(heap.usedJSHeapSize),
      totalMB: megabytes(heap.totalJSHeapSize),
      limitMB: megabytes(heap.jsHeapSizeLimit),
    }
  );
}

function round(value: number): number {
  return Math.round(value * 100) / 100;
}

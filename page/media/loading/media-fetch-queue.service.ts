import { inject, Injectable } from '@angular/core';
import { environment } from '@core/environment';
import { PHOTOS_AT_A_TIME } from '@core/files/pictures';
import { MediaCacheInstrumentation, messageOf } from './media-cache-instrumentation';

export type LaneName = 'remote' | 'db' | 'conversion' | 'photo' | 'film';

interface Lane {
  readonly name: LaneName;
  readonly waiting: { start(): void; reject(error: Error): void }[];
  active: number;
  /** Asked anew for every job, so that it follows the window's size. */
  width(): number;
}

const USUAL_WINDOW_HEIGHT = 900;

/**
 * Runs what is done with media first come, first served, a few at a time. What takes minutes has another lane than what takes a
 * moment: downloads, reads of the media store, the conversion of chosen files, and that of photos and films.
 */
@Injectable({ providedIn: 'root' })
export class MediaFetchQueueService {
  private readonly instrumentation = inject(MediaCacheInstrumentation);

  private readonly lanes: Record<LaneName, Lane> = {
    remote: { name: 'remote', waiting: [], active: 0, width: () => environment.mediaQueueConfig.remoteConcurrency },
    db: { name: 'db', waiting: [], active: 0, width: dbLaneWidth },
    // Each takes a processor and a whole decoded picture.
    conversion: { name: 'conversion', waiting: [], active: 0, width: () => 2 },
    photo: { name: 'photo', waiting: [], active: 0, width: () => PHOTOS_AT_A_TIME },
    film: { name: 'film', waiting: [], active: 0, width: () => 2 },
  };

  async run<Result>(work: () => Promise<Result>, { lane: name = 'remote' }: { lane?: LaneName } = {}): Promise<Result> {
    const lane = this.lanes[name];
    await new Promise<void>((start, reject) => {
      lane.waiting.push({ start, reject });
      this.log('queueEnqueue', lane);
      this.drain(lane);
    });
    try {
      const result = await work();
      this.log('queueComplete', lane);
      return result;
    } catch (error) {
      this.log('queueError', lane, { message: messageOf(error) });
      throw error;
    } finally {
      lane.active--;
      this.drain(lane);
    }
  }

  /** Rejects the waiting jobs of a lane, or of all. Running ones go on. */
  clear({ lane: name }: { lane?: LaneName } = {}): void {
    for (const lane of name ? [this.lanes[name]] : Object.values(this.lanes)) {
      const jobs = lane.waiting.splice(0);
      for (const job of jobs) job.reject(new Error(`MediaFetchQueueService: ${lane.name} queue cleared`));
      this.log('queueClear', lane, { clearedPending: jobs.length });
    }
  }

  private drain(lane: Lane): void {
    while (lane.waiting.length > 0 && lane.active < concurrencyOf(lane)) {
      lane.active++;
      lane.waiting.shift()?.start();
      this.log('queueStart', lane);
    }
  }

  private log(event: string, lane: Lane, more: object = {}): void {
    if (!this.instrumentation.isEnabled()) return;
    const { name, active, waiting } = lane;
    this.instrumentation.log(event, { lane: name, active, pending: waiting.length, concurrency: concurrencyOf(lane), ...more });
  }
}

function concurrencyOf(lane: Lane): number {
  return Math.max(1, Math.floor(lane.width()) || 1);
}

/** As many thumbnails as fit into the window's height, and a few more. */
function dbLaneWidth(): number {
  const { min, max, viewportBuffer, approxThumbHeightPx, overrideStorageKey } = environment.mediaQueueConfig.dbConcurrency;
  const override = Number(localStorage.getItem(overrideStorageKey));
  const rows = Math.ceil((window.innerHeight || USUAL_WINDOW_HEIGHT) / approxThumbHeightPx);
  return Math.max(min, Math.min(max, override > 0 ? override : rows + viewportBuffer));
}

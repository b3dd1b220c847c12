import { inject, Injectable, signal } from '@angular/core';
import { LoggerService } from '@core/logging/logger.service';
import type { RelayJson } from '@core/records';
import { DataShareService } from '@core/state/data-share.service';
import { AttachmentRows } from './attachment-rows';
import type { OnProgress } from './upload-addresses';

/** What one attempt to send a message does. */
export interface UploadJob {
  messageId: string;
  /** Stores the waiting bubble, and gives its row. */
  begin(): Promise<RelayJson>;
  /** Puts the files up, and gives the fields by which others find and open them. */
  transfer(row: RelayJson, signal: AbortSignal, onProgress: OnProgress): Promise<Partial<RelayJson>>;
  /** Files go one at a time and in their order; the small picture of a link need not wait for them. */
  isQueued: boolean;
  /** Not called for a cancel. */
  onFailure?(): void;
}

/** The uploads of this run: their order, their progress, and their end as a published or a failed message. */
@Injectable({ providedIn: 'root' })
export class UploadQueue {
  private readonly rows = inject(AttachmentRows);
  private readonly loggerService = inject(LoggerService);

  private readonly attempts = new Map<string, { controller: AbortController; ended: Promise<void> }>();
  private readonly percentages = signal<Readonly<Record<string, number | undefined>>>({});
  private lastInQueue: Promise<unknown> = Promise.resolve();

  constructor() {
    inject(DataShareService).signedOut$.subscribe(() => this.attempts.forEach(({ controller }) => controller.abort()));
  }

  /** Settles as `begin` does; the upload goes on from there. A message has one attempt at a time, and a second rejects. */
  async start(job: UploadJob): Promise<void> {
    if (this.isUnderWay(job.messageId)) throw new Error(`${job.messageId} is being uploaded`);
    const controller = new AbortController();
    const begun = job.begin();
    const ended = this.run(job, begun, controller).finally(() => {
      if (this.attempts.get(job.messageId)?.ended === ended) this.attempts.delete(job.messageId);
      this.percentages.update((all) => ({ ...all, [job.messageId]: undefined }));
    });
    this.attempts.set(job.messageId, { controller, ended });
    await begun;
  }

  isUnderWay(messageId: string): boolean {
    return this.attempts.has(messageId);
  }

  /** 0 until the first bytes have left. Tracked as a signal. */
  percentageOf(messageId: string): number {
    return this.percentages()[messageId] ?? 0;
  }

  /** Resolves once the message is stored as failed, or has left because it was too late. */
  async cancelUpload(messageId: string): Promise<void> {
    const attempt = this.attempts.get(messageId);
    attempt?.controller.abort();
    await attempt?.ended;
  }

  private async run(job: UploadJob, begun: Promise<RelayJson>, controller: AbortController): Promise<void> {
    const [{ messageId }, { signal }] = [job, controller];
    const row = await begun.catch(() => null);
    if (!row) return;
    // Without its bubble nobody could stop the upload, and all others would wait for it.
    const watch = this.rows.noLongerWaiting(row).subscribe(() => controller.abort());
    const transfer = () => {
      signal.throwIfAborted();
      this.rows.writableConversationOf(row);
      return job.transfer(row, signal, (percentage) => this.percentages.update((all) => ({ ...all, [messageId]: percentage })));
    };
    try {
      const uploaded = await Promise.race([rejectOn(signal), job.isQueued ? this.enqueue(transfer) : transfer()]);
      await this.rows.complete(row, uploaded);
    } catch (error) {
      await this.rows.fail(messageId);
      if (signal.aborted) return;
      this.loggerService.error(`FileUploadService: the upload of ${messageId} failed`, error);
      job.onFailure?.();
    } finally {
      watch.unsubscribe();
    }
  }

  private enqueue<Result>(transfer: () => Promise<Result>): Promise<Result> {
    const result = this.lastInQueue.then(transfer);
    this.lastInQueue = result.catch(() => undefined);
    return result;
  }
}

async function rejectOn(signal: AbortSignal): Promise<never> {
  if (!signal.aborted) await new Promise((resolve) => signal.addEventListener('abort', resolve));
  throw new Error('The upload was cancelled');
}

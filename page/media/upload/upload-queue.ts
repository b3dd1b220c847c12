import { inject, Injectable, signal } from '@angular/core';
import { LoggerService } from '@core/logging/logger.service';
import type { RelayJson } from '@core/records';
import { DataShareService } from '@core/state/data-share.service';
import { ConnectionState } from '@relay/connection/connection-state';
import { MqttConnectorService } from '@relay/connection/mqtt-connector.service';
import { KeyedQueue } from '@relay/keyed-queue';
import { filter, firstValueFrom } from 'rxjs';
import { AttachmentRows } from './attachment-rows';
import { isUnanswered, type OnProgress } from './upload-addresses';

/** Up to this size a file takes the server's answers longer than its own bytes. */
export const SMALL_BYTES = 1024 * 1024;
/** So many small files of one conversation go up at a time. */
const SMALL_AT_A_TIME = 4;

export interface Transfer {
  /** Of the files that it puts up. */
  readonly bytes: number;
  /** Gives the fields by which others find and open them. */
  run(signal: AbortSignal, onProgress: OnProgress): Promise<Partial<RelayJson>>;
}

/** What one attempt to send a stored message does. */
export interface UploadJob {
  /** Whatever needs neither a connection nor the message's turn. */
  prepare(signal: AbortSignal): Promise<Transfer>;
  /** The files of a conversation are published in their order; a link need not wait for them. */
  isQueued: boolean;
  /** Not called for a cancel. */
  onFailure?(): void;
}

/**
 * The uploads: their order, their progress, and their end as a published or a failed message. What can't go for want of a
 * connection goes when there is one, in this run or the next.
 */
@Injectable({ providedIn: 'root' })
export class UploadQueue {
  private readonly rows = inject(AttachmentRows);
  private readonly connections = inject(ConnectionState);
  private readonly relay = inject(MqttConnectorService);
  private readonly loggerService = inject(LoggerService);

  private readonly attempts = new Map<string, { controller: AbortController; ended: Promise<void> }>();
  private readonly percentages = signal<Readonly<Record<string, number | undefined>>>({});
  /** By conversation, so that a long film keeps nothing from anybody else. */
  private readonly turns = new KeyedQueue();

  constructor() {
    inject(DataShareService).signedOut$.subscribe(() => this.attempts.forEach(({ controller }) => controller.abort()));
  }

  /** A message has one attempt at a time; another is left out. */
  start(row: RelayJson, job: UploadJob): void {
    const { messageId } = row;
    if (this.attempts.has(messageId)) return;
    const controller = new AbortController();
    const ended = this.run(row, job, controller).finally(() => this.attempts.delete(messageId));
    this.attempts.set(messageId, { controller, ended });
  }

  /** 0 until the first bytes have left. Tracked as a signal. */
  percentageOf(messageId: string): number {
    return this.percentages()[messageId] ?? 0;
  }

  /** Resolves once the message is stored as failed, or has left because it was too late. */
  async cancelUpload(messageId: string): Promise<void> {
    const attempt = this.attempts.get(messageId);
    // The disk may have been too full to note that it has failed.
    if (!attempt) return this.rows.fail(messageId);
    attempt.controller.abort();
    await attempt.ended;
  }

  private async run(row: RelayJson, job: UploadJob, controller: AbortController): Promise<void> {
    const [{ messageId }, { signal }] = [row, controller];
    // Without its bubble nobody could stop the upload, and all others would wait for it.
    const watch = this.rows.noLongerWaiting(row).subscribe(() => controller.abort());
    try {
      const uploaded = await orAborted(this.work(row, job, signal), signal);
      await this.rows.complete(row, uploaded);
    } catch (error) {
      const isCancelled = signal.aborted;
      await this.rows.fail(messageId);
      if (isCancelled) return;
      this.loggerService.error(`FileUploadService: the upload of ${messageId} failed`, error);
      job.onFailure?.();
    } finally {
      watch.unsubscribe();
    }
  }

  /**
   * Large files go up one at a time, each in its turn. Small ones go a few at a time, and wait only for their publication. None waits
   * for one that was sent after it, so whoever stops the first that hangs has stopped the right one.
   */
  private async work(row: RelayJson, job: UploadJob, signal: AbortSignal): Promise<Partial<RelayJson>> {
    const preparing = orAborted(job.prepare(signal), signal);
    const putUp = async () => this.send(row, await preparing, signal);
    if (!job.isQueued) return putUp();
    const { conversationRefId, sequenceId } = row;
    const track = `${conversationRefId} ${sequenceId % SMALL_AT_A_TIME}`;
    const early = this.turns.run(track, async () => ((await preparing).bytes <= SMALL_BYTES ? putUp() : null));
    // Both may fail before their turn comes.
    for (const each of [preparing, early]) each.catch(() => undefined);
    return this.turns.run(conversationRefId, async () => (await early) ?? putUp());
  }

  private async send(row: RelayJson, transfer: Transfer, signal: AbortSignal): Promise<Partial<RelayJson>> {
    for (;;) {
      signal.throwIfAborted();
      this.rows.writableConversationOf(row);
      let isNewLine = false;
      const newLine = firstValueFrom(this.connections.mqttConnectionStatus$.pipe(filter(Boolean))).then(() => (isNewLine = true));
      try {
        const run = transfer.run(signal, (percentage) => this.noteProgress(row.messageId, percentage));
        // The back end may take long to give an address, for which nobody should wait any more.
        return await orAborted(run, signal);
      } catch (error) {
        // While the relay answers on the same line as before, the fault lies with the storage.
        if (signal.aborted || !isUnanswered(error) || (!isNewLine && (await this.relay.checkLines()))) throw error;
      } finally {
        // From here on it waits: for its turn, or for a connection.
        this.noteProgress(row.messageId, undefined);
      }
      await orAborted(newLine, signal);
    }
  }

  private noteProgress(messageId: string, percentage: number | undefined): void {
    this.percentages.update((all) => ({ ...all, [messageId]: percentage }));
  }
}

async function orAborted<Result>(work: Promise<Result>, signal: AbortSignal): Promise<Result> {
  const aborted = new Promise<never>((_, reject) => {
    const abort = () => reject(new Error('The upload was cancelled'));
    if (signal.aborted) abort();
    else signal.addEventListener('abort', abort);
  });
  return Promise.race([work, aborted]);
}

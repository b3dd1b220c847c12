import { inject, Injectable, signal } from '@angular/core';
import { fileKeyOf } from '@core/files/attachment-transfer';
import { LoggerService } from '@core/logging/logger.service';
import type { DownloadState, RelayJson } from '@core/records';
import { ClosingWork } from '@core/state/closing-work';
import { DbOperationService } from '@db/db-operation.service';

/** The attempts to save files. Finished and cancelled ones outlast the program, failed ones don't. */
@Injectable({ providedIn: 'root' })
export class DownloadList {
  private readonly db = inject(DbOperationService);
  private readonly closingWork = inject(ClosingWork);
  private readonly loggerService = inject(LoggerService);

  /** Newest first. Those that were taken off the list still tell where a file lies. */
  private readonly attempts = signal<readonly DownloadState[]>([]);
  private loading?: Promise<void>;

  listed(): DownloadState[] {
    return this.attempts().filter(({ notVisibleInList }) => !notVisibleInList);
  }

  newestOf(messageId: string): DownloadState | null {
    return this.attempts().find(({ downloadId }) => downloadId === messageId) ?? null;
  }

  /** Those for the file that the message has now: an edit may have replaced the one that was saved. */
  attemptsFor(message: RelayJson): DownloadState[] {
    const file = fileKeyOf(message);
    return this.attempts().filter(({ downloadId, payload }) => downloadId === message.messageId && fileKeyOf(payload) === file);
  }

  load(): Promise<void> {
    return (this.loading ??= this.db.downloadTable.getAllDownloads().then(
      (rows) =>
        this.attempts.update((live) => {
          const earlier = rows.filter((row) => !live.some(({ id }) => id === row.id));
          return [...live, ...earlier.sort((a, b) => b.createAt - a.createAt)];
        }),
      (error) => this.loggerService.warn('FileDownloadService: failed to hydrate downloads from db', error),
    ));
  }

  add(state: DownloadState): void {
    this.attempts.update((attempts) => [state, ...attempts]);
  }

  change(state: DownloadState, fields: Partial<DownloadState>): DownloadState {
    const changed = { ...state, ...fields };
    this.attempts.update((attempts) => attempts.map((other) => (other.id === state.id ? changed : other)));
    const { status, notVisibleInList } = changed;
    const isKept = status === 'complete' || (status === 'canceled' && !notVisibleInList);
    if (isKept) this.hold(this.db.downloadTable.save(changed));
    else if (notVisibleInList) this.hold(this.db.downloadTable.deleteDownload(changed));
    return changed;
  }

  /** The table logs a failed write, and the list stands without it. */
  private hold(writing: Promise<unknown>): void {
    this.closingWork.hold(writing).catch(() => undefined);
  }
}

import { inject, Injectable } from '@angular/core';
import { LoggerService } from '@core/logging/logger.service';
import { DataShareService } from '@core/state/data-share.service';
import { getUnpreparedFiles, setUnpreparedFiles } from '@core/device/stored-keys';
import { type DraftOptions, OutgoingMessages } from '@relay/outgoing/outgoing-messages';
import type { Addressee } from '@relay/outgoing/publication-rules';
import { FileUploadService } from './file-upload.service';
import { AttachmentPreparation } from './preparation/attachment-preparation';

/** Caption and quote go with the first file; an edit takes one file. */
export interface BatchOptions extends DraftOptions {
  caption?: string;
  /** Pictures and films are sent as they are, not made smaller. */
  isActualSize?: boolean;
}

/** Each conversion takes a processor and a whole decoded picture. */
const PREPARED_AHEAD = 2;

/** Sends the files of one send action as messages, in their order. It belongs to the page, so no column needs to stay open. */
@Injectable({ providedIn: 'root' })
export class UploadBatches {
  private readonly preparation = inject(AttachmentPreparation);
  private readonly uploads = inject(FileUploadService);
  private readonly outgoing = inject(OutgoingMessages);
  private readonly loggerService = inject(LoggerService);

  /** The files that have no bubble yet. Should the program end, nothing is left of them but their names. */
  private readonly waiting = new Set<{ file: File }>();

  constructor() {
    inject(DataShareService).signedOut$.subscribe(() => this.waiting.clear());
  }

  /** Names the files that the last run was still preparing when it ended. */
  reportInterrupted(): void {
    const names = getUnpreparedFiles();
    if (!names || this.waiting.size > 0) return;
    this.noteWaiting();
    this.uploads.presentFailureAlert(names);
  }

  /**
   * Resolves with the number of files that got their bubble; the uploads go on from there. Never rejects: a file that
   * fails is named in an alert, and the others go on.
   */
  async send(conversation: Addressee, files: readonly File[], options: BatchOptions = {}): Promise<number> {
    const { caption = '', isActualSize = false, threadRoot, layout } = options;
    const prepare = (file: File) => {
      const preparation = this.preparation.prepare(file, isActualSize);
      // A failure is dealt with when the file's turn comes.
      preparation.catch(() => undefined);
      return preparation;
    };
    const ahead = files.slice(0, PREPARED_AHEAD).map(prepare);
    const entries = files.map((file) => ({ file }));
    for (const entry of entries) this.waiting.add(entry);
    this.noteWaiting();
    let count = 0;
    for (const [index, entry] of entries.entries()) {
      ahead.push(...files.slice(index + PREPARED_AHEAD, index + PREPARED_AHEAD + 1).map(prepare));
      try {
        const prepared = await ahead.shift()!;
        // After a logout nothing more may reach the store.
        if (!this.waiting.has(entry)) break;
        const record = await (count === 0
          ? this.outgoing.draft(conversation, caption, options)
          : this.outgoing.draft(conversation, '', { threadRoot, layout }));
        await this.uploads.uploadProcessedMedia(record, prepared);
        count++;
      } catch (error) {
        this.loggerService.error('UploadBatches: a file could not be prepared', error);
        this.uploads.presentFailureAlert(entry.file.name);
      }
      if (!this.waiting.delete(entry)) break;
      this.noteWaiting();
    }
    return count;
  }

  private noteWaiting(): void {
    setUnpreparedFiles([...this.waiting].map(({ file }) => file.name).join(', '));
  }
}

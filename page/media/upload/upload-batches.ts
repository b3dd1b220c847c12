import { inject, Injectable } from '@angular/core';
import { LoggerService } from '@core/logging/logger.service';
import { type DraftOptions, OutgoingMessages } from '@relay/outgoing/outgoing-messages';
import type { Addressee } from '@relay/connection/publication-rules';
import { FileUploadService } from './file-upload.service';
import { UploadQueue } from './upload-queue';
import { WebLinkSender } from './web-link-sender';

/** Caption and quote go with the first file; an edit takes one file. */
export interface BatchOptions extends DraftOptions {
  caption?: string;
  /** Pictures and films are sent as they are, not made smaller. */
  isActualSize?: boolean;
}

/** Sends the files of one send action as messages, in their order. It belongs to the page, so no column needs to stay open. */
@Injectable({ providedIn: 'root' })
export class UploadBatches {
  private readonly uploads = inject(FileUploadService);
  private readonly links = inject(WebLinkSender);
  private readonly queue = inject(UploadQueue);
  private readonly outgoing = inject(OutgoingMessages);
  private readonly loggerService = inject(LoggerService);

  /** Goes on with what the last run had under way when it ended. Needs the stored conversations in memory. */
  resumeInterrupted(): Promise<void> {
    return this.queue.resume((row) => (row.uploadStatus === 'inProgress' ? this.links : this.uploads).resume(row));
  }

  /**
   * Resolves with the number of files that got their bubble; all else goes on from there. Never rejects: a file that fails is
   * named in an alert, and the others go on.
   */
  async send(conversation: Addressee, files: readonly File[], options: BatchOptions = {}): Promise<number> {
    const { caption = '', isActualSize = false, threadRoot, layout } = options;
    // Their places are taken at once, so that whatever is written next stands after all of them.
    const drafts = files.map((_, index) =>
      index === 0
        ? this.outgoing.draft(conversation, caption, options)
        : this.outgoing.draft(conversation, '', { threadRoot, layout }),
    );
    const records = await Promise.allSettled(drafts);
    let count = 0;
    for (const [index, record] of records.entries()) {
      try {
        if (record.status === 'rejected') throw record.reason;
        await this.uploads.send(record.value, files[index], isActualSize);
        count++;
      } catch (error) {
        this.loggerService.error('UploadBatches: a file got no bubble', error);
        void this.uploads.presentFailureAlert(files[index].name);
      }
    }
    return count;
  }
}

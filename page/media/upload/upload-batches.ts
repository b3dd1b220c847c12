import { inject, Injectable } from '@angular/core';
import { LoggerService } from '@core/logging/logger.service';
import type { RelayJson } from '@core/records';
import { DbOperationService } from '@db/db-operation.service';
import { type DraftOptions, OutgoingMessages } from '@relay/outgoing/outgoing-messages';
import type { Addressee } from '@relay/connection/publication-rules';
import { FileUploadService } from './file-upload.service';
import { WebLinkSender } from './web-link-sender';

/** Caption and quote go with the first file; an edit takes one file. */
export interface BatchOptions extends DraftOptions {
  caption?: string;
  /** Pictures and films are sent as they are, not made smaller. */
  isActualSize?: boolean;
  /** Other messages of the same press, which stand before the files. */
  before?: readonly RelayJson[];
}

/** Sends the files of one press as messages, in their order. It belongs to the page, so no column needs to stay open. */
@Injectable({ providedIn: 'root' })
export class UploadBatches {
  private readonly uploads = inject(FileUploadService);
  private readonly links = inject(WebLinkSender);
  private readonly outgoing = inject(OutgoingMessages);
  private readonly messageTable = inject(DbOperationService).messageTable;
  private readonly loggerService = inject(LoggerService);

  /** Goes on with what the last run had under way when it ended. Needs the stored conversations in memory. */
  async resumeInterrupted(): Promise<void> {
    try {
      const rows = (await this.messageTable.getUnfinishedUploads()).filter(({ uploadStatus }) => uploadStatus !== 'failed');
      rows.sort((a, b) => a.sequenceId - b.sequenceId);
      for (const row of rows) (row.uploadStatus === 'inProgress' ? this.links : this.uploads).start(row);
    } catch (error) {
      this.loggerService.error('UploadBatches: what was under way could not be read', error);
    }
  }

  /**
   * Gives the rows once all of them are stored in one step; everything else goes on from there, in this run or the next. Rejects
   * when nothing was stored. A file that can't be read is named in an alert and left out.
   */
  async send(
    conversation: Addressee,
    files: readonly File[],
    { caption = '', isActualSize = false, before = [], ...options }: BatchOptions = {},
  ): Promise<RelayJson[]> {
    const { threadRoot, layout, draftId } = options;
    // Their places are taken at once, so that whatever is written next stands after all of them.
    const drafts = files.map((_, index) =>
      index === 0
        ? this.outgoing.draft(conversation, caption, options)
        : this.outgoing.draft(conversation, '', { threadRoot, layout }),
    );
    const [records, chosen] = await Promise.all([Promise.all(drafts), this.uploads.readable(files)]);
    const waiting = await Promise.all(chosen.map((file, index) => this.uploads.messageOf(records[index], file, isActualSize)));
    const messages = [...before, ...waiting.map(({ record }) => record)];
    if (messages.length === 0) return [];
    const rows = await this.outgoing.send(messages, conversation, { files: waiting.flatMap((each) => each.files), draftId });
    for (const [index, file] of chosen.entries()) this.uploads.start(rows[before.length + index], file);
    return rows;
  }
}

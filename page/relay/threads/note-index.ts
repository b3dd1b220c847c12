import { inject, Injectable } from '@angular/core';
import { LoggerService } from '@core/logging/logger.service';
import { contentOf, isTombstone, MessageContentType, noteContentOf, type RelayJson } from '@core/records';
import { DbOperationService } from '@db/db-operation.service';
import { KeyedQueue } from '../keyed-queue';

/** Rows of each kind for one note. A peer's record has room for a hundred thousand values. */
const MAX_ROWS = 500;

/** Keeps the label rows and search rows of notes in step with them. Two updates of one note never overlap. */
@Injectable({ providedIn: 'root' })
export class NoteIndex {
  private readonly db = inject(DbOperationService);
  private readonly loggerService = inject(LoggerService);
  private readonly queue = new KeyedQueue();

  /**
   * Does nothing for other messages, and never rejects. Every note that the messages table announces passes here, and so does
   * what stands in the place of a deleted one: it has no content, so that no row is left.
   */
  async update(message: RelayJson): Promise<void> {
    if (message.contentType !== MessageContentType.note && !isTombstone(message)) return;
    try {
      await Promise.all([this.updateConversationLabelsForNote(message), this.updateSearchIndexForNote(message)]);
    } catch (error) {
      this.loggerService.error('NoteIndex: could not index note', message.messageId, error);
    }
  }

  updateConversationLabelsForNote(note: RelayJson): Promise<void> {
    const { messageId, conversationRefId } = note;
    const table = this.db.conversationLabelTable;
    return this.queue.run(messageId, async () => {
      const missing = new Set(noteContentOf(note).labels.slice(0, MAX_ROWS));
      const rows = (await table.getConversationLabelListByMessageId(messageId)) ?? [];
      const obsolete = rows.filter(({ label }) => !missing.delete(label));
      await Promise.all(obsolete.map(({ id }) => table.deleteById(id)));
      await table.bulkPut([...missing].map((label) => ({ id: crypto.randomUUID(), conversationRefId, messageId, label })));
    });
  }

  /** One row for each value of each field. */
  updateSearchIndexForNote(note: RelayJson): Promise<void> {
    const { messageId, conversationRefId, fromLinkId = '' } = note;
    const table = this.db.searchIndexTable;
    return this.queue.run(messageId, async () => {
      const content = contentOf(note);
      const entries = Object.entries(content).flatMap(([key, field]) => [field].flat().map((value) => ({ key, value })));
      const missing = new Map(entries.slice(0, MAX_ROWS).map((entry) => [identityOf(entry), entry]));
      const rows = (await table.getSearchIndexListByMessageId(messageId)) ?? [];
      const obsolete = rows.filter((row) => !missing.delete(identityOf(row)));
      await Promise.all(obsolete.map(({ id }) => table.deleteById(id)));
      await table.bulkPut(
        [...missing.values()].map((entry) => ({ id: crypto.randomUUID(), messageId, conversationRefId, fromLinkId, ...entry })),
      );
    });
  }
}

function identityOf({ key, value }: { key: string; value: unknown }): string {
  return JSON.stringify([key, value]);
}

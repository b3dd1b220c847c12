import { contentOf, isTombstone, MessageContentType, noteContentOf, type RelayJson } from '@core/records';
import type { Table } from 'dexie';
import type { AppDatabase } from './app-database';

/** Rows of each kind for one note. A peer's record has room for a hundred thousand values. */
const MAX_ROWS = 500;

/**
 * Keeps the label rows and search rows of notes in step with them: one for each label, and one for each value of each field.
 * What stands in the place of a deleted note has no content, so that no row is left.
 */
export async function indexNotes(db: AppDatabase, messages: readonly RelayJson[]): Promise<void> {
  for (const message of messages) {
    if (message.contentType !== MessageContentType.note && !isTombstone(message)) continue;
    const { messageId, conversationRefId, fromLinkId = '' } = message;
    const note = { messageId, conversationRefId };
    const labels = noteContentOf(message).labels.map((label) => ({ ...note, label }));
    const fields = Object.entries({ ...contentOf(message), includes: [], changes: [] });
    const values = fields.flatMap(([key, field]) => [field].flat().map((value) => ({ ...note, fromLinkId, key, value })));
    await keepInStep(db.conversationLabels, messageId, labels, ({ label }) => label);
    await keepInStep(db.searchIndex, messageId, values, ({ key, value }) => JSON.stringify([key, value]));
  }
}

async function keepInStep<Row extends { id: string }>(
  table: Table<Row, string>,
  messageId: string,
  entries: Omit<Row, 'id'>[],
  identityOf: (entry: Omit<Row, 'id'>) => string,
): Promise<void> {
  const missing = new Map(entries.slice(0, MAX_ROWS).map((entry) => [identityOf(entry), entry]));
  const rows = await table.where('messageId').equals(messageId).toArray();
  const obsolete = rows.filter((row) => !missing.delete(identityOf(row)));
  await table.bulkDelete(obsolete.map(({ id }) => id));
  await table.bulkPut([...missing.values()].map((entry) => ({ ...entry, id: crypto.randomUUID() }) as Row));
}

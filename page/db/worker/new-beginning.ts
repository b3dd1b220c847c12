import type { RelayJson } from '@core/records';
import { TableName } from '../stores';
import type { AppDatabase } from './app-database';
import { emptyStores, noteHoldings } from './holdings';
import { noteHeldSince } from './order-repair';

/** What the phone can't give back. */
export interface Unsent {
  messageIds: string[];
  /** Of the own receipts. */
  statusIds: string[];
  taskIds: string[];
}

/**
 * Empties the history with all that repeats or describes it, and answers the messages that stay: those that are not sent, and those
 * that drafts answer, edit or belong to. The latter have lost their neighbours.
 */
export async function beginAnew(db: AppDatabase, unsent: Unsent): Promise<RelayJson[]> {
  const drafts = await db.drafts.toArray();
  const draftedIds = drafts.flatMap(({ id, quoted, edit }) => [id, quoted?.messageId ?? '', edit?.message.messageId ?? '']);
  const rows = await db.messages.bulkGet([...new Set([...unsent.messageIds, ...draftedIds])]);
  const kept = rows
    .filter((row) => !!row)
    .map((row) => (unsent.messageIds.includes(row.messageId) ? row : { ...row, hasGapAfter: true }));

  const { messageDB, threadDB, conversationLabelsDB, searchIndexDB, conversationDB } = TableName;
  await emptyStores(db, [messageDB, threadDB, conversationLabelsDB, searchIndexDB, conversationDB]);
  await db.msgStatus.where(':id').noneOf(unsent.statusIds).delete();
  await db.pendingTasks.where(':id').noneOf(unsent.taskIds).delete();
  // The messages that stay say nothing of the time since which others' are held.
  await noteHeldSince(db);
  await noteHoldings(db, { hasMissedMessages: false, isHistoryUnwanted: false });
  await db.messages.bulkPut(kept);
  return kept;
}

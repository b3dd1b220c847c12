import { type Holdings, MessageContentType } from '@core/records';
import type { AppDatabase } from './app-database';
import { noteHoldings } from './holdings';
import { heldSince } from './message-places';
import { noteHeldSince, repairOrder, separatePlaces } from './order-repair';
import { renewThreads } from './thread-rows';

/** How many of each were changed. */
export interface RowRepair {
  moved: number;
  gaps: number;
  threads: number;
}

/** Gives rows that were stored by earlier rules what the present ones ask for, all in one step, and takes over what is noted of them. */
export function repairRows(db: AppDatabase, holdings: Holdings): Promise<RowRepair> {
  const stores = [db.messages, db.conversations, db.threads, db.conversationLabels, db.searchIndex, db.versions];
  return db.transaction('rw', stores, async () => {
    if (!(await heldSince(db))) await noteHeldSince(db);
    const { moved, gaps } = await repairOrder(db);
    const separated = await separatePlaces(db);
    await forgetDeletedNotes(db);
    const { changedThreads } = await renewThreads(db);
    // What has been noted here since then holds.
    await noteHoldings(db, { ...holdings, ...(await db.versions.get('holdings')) });
    return { moved: moved + separated, gaps: gaps.length, threads: changedThreads.length };
  });
}

/** They have left their texts and labels behind. */
async function forgetDeletedNotes(db: AppDatabase): Promise<void> {
  const notes = await db.messages.filter(({ contentType }) => contentType === MessageContentType.note).primaryKeys();
  for (const store of [db.conversationLabels, db.searchIndex]) await store.where('messageId').noneOf(notes).delete();
}

import type { ConversationRow, Holdings, HoldingsRecord, RelayJson } from '@core/records';
import { TableName } from '../stores';
import type { AppDatabase } from './app-database';
import { markGapBefore } from './message-places';
import { repairOrder } from './order-repair';

/** What is noted of a store's rows goes with them, so that they are asked for again. */
const NOTED_OF: Partial<Record<TableName, Holdings>> = {
  [TableName.conversationDB]: { hasConversations: false, hasGroups: false },
  [TableName.contactDB]: { hasContacts: false },
  [TableName.userDB]: { hasContacts: false, contactVersion: 0 },
};

export function holdingsOperations(db: AppDatabase) {
  return {
    /** Changes the given fields. Answers all of them. */
    noteHoldings: ({ payload }: { payload: Holdings }) => noteHoldings(db, payload),

    /**
     * The phone's list, whole, with the last messages that only the phone may have. Answers the messages that turn out to be followed
     * by a gap.
     */
    saveConversationList: ({ payload, query }: { payload: ConversationRow[]; query: { lastMessages: RelayJson[] } }) =>
      db.transaction('rw', db.messages, db.conversations, db.versions, async () => {
        const gaps: (RelayJson | undefined)[] = [];
        for (const message of query.lastMessages) gaps.push(await markGapBefore(db, message));
        await db.conversations.bulkPut(payload);
        // What came earlier was stored without knowing where its conversation ends.
        gaps.push(...(await repairOrder(db)).gaps);
        await noteHoldings(db, { hasConversations: true });
        return gaps.filter((row) => !!row);
      }),
  };
}

export function noteHoldings(db: AppDatabase, changes: Holdings): Promise<HoldingsRecord> {
  return db.transaction('rw', db.versions, async () => {
    const holdings: HoldingsRecord = { ...(await db.versions.get('holdings')), ...changes, id: 'holdings' };
    await db.versions.put(holdings);
    return holdings;
  });
}

/** Empties all of the stores, or none. */
export function emptyStores(db: AppDatabase, stores: TableName[]): Promise<void> {
  return db.transaction('rw', [...stores, TableName.versionDB], async () => {
    for (const store of stores) await db.table(store).clear();
    const changes = stores.map((store) => NOTED_OF[store]).filter((noted) => !!noted);
    if (changes.length > 0) await noteHoldings(db, Object.assign({}, ...changes) as Holdings);
  });
}

/*
 * Tests the database class directly, without worker or channel, in two respects. Databases built
 * by plain Dexie with earlier schemas are opened by the current class, which must keep their rows
 * and index them. Then rows are written over others of the same key through putRows, and the
 * surviving row shows how the update hooks merged the two.
 */
import { Dexie } from 'dexie';
import { IDBFactory, IDBKeyRange } from 'fake-indexeddb';
import { QuoteType, type ReactionRecord, type RelayJson } from '@core/records';
import { DATABASE_NAME, TableName } from '../stores';
import { testMessage } from '../testing/rows';
import { AppDatabase } from './app-database';

/** What each version brought. */
const FORMER_SCHEMAS: Record<number, Record<string, string>> = {
  2: {
    messages: 'messageId, sortingId',
    conversations: 'id',
    contacts: 'id',
    users: 'id',
    medias: 'id, sortingId',
    versions: 'id',
    downloads: 'id',
    msgStatus: 'id, [messageId+messageStatus], [conversationRefId+userId+messageStatus]',
    pendingTasks: 'id',
    signalStore: 'id',
    reactions: 'id, sourceMsgId',
    threads: 'id, sortingId',
  },
  3: { messages: 'messageId, sortingId, orderId' },
  4: { msgStatus: 'id, [messageId+messageStatus], [conversationRefId+userId+messageStatus], [userId+messageStatus]' },
  5: { teams: 'id' },
  6: { teamMembers: 'id, teamId, memberLinkId' },
  7: { searchIndex: 'id, conversationRefId, key' },
  8: { searchIndex: 'id, messageId, conversationRefId, key' },
  9: { threads: 'id, sortingId, modifiedAt' },
  10: { conversationLabels: 'id, conversationRefId, label' },
  11: { conversationLabels: 'id, conversationRefId, messageId, label' },
};

describe('AppDatabase', () => {
  let db: AppDatabase;
  let platform: { indexedDB: IDBFactory; IDBKeyRange: typeof IDBKeyRange };

  // The factory is new, so no test sees another's rows. The connection is created but not opened
  // yet, which lets the upgrade test first build an older database in the same factory.
  beforeEach(() => {
    platform = { indexedDB: new IDBFactory(), IDBKeyRange };
    db = new AppDatabase(platform);
  });
  afterEach(() => db.close());

  // The first call meets an empty store and writes its row as it is; only the second runs the
  // hook. Both rows must have the same key, or the row answered need not be the merged one.
  async function overwrite<Row>(name: TableName, stored: Row, written: Row): Promise<Row> {
    await db.putRows(name, [stored]);
    await db.putRows(name, [written]);
    return (await db.table<Row>(name).toArray())[0];
  }

  it.each([2, 3, 4, 5, 6, 7, 8, 9, 10, 11])(
    'upgrades schema %i with its rows untouched and found by the new indexes',
    async (version) => {
      const old = new Dexie(DATABASE_NAME, platform);
      // Each step declares only the stores that it changes, and Dexie carries the others forward.
      // For version 4 the steps 2, 3 and 4 run, so orderId from step 3 is still indexed.
      for (let step = 2; step <= version; step++) old.version(step).stores(FORMER_SCHEMAS[step]);
      const message = testMessage(1, { orderId: '1_1' });
      await old.table('messages').put(message);
      await old.table('msgStatus').put({ id: 's', userId: 'me', messageStatus: 2 });
      await old.table('threads').put({ id: 't', modifiedAt: 5 });
      // An upgrade can't start while a connection of the older version is open.
      old.close();

      await db.open();
      // No former schema has drafts, so each of these upgrades has at least that store to create.
      expect([...db.backendDB().objectStoreNames].sort()).toEqual(Object.values(TableName).sort());
      expect(await db.messages.where({ orderId: '1_1' }).toArray()).toEqual([message]);
      expect(await db.msgStatus.where('[userId+messageStatus]').equals(['me', 2]).primaryKeys()).toEqual(['s']);
      expect(await db.threads.where({ modifiedAt: 5 }).primaryKeys()).toEqual(['t']);
      // Nothing is stored here; the query itself is the check, since it fails without an index on
      // messageId. Version 7 had this store without that index, as version 10 had the labels.
      expect(await db.searchIndex.where({ messageId: 'm' }).count()).toBe(0);
      expect(await db.conversationLabels.where({ messageId: 'm' }).count()).toBe(0);
    },
  );

  const deleted = { quoteJson: { quoteType: QuoteType.deleted } };
  const thumb = { isThumbExists: true, thumbUrls: ['a'] };
  // Each case gives the fields of the stored row, those of the written row, and what must hold
  // afterwards. The base has time 200 and sequence id 50, so 100 is older and 300 newer; msg tells
  // which row won. Fields that a case doesn't expect are not compared.
  it.each<[string, Partial<RelayJson>, Partial<RelayJson>, Partial<RelayJson>]>([
    ['an older one only adds fields', {}, { modifyAt: 100, senderName: 'Ana' }, { msg: 'old', modifyAt: 200, senderName: 'Ana' }],
    ['an older one with a lower sequence id is taken', {}, { modifyAt: 100, sequenceId: 40 }, { msg: 'new', sequenceId: 40 }],
    ['a newer one cannot raise the sequence id', {}, { modifyAt: 300, sequenceId: 60 }, { msg: 'new', sequenceId: 50 }],
    ['one of the same time is taken', {}, {}, { msg: 'new' }],
    ['a negative time is always taken', {}, { modifyAt: -1 }, { msg: 'new' }],
    ['without any time it is refused', { modifyAt: undefined }, { modifyAt: undefined }, { msg: 'old' }],
    ['a newer one does not undo a deletion', deleted, { modifyAt: 300 }, { msg: 'old' }],
    ['an older deletion holds', {}, { modifyAt: 100, ...deleted }, { msg: 'new' }],
    ['the same thumbnail stays present', thumb, { ...thumb, isThumbExists: false }, { isThumbExists: true }],
    ['another thumbnail does not', thumb, { isThumbExists: false, thumbUrls: ['b'] }, { isThumbExists: false }],
  ])('a message over a stored one: %s', async (_, stored, written, expected) => {
    const base = testMessage(50, { modifyAt: 200 });
    // The case's fields are spread last, so even an explicit undefined replaces the base's time of
    // 200.
    const row = await overwrite(TableName.messageDB, { ...base, msg: 'old', ...stored }, { ...base, msg: 'new', ...written });
    expect(row).toMatchObject(expected);
  });

  it('applies the hook between two rows of one list', async () => {
    // Both rows have the key m001 and the store is empty, so the second can only meet the first
    // within the list. Its time is 1 against 9, and the edited text stays; a plain bulk write
    // would leave "Text 1".
    await db.putRows(TableName.messageDB, [testMessage(1, { modifyAt: 9, msg: 'edited' }), testMessage(1)]);
    expect(await db.messages.toArray()).toMatchObject([{ msg: 'edited' }]);
  });

  // A deletion only counts when it names the message that the stored reaction belongs to; one
  // naming B leaves the reaction of A as replied.
  it.each([
    ['A', QuoteType.deleted],
    ['B', QuoteType.replied],
  ])('the reaction of message A, taken back by %s, is %s', async (messageId, expected) => {
    const stored = { id: 'r', messageId: 'A', type: QuoteType.replied } as ReactionRecord;
    const row = await overwrite<ReactionRecord>(TableName.reactionDB, stored, { ...stored, messageId, type: QuoteType.deleted });
    expect(row.type).toBe(expected);
  });
});

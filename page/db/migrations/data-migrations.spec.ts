import linux from '../../../assets/app-update/linux/Velmora.json';
import macos from '../../../assets/app-update/macos/Velmora.json';
import windows from '../../../assets/app-update/windows/Velmora.json';
import { HttpClient } from '@angular/common/http';
import { TestBed } from '@angular/core/testing';
import { of } from 'rxjs';
import {
  createMessageStatusRecord,
  getUserInformationFromUserObject,
  MessageContentType,
  MessageStatus,
  type ReactionRecord,
} from '@core/records';
import { DbOperationService } from '../db-operation.service';
import { toStoredMessage } from '../worker/message-places';
import { storeThread, testMessage } from '../testing/rows';
import { provideTestDatabase, TestDatabase } from '../testing/test-database';

const ALL_THREADS = ['m001', 'only-reaction', 'replied', 'stale'];
const UNTOUCHED = {
  messages: 3,
  conversations: 1,
  statuses: 1,
  reactions: 1,
  users: 1,
  threads: ALL_THREADS,
  hasConversations: true,
  hasContacts: true,
};
const EMPTIED = { ...UNTOUCHED, messages: 0, conversations: 0, statuses: 0, threads: [], hasConversations: false };

describe('data migrations', () => {
  let db: DbOperationService;

  function start(latest: unknown, indexedDB?: IDBFactory): TestDatabase {
    TestBed.resetTestingModule().configureTestingModule({
      providers: [provideTestDatabase(indexedDB), { provide: HttpClient, useValue: { get: () => of({ db_version: latest }) } }],
    });
    db = TestBed.inject(DbOperationService);
    return TestBed.inject(TestDatabase);
  }

  async function install(version: number): Promise<void> {
    if (version) await db.versionTable.updateDBVersion(version);
    const reaction = testMessage(3, { contentType: MessageContentType.reaction, sortingId: 'only-reaction_3' });
    await db.messageTable.bulkPut(
      [testMessage(1), testMessage(2, { threadId: 'replied' }), reaction].map((record) => toStoredMessage(record)),
    );
    for (const id of ALL_THREADS) await storeThread(id);
    await db.conversationTable.save({ id: 'chat' });
    await db.messageStatusTable.save(createMessageStatusRecord('m001', 'me', MessageStatus.read, 'chat', 1));
    await db.reactionTable.save({ reactionId: 'r', sourceMsgId: 'm001' } as ReactionRecord);
    await db.userTable.save(getUserInformationFromUserObject({ id: 'ana' }));
    await db.versionTable.noteHoldings({ hasConversations: true, hasContacts: true });
  }

  const stored = async () => ({
    version: await db.versionTable.getInstalledDbVersion(),
    messages: (await db.messageTable.getAllMessages()).length,
    conversations: (await db.conversationTable.getAllConversation()).length,
    statuses: (await db.messageStatusTable.getStatusListByMessageId('m001')).length,
    reactions: (await db.reactionTable.getReactionsBySrcMsgIds(['m001'])).length,
    users: (await db.userTable.getAllUsers()).length,
    threads: (await db.threadTable.findAllThreads())?.res.map(({ id }) => id),
    hasConversations: db.holdings().hasConversations,
    hasContacts: db.holdings().hasContacts,
  });

  afterEach(() => localStorage.clear());

  it.each([
    [0, 8, { ...UNTOUCHED, version: 8 }],
    [8, 8, { ...UNTOUCHED, version: 8 }],
    [9, 8, { ...UNTOUCHED, version: 9 }],
    [7, 8, { ...UNTOUCHED, version: 8, threads: ['m001', 'replied'] }],
    [6, 8, { ...EMPTIED, version: 8 }],
  ])('go from %i to %i', async (installed, latest, expected) => {
    start(latest);
    await install(installed);
    await db.performDbMigration();
    expect(await stored()).toEqual(expected);
  });

  it.each([
    [14, true],
    [6, false],
  ])(
    'take over from %i to 15 what was noted outside of the database, if its rows are still there',
    async (installed, isThere) => {
      start(15);
      await db.versionTable.updateDBVersion(installed);
      const flags = ['ContactStoreCompletedStatus', 'conversationStoreCompletedStatus', 'isGroupFetchingCompleted'];
      for (const flag of flags) localStorage.setItem(flag, 'true');
      Object.assign(localStorage, { contact_version: '7', unprocessed_messages: '0', encrypted_messages: '2' });
      const deleters = [['m001', ['ana']]];
      localStorage.setItem('recent_deletions', JSON.stringify(deleters));
      await db.performDbMigration();
      expect(db.holdings()).toMatchObject({
        ...{ hasContacts: true, hasConversations: isThere, hasGroups: isThere },
        ...{ contactVersion: 7, hasMissedMessages: true, isHistoryUnwanted: false },
      });
      expect(await db.versionTable.getRecentDeletions()).toEqual(deleters);
    },
  );

  it('lift to 15 what sank into the old history, mark what hides a gap, and ask the phone once more', async () => {
    start(15);
    const day = 86_400_000;
    const old = { isSynced: true };
    const rows = [
      testMessage(9, { createAt: day, isEdited: true, msg: 'Edited after the phone had sent it' }),
      testMessage(10, { ...old, createAt: day }),
      testMessage(11, { createAt: 2 * day, isEdited: true }),
      testMessage(50, { createAt: 5 * day }),
      testMessage(51, { createAt: 5 * day + 20_000 }),
      testMessage(52, { createAt: 5 * day + 10_000 }),
      testMessage(3, { createAt: 6 * day, msg: 'From a newcomer' }),
      testMessage(20, { ...old, createAt: day, conversationRefId: 'other' }),
      testMessage(21, {
        createAt: day,
        conversationRefId: 'other',
        isEdited: true,
        msg: 'The last one, edited after it was fetched',
      }),
    ];
    await db.messageTable.bulkPut(rows.map((record) => toStoredMessage(record)));
    const asked = { olderMessageNotFound: true, oldestMsgSyncCompleted: true };
    await db.conversationTable.save({ id: 'chat', ...asked });
    await db.conversationTable.save({ id: 'other', ...asked, lastMessageObj: { messageId: 'm021' } });
    await db.versionTable.updateDBVersion(8);
    await db.performDbMigration();

    const messages = await db.messageTable.getMessagesByConvRefId('chat');
    expect(messages.map(({ sequenceId }) => sequenceId)).toEqual([9, 10, 11, 50, 51, 52, 3]);
    expect(messages.filter(({ hasGapAfter }) => hasGapAfter)).toMatchObject([{ sequenceId: 11 }]);
    const conversations = await db.conversationTable.getAllConversation();
    expect(conversations.map((row) => [row.olderMessageNotFound, row.oldestMsgSyncCompleted])).toEqual([
      [undefined, undefined],
      [undefined, true],
    ]);
  });

  it('take to 15 what deleted notes have left of their texts and labels', async () => {
    start(15);
    const notes = [testMessage(1, { contentType: MessageContentType.note }), testMessage(2, { msg: 'Message was deleted' })];
    await db.messageTable.bulkPut(notes.map((record) => toStoredMessage(record)));
    for (const { messageId, conversationRefId } of notes) {
      const row = { id: messageId, messageId, conversationRefId };
      await db.conversationLabelTable.save({ ...row, label: 'safe' });
      await db.searchIndexTable.save({ ...row, key: 'details', value: 'The code is 4711' });
    }
    await db.versionTable.updateDBVersion(8);
    await db.performDbMigration();
    const left = [await db.conversationLabelTable.getAllConversationLabels(), await db.searchIndexTable.getAllSearchIndex()];
    expect(left.map((rows) => rows.map(({ messageId }) => messageId))).toEqual([['m001'], ['m001']]);
  });

  it('give to 15 each message a place of its own, in the order of sending', async () => {
    start(15);
    const sent = [8, 5, 7, 6].map((id) => testMessage(id, { orderId: '0000000000000300_0000000000000900' }));
    const others = [testMessage(9, { orderId: '0000000000000300_0000000000000902' }), testMessage(4)];
    await db.messageTable.bulkPut([...sent, ...others].map((record) => toStoredMessage(record)));
    await db.versionTable.updateDBVersion(11);
    await db.performDbMigration();
    const rows = await db.messageTable.getMessagesByConvRefId('chat');
    expect(rows.map(({ sequenceId }) => sequenceId)).toEqual([4, 5, 6, 7, 8, 9]);
    expect(new Set(rows.map(({ sortingId }) => sortingId)).size).toBe(6);
  });

  it('leave to 15 no word of a deleted root in its thread, nor a thread without messages', async () => {
    start(15);
    const secret = { msg: 'The code is 4711' };
    const reply = toStoredMessage(testMessage(3, { threadId: 'm002', threadTitle: secret.msg }));
    await db.messageTable.bulkPut([toStoredMessage(testMessage(1)), reply]);
    await db.versionTable.updateDBVersion(10);
    const filed = { threadInfo: testMessage(2, secret), pinned: true, name: secret.msg };
    await storeThread('m002', filed);
    await storeThread('m004', { threadInfo: testMessage(4, secret), lastMessageObj: testMessage(5, secret) });
    await db.performDbMigration();
    const threads = (await db.threadTable.findAllThreads())?.res;
    expect(threads).toMatchObject([{ id: 'm002', threadTitle: 'Message was deleted', lastMessageId: 'm003', pinned: true }]);
    expect(JSON.stringify([threads, await db.messageTable.getAllMessages()])).not.toContain('4711');
  });

  it('have from 16 on the members of each group asked for as a whole', async () => {
    start(16);
    await db.conversationTable.save({ id: 'group', members: ['ana', 'gone'], memberVersion: 7 });
    await db.versionTable.updateDBVersion(15);
    await db.performDbMigration();
    const [{ members, memberVersion }] = await db.conversationTable.getAllConversation();
    expect([members, memberVersion]).toEqual([['ana', 'gone'], undefined]);
  });

  it.each([
    ['a step is missing', 8, 17],
    ['the descriptor names no version', 7, undefined],
  ])('fail and change nothing when %s', async (_, installed, latest) => {
    start(latest);
    await install(installed);
    await expect(db.performDbMigration()).rejects.toThrow();
    expect(await stored()).toEqual({ ...UNTOUCHED, version: installed });
  });

  it('have no step beyond the data version that this build asks for on every platform', async () => {
    const [version, ...others] = [linux, macos, windows].map(({ db_version }) => db_version);
    expect(others).toEqual([version, version]);
    start(version + 1);
    await install(version);
    await expect(db.performDbMigration()).rejects.toThrow(`no migration to data version ${version + 1}`);
  });

  it.each([
    ['clearStores', 6],
    ['put', 6],
    ['deleteStaleThreads', 7],
  ])('go on at the next start after being cut off at %s', async (operation, reached) => {
    const platform = start(8);
    await install(6);
    platform.failsWhen = ({ operationType }) => operationType === operation;
    await expect(db.performDbMigration()).rejects.toThrow();

    start(8, platform.indexedDB);
    expect(await db.versionTable.getInstalledDbVersion()).toBe(reached);
    await db.performDbMigration();
    expect(await stored()).toEqual({ ...EMPTIED, version: 8 });
  });

  it('run no step beside a store of the older format, which can then be deleted', async () => {
    const old = start(8).indexedDB.open('_pouch_velm_desktop_messages');
    await new Promise((resolve) => (old.onsuccess = resolve));
    old.result.close();
    await install(6);

    await db.performDbMigration();
    await db.deleteOldDb();
    expect(await db.isOldDbExist()).toBe(false);
    expect(await stored()).toEqual({ ...UNTOUCHED, version: 8 });
  });
});

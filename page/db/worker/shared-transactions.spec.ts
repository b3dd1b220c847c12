import { TestBed } from '@angular/core/testing';
import {
  MediaType,
  MessageContentType,
  type PendingPublication,
  QuoteType,
  type ReactionRecord,
  type RelayJson,
} from '@core/records';
import { IDBDatabase, IDBObjectStore } from 'fake-indexeddb';
import { isDiskFull, unlessDeleted } from '../db-errors';
import { DbOperationService } from '../db-operation.service';
import { mediaRowOf } from '../tables/messages/media.table';
import { testMessage } from '../testing/rows';
import { provideTestDatabase } from '../testing/test-database';
import { toStoredMessage } from './message-places';

describe('requests that share a transaction', () => {
  it('still see each other in order, and one at fault fails alone', async () => {
    TestBed.configureTestingModule({ providers: [provideTestDatabase()] });
    const { messageTable } = TestBed.inject(DbOperationService);
    const saveAll = async (records: RelayJson[]) =>
      (await Promise.allSettled(records.map((record) => messageTable.save(record)))).map(({ status }) => status === 'fulfilled');

    await saveAll([testMessage(1), testMessage(2, { msg: 'edited', modifyAt: 9 }), testMessage(2)]);
    expect(await saveAll([testMessage(3), testMessage(4), testMessage(5, { messageId: undefined }), testMessage(6)])).toEqual([
      true,
      true,
      false,
      true,
    ]);
    expect((await messageTable.getAllMessages()).map(({ msg }) => msg)).toEqual([
      'Text 1',
      'edited',
      'Text 3',
      'Text 4',
      'Text 6',
    ]);
  });
});

describe('what one press orders', () => {
  it.each([true, false])('is stored with all that belongs to it, or not at all (can be stored: %s)', async (isSound) => {
    TestBed.configureTestingModule({ providers: [provideTestDatabase()] });
    const db = TestBed.inject(DbOperationService);
    const draft = { id: 'chat', msg: 'half a sentence', quoted: null, edit: null };
    await db.draftTable.save(draft);
    const files = [{ id: 'C_m005', row: mediaRowOf(testMessage(5), new Blob(['photo']), MediaType.content) }];
    const messages = [testMessage(5), testMessage(6, isSound ? {} : { messageId: undefined })];
    await db.messageTable.saveTogether(messages, { files, draft: { id: 'chat' } }).catch(() => undefined);
    const stored = [(await db.messageTable.getAllMessages()).length, !!(await db.mediaTable.getMediaByID('C_m005'))];
    expect([...stored, await db.draftTable.getAllDrafts()]).toEqual(isSound ? [2, true, []] : [0, false, [draft]]);
  });
});

describe('a change that was made before the deletion of its message', () => {
  const message = testMessage(1, { contentUrls: ['/photo'] });
  const secret = { msg: 'secret', modifyAt: 99 };
  const tombstone = { ...message, msg: '', contentUrls: [], quoteJson: { quoteType: QuoteType.deleted } };
  const copy = { id: 'm001_ben', message: secret } as unknown as PendingPublication;

  type Step = (db: DbOperationService, stored: RelayJson) => Promise<unknown>;
  const deletions: [string, Step][] = [
    ['here', (db) => db.deleteSingleMessage('m001')],
    ['with its chat', (db) => db.deleteChatHistory('chat')],
    ['for everyone', (db, { orderId }) => db.messageTable.save({ ...tombstone, orderId })],
  ];
  const changes: [string, Step][] = [
    ['an edit', ({ messageTable }, stored) => messageTable.save({ ...stored, ...secret })],
    ['an edit that moves', ({ messageTable }, stored) => messageTable.save({ ...stored, ...secret, orderId: '' })],
    ['an upload', ({ messageTable }, stored) => messageTable.saveTogether([{ ...stored, ...secret }], { tasks: [copy] })],
    [
      'what an upload tells',
      ({ messageTable }, { messageId }) => messageTable.updateFieldsInMessageDB({ messageId, msg: 'secret' }),
    ],
    ['a page of history', ({ messageTable }, stored) => messageTable.saveHistory([{ ...stored, ...secret }], ['m001'])],
    ['a download', ({ mediaTable }, stored) => mediaTable.save(stored, new Blob(['secret']), MediaType.content)],
  ];

  it.each(deletions.flatMap(([how, deletion]) => changes.map(([what, change]) => [how, what, deletion, change] as const)))(
    'is dropped (deleted %s: %s)',
    async (_how, _what, deletion, change) => {
      TestBed.configureTestingModule({ providers: [provideTestDatabase()] });
      const db = TestBed.inject(DbOperationService);
      const stored = await db.messageTable.save(message);
      await deletion(db, stored);
      const told = vi.fn();
      db.messageTable.onMessageDbChanges().subscribe(told);
      db.writeFailed$.subscribe(told);

      await change(db, stored).catch(unlessDeleted);
      expect((await db.messageTable.getAllMessages()).filter(({ msg }) => msg)).toEqual([]);
      expect(await db.mediaTable.getMediaByID('C_m001')).toBeUndefined();
      expect(await db.pendingTaskTable.getAllPendingTask()).toEqual([]);
      expect(told).not.toHaveBeenCalled();
    },
  );

  it('stays away also when only the phone had it, up to the time of its deletion', async () => {
    TestBed.configureTestingModule({ providers: [provideTestDatabase()] });
    const db = TestBed.inject(DbOperationService);
    await db.deleteChatHistory('chat', { createAt: 5 });
    const page = [4, 5, 6].map((number) => toStoredMessage(testMessage(number)));
    expect(await db.messageTable.saveHistory(page, [])).toEqual([page[2]]);
    // It quotes what it is about.
    const reaction = toStoredMessage(testMessage(5, { messageId: 'r', contentType: MessageContentType.reaction }));
    expect(await db.messageTable.saveReaction({ id: 'r1', sourceMsgId: 'm004' } as ReactionRecord, reaction)).toBe(false);
    expect(await db.messageTable.getAllMessages()).toEqual([page[2]]);
  });
});

describe('writes', () => {
  it('all lock one store in common, whichever way they reach the database', async () => {
    TestBed.configureTestingModule({ providers: [provideTestDatabase()] });
    const db = TestBed.inject(DbOperationService);
    const transaction = vi.spyOn(IDBDatabase.prototype, 'transaction');
    onTestFinished(() => transaction.mockRestore());

    await db.messageTable.save(testMessage(1));
    await db.signalTable.commit([{ id: 'key', value: 1 }]);
    await db.pendingTaskTable.deletePendingTask('task');
    await db.deleteChatHistory('chat');

    const scopes = transaction.mock.calls.filter(([, mode]) => mode === 'readwrite').map(([stores]) => [...stores]);
    expect(scopes.map((stores) => stores.includes('versions'))).toEqual([true, true, true, true]);
  });

  it('tell of a full disk also when they find it first, and are only told that their transaction was aborted', async () => {
    TestBed.configureTestingModule({ providers: [provideTestDatabase()] });
    const { messageTable } = TestBed.inject(DbOperationService);
    const put = vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementation(function (this: IDBObjectStore) {
      const request = this.get('') as IDBRequest<IDBValidKey>;
      this.transaction.abort();
      return request;
    });
    onTestFinished(() => put.mockRestore());
    expect(await messageTable.save(testMessage(1)).catch(isDiskFull)).toBe(true);
  });
});

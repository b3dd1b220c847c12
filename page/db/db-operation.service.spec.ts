import { TestBed } from '@angular/core/testing';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import {
  createMessageStatusRecord,
  generateMessageOrderId,
  MediaType,
  MessageContentType,
  MessageStatus,
  type ReactionRecord,
} from '@core/records';
import { DatabaseDeletedError } from './db-errors';
import { DbOperationService } from './db-operation.service';
import { DATABASE_NAME } from './stores';
import { storeThread, testMessage } from './testing/rows';
import { provideTestDatabase, TestDatabase } from './testing/test-database';

describe('DbOperationService', () => {
  let db: DbOperationService;
  let platform: TestDatabase;
  let failures: unknown[];

  beforeEach(() => {
    TestBed.configureTestingModule({ providers: [provideTestDatabase()] });
    db = TestBed.inject(DbOperationService);
    platform = TestBed.inject(TestDatabase);
    failures = [];
    db.writeFailed$.subscribe((failure) => failures.push(failure));
  });

  it('on a full disk fails and reports writes, announces nothing, and lets views read on', async () => {
    const announced = vi.fn();
    db.messageTable.onMessageDbChanges().subscribe(announced);
    platform.failsWhen = () => true;

    await expect(db.messageTable.save(testMessage(1))).rejects.toThrow('The disk is full.');
    expect(await db.messageTable.getById('m001')).toBeNull();
    expect(await db.messageTable.getPaginatedMessages('chat')).toEqual([]);
    expect(await db.threadTable.findAllThreads()).toBeNull();
    await expect(db.signalTable.getSignalData('identity')).rejects.toThrow();
    expect(announced).not.toHaveBeenCalled();
    expect(failures).toEqual([{ isDiskFull: true }]);
  });

  it('stores none of a list of which one row cannot be stored, and goes on', async () => {
    await expect(db.conversationTable.bulkPut([{ id: 'a' }, {} as never])).rejects.toThrow();
    expect(await db.conversationTable.getAllConversation()).toEqual([]);
    expect(failures).toEqual([{ isDiskFull: false }]);
  });

  it('stores what travels with a request that its worker cannot unpack, and answers that one with an error', async () => {
    platform.isUnreadable = ({ payload }) => (payload as { id?: string } | undefined)?.id === 'nested';
    const saves = ['a', 'nested', 'b'].map((id) => db.conversationTable.save({ id }));
    const outcomes = (await Promise.allSettled(saves)).map(({ status }) => status);
    expect(outcomes).toEqual(['fulfilled', 'rejected', 'fulfilled']);
    expect(await db.conversationTable.getAllConversation()).toMatchObject([{ id: 'a' }, { id: 'b' }]);
  });

  it('deletes the row of a conversation that the list discards', async () => {
    await db.conversationTable.save({ id: 'chat' });
    TestBed.inject(ConversationListModel).discarded$.next('chat');
    expect(await db.conversationTable.getAllConversation()).toEqual([]);
  });

  it.each(['clearAllTables', 'deleteAllDB'] as const)('%s lets no waiting write reach the empty database', async (method) => {
    await db.messageTable.save(testMessage(1));
    const waiting = Promise.allSettled([2, 3, 4].map((number) => db.messageTable.save(testMessage(number))));
    expect(await db[method]()).not.toBe(false);
    await waiting;

    expect(await db.messageTable.getAllMessages()).toEqual([]);
    expect(failures).toEqual([]);
  });

  it('makes no new database for what comes after a logout', async () => {
    await db.messageTable.save(testMessage(1));
    db.close();
    expect(await db.clearAllTables()).toBe(true);
    await expect(db.messageTable.save(testMessage(2))).rejects.toThrow(DatabaseDeletedError);
    expect(await platform.indexedDB.databases()).toEqual([]);
    expect(failures).toEqual([]);
  });

  it('tells when another connection holds the deletion up', async () => {
    await db.messageTable.save(testMessage(1));
    const other = platform.indexedDB.open(DATABASE_NAME);
    await new Promise((resolve) => (other.onsuccess = resolve));
    expect(await db.clearAllTables()).toBe(false);
    other.result.close();
  });

  describe('deleting messages', () => {
    // 1 is a root with the replies 2 and 4; 3 has a thread without replies; 5 answers a root that is not stored.
    const messages = [
      testMessage(1),
      testMessage(2, { threadId: 'm001' }),
      testMessage(3),
      testMessage(4, { threadId: 'm001' }),
      testMessage(5, { threadId: 'unknown' }),
      testMessage(6, { conversationRefId: 'other' }),
    ];
    let deletedThreads: string[];

    beforeEach(async () => {
      for (const message of messages) {
        const { messageId, conversationRefId, sequenceId } = message;
        await db.messageTable.save(message);
        await db.messageTable.save({ ...message, messageId: `r${messageId}`, contentType: MessageContentType.reaction });
        await db.reactionTable.save({
          reactionId: messageId,
          sourceMsgId: messageId,
          messageId: `r${messageId}`,
        } as ReactionRecord);
        await db.messageStatusTable.save(
          createMessageStatusRecord(messageId, 'me', MessageStatus.read, conversationRefId, sequenceId),
        );
        await db.mediaTable.save(message, new Blob(), MediaType.thumb);
        await db.conversationLabelTable.save({ id: messageId, messageId, conversationRefId, label: 'x' });
        await db.searchIndexTable.save({ id: messageId, messageId, conversationRefId, key: 'title', value: 'x' });
      }
      await storeThread('m003');
      deletedThreads = [];
      db.threadTable.onThreadDelete().subscribe((id) => deletedThreads.push(id));
    });

    async function rowsOf(id: string): Promise<number> {
      const rows = await Promise.all([
        db.messageTable.getById(id),
        db.messageTable.getById(`r${id}`),
        db.reactionTable.getById(id),
        db.messageStatusTable.getById(`${id}_me`),
        db.mediaTable.getMediaByID(`T_${id}`),
        db.conversationLabelTable.getById(id),
        db.searchIndexTable.getById(id),
      ]);
      return rows.filter(Boolean).length;
    }

    const third = generateMessageOrderId(3, 3);
    it.each<[string, () => Promise<unknown>, number[], string[]]>([
      ['a whole chat', () => db.deleteChatHistory('chat'), [6], ['m001', 'm003', 'unknown']],
      ['up to a message', () => db.deleteChatHistory('chat', { createAt: 0, orderId: third }), [4, 5, 6], ['m003']],
      ['up to a time', () => db.deleteChatHistory('chat', { createAt: 4 }), [5, 6], ['m001', 'm003']],
      ['a root with replies', () => db.deleteSingleMessage('m001'), [2, 3, 4, 5, 6], []],
      ['a root without replies', () => db.deleteSingleMessage('m003'), [1, 2, 4, 5, 6], ['m003']],
    ])('takes along all that hangs on %s, and nothing else', async (_, deletion, kept, threads) => {
      await deletion();
      const left = await Promise.all(messages.map(({ messageId }) => rowsOf(messageId)));
      expect(left).toEqual(messages.map(({ sequenceId }) => (kept.includes(sequenceId) ? 7 : 0)));
      expect(deletedThreads.sort()).toEqual(threads);
      expect(await db.threadTable.findConversationThreadCounts('chat')).toBe(3 - threads.length);
      expect(!!(await db.threadTable.getThreadByID('m001'))?.threadInfo).toBe(kept.includes(1));
    });
  });
});

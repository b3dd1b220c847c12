/*
 * Exercises the page's tables end to end: calls cross the real channel to the real worker
 * operations, which run on the test's own thread over a database in memory. The tests write
 * through one method and mostly read back through another, so they compare what the store kept or
 * what a table announced. Database and injector are new for each test, while mocks and
 * localStorage outlive them and are cleaned up separately.
 */
import { TestBed } from '@angular/core/testing';
import {
  createMessageStatusRecord,
  getUserInformationFromUserObject,
  MediaType,
  MessageStatus,
  type PendingTask,
  READ_COUNT,
} from '@core/records';
import { UserState } from '@core/state/user-state';
import { getLastMediaDeleteTime } from '@core/device/stored-keys';
import { DatabaseDeletedError } from '../db-errors';
import { DbOperationService } from '../db-operation.service';
import { testMessage } from '../testing/rows';
import { provideTestDatabase, TestDatabase } from '../testing/test-database';

/**
 * Keeps the order of the rows, so the expectations check sorting as well as membership. A null
 * list gives undefined, which fails against an array.
 */
const ids = (rows: { id: string }[] | null) => rows?.map(({ id }) => id);
/**
 * The record's id joins the first two arguments: status('a', 'me', ...) is found again as 'a_me'.
 */
const status = (messageId: string, linkId: string, state: MessageStatus, conversation = 'chat') =>
  createMessageStatusRecord(messageId, linkId, state, conversation, 1);

describe('the tables', () => {
  let db: DbOperationService;

  beforeEach(() => {
    TestBed.configureTestingModule({ providers: [provideTestDatabase()] });
    // The queries for unread rows are handed no user; this link id is what sets the user's own
    // rows apart from ben's.
    TestBed.inject(UserState).setCurrentUserLinkId('me');
    db = TestBed.inject(DbOperationService);
  });
  afterEach(() => {
    vi.restoreAllMocks();
    localStorage.clear();
  });

  it("count as unread only the user's own delivered rows, and drop a conversation's rows with those", async () => {
    const table = db.messageStatusTable;
    const { delivered, read } = MessageStatus;
    await table.bulkPut([
      status('a', 'me', delivered),
      status('b', 'me', read),
      status('b', 'ben', delivered),
      status('c', 'me', delivered, 'other'),
    ]);

    // Of the three rows in 'chat', b_me is read and b_ben is another user's, which leaves a_me.
    expect(ids(await table.getUnreadMsgStatusByConvId('chat'))).toEqual(['a_me']);
    expect(ids(await table.getAllUnreadMsgStatus())).toEqual(['a_me', 'c_me']);
    // The three are a_me, b_me and b_ben: read rows and the user's own go too, and only c_me in
    // the other conversation stays.
    expect(await table.deleteMessageStatusByConvoIdWithoutMyLinkedId('chat')).toHaveLength(3);
    expect(ids(await table.getAllUnreadMsgStatus())).toEqual(['c_me']);
  });

  it('keep exactly the receipt that follows a reset at once', async () => {
    const table = db.messageStatusTable;
    await table.bulkPut([
      status('a', 'ben', MessageStatus.read),
      status('a', READ_COUNT, MessageStatus.read),
      status('b', 'ben', MessageStatus.read),
    ]);
    expect((await table.getMessageStatusCountByMessageId('a')).messageReadCount?.id).toBe('a_read_count');

    // Both calls are made before either is answered. One table's calls are served in order, so the
    // reset removes a_ben and a_read_count before a_me is stored; the other way round, a_me would
    // be lost too.
    await Promise.all([table.resetMessageStatusBySrcMsg('a'), table.save(status('a', 'me', MessageStatus.pending))]);
    expect(ids(await table.getStatusListByMessageId('a'))).toEqual(['a_me']);
    expect(ids(await table.getStatusListByMessageId('b'))).toEqual(['b_ben']);
  });

  it('age out contents after a week, but neither thumbnails nor what has yet to be sent', async () => {
    const now = Date.now();
    const clock = vi.spyOn(Date, 'now');
    for (const [messageId, days, type] of [
      ['old', 8, MediaType.content],
      ['old', 8, MediaType.thumb],
      ['unsent', 8, MediaType.content],
      ['new', 6, MediaType.content],
    ] as const) {
      // Moving the clock back before each save gives the file its age: 8 days lie beyond the week,
      // 6 within it.
      clock.mockReturnValue(now - days * 86_400_000);
      await db.mediaTable.save({ messageId }, new Blob(['x']), type);
    }
    clock.mockReturnValue(now);
    await db.messageTable.save(testMessage(1, { messageId: 'unsent', uploadStatus: 'failed' }));

    // Only C_old goes. C_unsent is just as old, but its message has a failed upload and still
    // needs the content.
    expect(await db.mediaTable.deleteOldMediaFiles()).toBe(1);
    expect(getLastMediaDeleteTime()).toBe(now);
    for (const id of ['T_old', 'C_unsent', 'C_new']) expect(await db.mediaTable.getMediaByID(id)).toBeDefined();
    await expect(db.mediaTable.getAttachmentAsDataUrl('C_old')).rejects.toMatchObject({ name: 'DataNotFoundError', status: 404 });
  });

  it('commit Signal rows all or not at all', async () => {
    const table = db.signalTable;
    await table.commit(['inbox:2', 'session', 'inbox:1', 'inbox:0'].map((id) => ({ id, value: 1 })));
    // The second argument names ids to delete, so one commit replaces 'session' and removes
    // 'inbox:0'.
    await table.commit([{ id: 'session', value: 2 }], ['inbox:0']);
    const keyless = { value: 3 } as never;
    await expect(table.commit([{ id: 'session', value: 3 }, keyless], ['inbox:1'])).rejects.toThrow();

    // Nothing of the failed commit shows: inbox:1 is still there and session holds 2, not 3. The
    // rows come in the order of their keys, not of saving.
    expect(ids(await table.getAllSignalData())).toEqual(['inbox:1', 'inbox:2', 'session']);
    expect(await table.getSignalData('session')).toEqual({ id: 'session', value: 2 });
  });

  it("delete a message's pending tasks, and none for an empty id", async () => {
    // These rows hold nothing but an id, so a message's tasks have to be found by how the id
    // begins.
    await db.pendingTaskTable.bulkPut(['a_ben', 'a_status_reset', 'b_ben'].map((id) => ({ id }) as PendingTask));
    expect(await db.pendingTaskTable.deletePendingTasksByMsgIds(['a', ''])).toBe(2);
    expect(ids(await db.pendingTaskTable.getAllPendingTask())).toEqual(['b_ben']);
  });

  it('sort a conversation when it is saved, not when it is updated, and have it fetched again once cleared', async () => {
    const announced: unknown[] = [];
    db.conversationTable.onConversationChange().subscribe(({ pinned, sortingId }) => announced.push([pinned, sortingId]));
    await db.conversationTable.save({ id: 'chat', pinned: true, lastMsgUpdateTime: 5, modifiedAt: 7 });
    await db.conversationTable.updateFieldsInConvoDB({ id: 'chat', pinned: false });
    await db.conversationTable.updateFieldsInConvoDB({ id: 'absent', pinned: true });
    // The sorting id is built from pinned, 5, 7 and the id. The update leaves its leading 1
    // although the row is no longer pinned, and the absent conversation announces nothing because
    // an update never creates a row.
    expect(announced).toEqual([
      [true, '1-5-7_chat'],
      [false, '1-5-7_chat'],
    ]);

    await db.versionTable.noteHoldings({ hasConversations: true, hasContacts: true });
    await db.conversationTable.clear();
    await db.versionTable.readHoldings();
    expect(db.holdings()).toMatchObject({ hasConversations: false, hasContacts: true });
  });

  it('give what was read ahead, unless something was written or deleted since', async () => {
    const { conversationTable } = db;
    const { tables } = TestBed.inject(TestDatabase);
    const listed = async () => ids(await conversationTable.getAllConversation());
    await conversationTable.save({ id: 'first' });
    tables.readAhead();
    expect(await listed()).toEqual(['first']);

    // The save comes after the reading ahead, so an answer from before it would lack 'second'.
    tables.readAhead();
    await conversationTable.save({ id: 'second' });
    expect(await listed()).toEqual(['first', 'second']);

    tables.readAhead();
    await db.versionTable.getInstalledDbVersion();
    await db.clearAllTables();
    expect(await listed()).toEqual([]);

    tables.readAhead();
    // Not awaited, so that the listing is still under way when the database is deleted. The
    // expectation is attached in the same step as the deletion starts; attached later, the
    // rejection could go unhandled.
    const cutOff = listed();
    await Promise.all([db.clearAllTables(), expect(cutOff).rejects.toThrow(DatabaseDeletedError)]);
  });

  it('find users by phone and by person', async () => {
    // Stored as b, then a, with the same phone and person: the lookup by phone answers the first
    // by id, not the first saved.
    await db.userTable.bulkPut(['b', 'a'].map((id) => getUserInformationFromUserObject({ id, linkId: 'a', phone: '1' })));
    expect((await db.userTable.getByPhone('1'))?.id).toBe('a');
    expect(await db.userTable.getByPhone('2')).toBeNull();
    expect(ids(await db.userTable.getByLinkId('a'))).toEqual(['a', 'b']);
  });
});

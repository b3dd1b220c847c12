/*
 * Checks how threads are paged and how they come about, change and vanish as messages are saved
 * and deleted. Paging works on threads put straight into the store by `storeThread`; the other
 * tests go through the message table, whose writes pass thread changes on to the thread table.
 * `changes` collects the ids of the announced threads.
 */
import { TestBed } from '@angular/core/testing';
import { generateMessageOrderId, MessageContentType, type RelayJson, type ThreadPage } from '@core/records';
import { DbOperationService } from '../../db-operation.service';
import { storeThread, testMessage } from '../../testing/rows';
import { provideTestDatabase } from '../../testing/test-database';
import type { MessageTable } from './message.table';
import type { ThreadTable } from './thread.table';

/**
 * The ids in page order and the total, as in `ca of 3`. A null page gives `undefined of
 * undefined`, which matches no expectation.
 */
const summary = (page: ThreadPage | null) => `${page?.res.map(({ id }) => id).join('')} of ${page?.total}`;

describe('ThreadTable', () => {
  let table: ThreadTable;
  let messages: MessageTable;
  let changes: string[];

  beforeEach(() => {
    TestBed.configureTestingModule({ providers: [provideTestDatabase()] });
    // The outer parentheses are needed: a statement that begins with a brace would be read as a
    // block.
    ({ threadTable: table, messageTable: messages } = TestBed.inject(DbOperationService));
    changes = [];
    table.onThreadChange().subscribe(({ id }) => changes.push(id));
  });

  it('pages one conversation and all of them, pinned first, with the total of all pages', async () => {
    const note = testMessage(1, { contentType: MessageContentType.note });
    await storeThread('a', { lastMsgUpdateTime: 10, pinned: true });
    await storeThread('b', { lastMsgUpdateTime: 20, threadInfo: note });
    await storeThread('c', { lastMsgUpdateTime: 30 });
    await storeThread('d', { lastMsgUpdateTime: 100, conversationRefId: 'with-9-dashes' });
    // Its sorting id fits none of the lists, so `x` may appear neither in a page nor in a total.
    await storeThread('x', { sortingId: 'astray-1-1-1' });

    const first = await table.findThreads('chat', null, 2);
    expect(summary(first)).toBe('ca of 3');
    // Within a conversation the end of the list comes first and each page runs upwards: b, c, then
    // the pinned a. The next page therefore continues from the first row of this one, here c.
    expect(summary(await table.findThreads('chat', first?.res[0].sortingId, 2))).toBe('b of 3');
    expect(summary(await table.findThreads('chat', null, 1, { type: 'NOTES' }))).toBe('b of 1');
    expect(await table.findConversationThreadCounts('chat')).toBe(3);

    const top = await table.findAllThreads(null, 2, { conversations: [] });
    expect(summary(top)).toBe('ad of 4');
    // Across all conversations the order runs downwards, the pinned a before d with its later
    // time, so here the last row of the page is the cursor.
    expect(summary(await table.findAllThreads(top?.res[1].sortingId, 2))).toBe('cb of 4');
    expect(summary(await table.findAllThreads(null, 9, { conversations: [{ id: 'with-9-dashes' }] }))).toBe('d of 1');
  });

  it('creates and announces nothing for a thread that does not exist', async () => {
    await table.file('m001', { muted: true });
    await messages.save(testMessage(1));
    expect(await table.getThreadByID('m001')).toBeUndefined();
    expect(changes).toEqual([]);
  });

  const old = testMessage(5, { msg: 'old' });
  const sortingId = `chat_${generateMessageOrderId(5, 5)}`;
  // The last two cases have the same `modifyAt` of 4 and differ only in the sequence id. With 3
  // instead of 5 the given root wins, although it is the older version.
  it.each<[string, RelayJson | null, Partial<RelayJson>, Partial<RelayJson>]>([
    ['is the first', null, {}, { msg: 'new', sortingId }],
    ['is newer', old, { modifyAt: 6 }, { msg: 'new', sortingId }],
    ['is older', old, { modifyAt: 4 }, { msg: 'old', sortingId }],
    ['has a lower sequence id', old, { modifyAt: 4, sequenceId: 3 }, { msg: 'new', sequenceId: 3 }],
  ])('is given a root that %s', async (_, stored, fields, expected) => {
    if (stored) await messages.save(stored);
    await messages.save(testMessage(6, { threadId: 'm005', threadTitle: 'older' }));
    await messages.save(testMessage(5, { msg: 'new', ...fields }));
    const thread = await table.getThreadByID('m005');
    expect(thread?.threadInfo).toMatchObject(expected);
    expect(thread?.threadTitle).toBeUndefined();
    // One announcement for the reply that starts the thread and one for the root given after it,
    // even where the stored root is kept. A root without replies announces nothing.
    expect(changes).toEqual(['m005', 'm005']);
  });

  it('goes with its root and its last reply, whatever comes between, and keeps no word of either', async () => {
    const root = testMessage(1, { msg: 'secret' });
    const replies = [2, 3].map((number) =>
      testMessage(number, { threadId: 'm001', threadTitle: 'secret', msg: `Reply ${number}` }),
    );
    const everything = async () => JSON.stringify([await messages.getAllMessages(), await table.getThreadByID('m001')]);
    const db = TestBed.inject(DbOperationService);
    // Sent without waiting in between, so the deletion of the root meets saves and a filing that
    // are still under way.
    await Promise.all([messages.save(root), messages.save(replies[0]), db.deleteSingleMessage('m001'), table.file('m001', {})]);
    // This reply still carries the deleted root's text as its `threadTitle` and must not bring it
    // back.
    await messages.save(replies[1]);
    expect(await everything()).not.toContain('secret');
    expect(await table.getThreadByID('m001')).toMatchObject({ threadInfo: null, threadTitle: 'Message was deleted' });

    // With the last reply gone, the thread falls back on the one before it. Once that is deleted
    // too, neither root nor reply is left and the thread goes.
    await db.deleteSingleMessage('m003');
    expect(await table.getThreadByID('m001')).toMatchObject({ lastMessageId: 'm002' });
    await db.deleteSingleMessage('m002');
    expect(await table.getThreadByID('m001')).toBeUndefined();
  });
});

import { TestBed } from '@angular/core/testing';
import { generateMessageOrderId, MessageContentType, type RelayJson, type ThreadPage } from '@core/records';
import { DbOperationService } from '../../db-operation.service';
import { testMessage, testThread } from '../../testing/rows';
import { provideTestDatabase } from '../../testing/test-database';
import { toStoredMessage } from '../../worker/message-places';
import type { ThreadTable } from './thread.table';

const summary = (page: ThreadPage | null) => `${page?.res.map(({ id }) => id).join('')} of ${page?.total}`;

describe('ThreadTable', () => {
  let table: ThreadTable;
  let changes: string[];

  beforeEach(() => {
    TestBed.configureTestingModule({ providers: [provideTestDatabase()] });
    table = TestBed.inject(DbOperationService).threadTable;
    changes = [];
    table.onThreadChange().subscribe(({ id }) => changes.push(id));
  });

  it('pages one conversation and all of them, pinned first, with the total of all pages', async () => {
    const note = testMessage(1, { contentType: MessageContentType.note });
    for (const thread of [
      testThread('a', { lastMsgUpdateTime: 10, pinned: true }),
      testThread('b', { lastMsgUpdateTime: 20, threadInfo: note }),
      testThread('c', { lastMsgUpdateTime: 30 }),
      testThread('d', { lastMsgUpdateTime: 100, conversationRefId: 'with-9-dashes' }),
      testThread('x', { ownerId: undefined, sortingId: 'astray-1-1-1' }),
    ]) {
      await table.save(thread, 'put');
    }

    const first = await table.findThreads('chat', null, 2);
    expect(summary(first)).toBe('ca of 3');
    expect(summary(await table.findThreads('chat', first?.res[0].sortingId, 2))).toBe('b of 3');
    expect(summary(await table.findThreads('chat', null, 1, { type: 'NOTES' }))).toBe('b of 1');
    expect(await table.findConversationThreadCounts('chat')).toBe(3);

    const top = await table.findAllThreads(null, 2, { conversations: [] });
    expect(summary(top)).toBe('ad of 4');
    expect(summary(await table.findAllThreads(top?.res[1].sortingId, 2))).toBe('cb of 4');
    expect(summary(await table.findAllThreads(null, 9, { conversations: [{ id: 'with-9-dashes' }] }))).toBe('d of 1');
  });

  it('creates and announces nothing for a thread that does not exist', async () => {
    await table.save({ id: 'm001', muted: true }, 'update');
    await table.updateRootMessage(testMessage(1), 'Name');
    expect(await table.getThreadByID('m001')).toBeUndefined();
    expect(changes).toEqual([]);
  });

  const stored = testMessage(5, { msg: 'old' });
  const sortingId = `chat_${generateMessageOrderId(5, 5)}`;
  it.each<[string, RelayJson | null, Partial<RelayJson>, Partial<RelayJson>]>([
    ['is the first', null, {}, { msg: 'new', sortingId }],
    ['is newer', stored, { modifyAt: 6 }, { msg: 'new', sortingId }],
    ['is older', stored, { modifyAt: 4 }, { msg: 'old' }],
    ['has a higher sequence id', stored, { modifyAt: 4, sequenceId: 9 }, { msg: 'new', sequenceId: 5 }],
  ])('is given a root that %s', async (_, threadInfo, fields, expected) => {
    await table.save(testThread('m005', { threadInfo }), 'put');
    await table.updateRootMessage(toStoredMessage(testMessage(5, { msg: 'new', ...fields })), 'Name');
    expect((await table.getThreadByID('m005'))?.threadInfo).toMatchObject(expected);
    expect(changes).toHaveLength(expected.msg === 'new' ? 2 : 1);
  });
});

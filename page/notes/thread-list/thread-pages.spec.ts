import { TestBed } from '@angular/core/testing';
import { MessageContentType, type ThreadRecord } from '@core/records';
import { DbOperationService } from '@db/db-operation.service';
import { storeThread, testMessage } from '@db/testing/rows';
import { provideTestDatabase, TestDatabase } from '@db/testing/test-database';
import { MessageThreadService } from '@relay/threads/message-thread.service';
import { ThreadPages } from './thread-pages';

const fetchPreferences = vi.fn();
let pages: ThreadPages;

const table = () => TestBed.inject(DbOperationService).threadTable;
const ids = () => pages.threadsList().map(({ id }) => id);

/** Thread "t7" has its last message at a time that ends in 7. */
function store(number: number, fields: Partial<ThreadRecord> = {}) {
  const usual = { lastMsgUpdateTime: 1.7e12 + number, threadPreferencesFetched: true };
  return storeThread(`t${number}`, { ...usual, ...fields });
}

function task(taskStatus: 0 | 1): Partial<ThreadRecord> {
  return { threadInfo: testMessage(1, { contentType: MessageContentType.note, contentJson: { noteType: 'Task', taskStatus } }) };
}

beforeEach(() => {
  const threads = { provide: MessageThreadService, useValue: { fetchPreferences } };
  TestBed.configureTestingModule({ providers: [ThreadPages, provideTestDatabase(), threads] });
  pages = TestBed.inject(ThreadPages);
});

it.each([
  ['a conversation', 'chat', []],
  ['all conversations', undefined, ['t99']],
])('pages through the threads of %s, and loses none to the changes in between', async (_, conversationId, foreign) => {
  for (let number = 1; number <= 45; number++) await store(number);
  await pages.show({ conversationId, filter: {}, filterApplied: true });
  expect([ids().length, ids().at(-1), pages.totalFilterCount()]).toEqual([20, 't26', 45]);

  await store(3, { muted: true });
  await table().deleteThreadById('t44');
  await store(99, { conversationRefId: 'other' });
  await store(2, { pinned: true });
  await expect.poll(() => ids().slice(0, 3 + foreign.length)).toEqual(['t2', ...foreign, 't45', 't43']);

  await expect.poll(pages.totalFilterCount).toBe(44 + foreign.length);
  while (pages.paging() === 'more') await pages.loadThreadsFromDBPagination();
  expect([ids().length, pages.totalFilterCount()]).toEqual([44 + foreign.length, 44 + foreign.length]);
  expect(ids().slice(-3)).toEqual(['t4', 't3', 't1']);
});

it.each(['chat', undefined])(
  'loses none of the threads that share their times across the end of a page, in %s',
  async (conversationId) => {
    for (let number = 1; number <= 25; number++) await store(number, { lastMsgUpdateTime: 1.7e12 + Math.ceil(number / 4) });
    await pages.show({ conversationId, filter: {} });
    await pages.loadThreadsFromDBPagination();
    expect([ids().length, pages.paging()]).toEqual([25, 'complete']);
  },
);

it('shows only what the last filter admits, as it is after the changes that overtook its page', async () => {
  await Promise.all([store(1), store(2, task(0)), store(3, task(0)), store(4, task(1))]);
  let arrive!: () => void;
  const arrival = new Promise<void>((resolve) => (arrive = resolve));
  const findThreads = table().findThreads.bind(table());
  vi.spyOn(table(), 'findThreads').mockImplementation(
    async (...query) => (await Promise.all([findThreads(...query), arrival]))[0],
  );

  const loads = [{}, { type: 'TASKS' as const, statusList: [0] }].map((filter) => pages.show({ conversationId: 'chat', filter }));
  await store(3, task(1));
  await store(4, task(0));
  arrive();
  await Promise.all(loads);
  expect([ids(), pages.totalFilterCount()]).toEqual([['t4', 't2'], 2]);

  await pages.show({ conversationId: 'chat', filter: { type: 'NOTES' } });
  await expect.poll(pages.hasThreads).toBe(true);
  expect(ids()).toEqual([]);
});

it('goes on after a failed page, and lists a thread whose preferences cannot be had', async () => {
  await store(1, { threadPreferencesFetched: false });
  TestBed.inject(TestDatabase).failsWhen = () => true;
  await pages.show({ filter: {} });
  expect(pages.paging()).toBe('failed');

  TestBed.inject(TestDatabase).failsWhen = () => false;
  await pages.loadThreadsFromDBPagination();
  await pages.show({ filter: {} });
  expect([ids(), pages.paging()]).toEqual([['t1'], 'complete']);
  expect(fetchPreferences).toHaveBeenCalledWith(expect.objectContaining({ id: 't1' }));
});

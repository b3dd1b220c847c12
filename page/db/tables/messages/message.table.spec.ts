/*
 * Runs the message table against a test database and checks paging, the place a saved message
 * gets, announcements and bounded deletion. Each test takes a fresh table from
 * `DbOperationService` and collects the texts of two of its streams, so `changes` and
 * `textChanges` show what was announced and in what order. Rows for `bulkPut` that are read back
 * later go through `toStoredMessage` first, because that method stores them as they are, while
 * `save` leaves the placing to the worker. The helpers below turn a plain number into the ids that
 * the expectations use.
 */
import { TestBed } from '@angular/core/testing';
import { generateMessageOrderId, MessageContentType, MessageStatus, type RelayJson } from '@core/records';
import { DbOperationService } from '../../db-operation.service';
import { testMessage } from '../../testing/rows';
import { provideTestDatabase } from '../../testing/test-database';
import type { MessageTable } from './message.table';
import { toStoredMessage } from '../../worker/message-places';

const orderId = (number: number) => generateMessageOrderId(number, number);
/**
 * The conversation's key, an underscore and the order id: the form in which
 * `getFirstUnreadPaginatedMessages` builds its own lower bound. That method therefore takes the
 * bare `orderId`, the other paging calls this one.
 */
const cursor = (number: number) => `chat_${orderId(number)}`;
/**
 * Both ends are included, and it counts down when `from` is the larger: `run(33, 31)` has length 2
 * + 1 and gives 33, 32, 31.
 */
const run = (from: number, to: number) =>
  Array.from({ length: Math.abs(to - from) + 1 }, (_, step) => from + step * Math.sign(to - from));

describe('MessageTable', () => {
  let table: MessageTable;
  let changes: string[];
  let textChanges: string[];

  beforeEach(() => {
    TestBed.configureTestingModule({ providers: [provideTestDatabase()] });
    table = TestBed.inject(DbOperationService).messageTable;
    [changes, textChanges] = [[], []];
    table.onMessageDbChanges().subscribe(({ msg }) => changes.push(msg));
    table.onMessageTextChanges().subscribe(({ msg }) => textChanges.push(msg));
  });

  // The numbers are the expected sequence ids in their exact order. Without a limit a page holds
  // 25: below 30 come 5 to 29. The 50 given with the first unread message has no effect, since the
  // limit counts only when there is no unread one, hence 7 to 31. Newer messages come newest
  // first, so the three just above 30 read 33, 32, 31.
  it.each<[string, () => Promise<RelayJson[]>, number[]]>([
    ['the newest', () => table.getPaginatedMessages('chat', null, 13), run(28, 40)],
    ['below a cursor', () => table.getPaginatedMessages('chat', cursor(30)), run(5, 29)],
    ['above a cursor', () => table.getNewerPaginatedMessages('chat', cursor(30), 3), run(33, 31)],
    ['above the newest', () => table.getNewerPaginatedMessages('chat', cursor(40)), []],
    ['above no cursor', () => table.getNewerPaginatedMessages('chat'), []],
    ['from the first unread', () => table.getFirstUnreadPaginatedMessages('chat', orderId(7), 50), run(7, 31)],
    ['without an unread one', () => table.getFirstUnreadPaginatedMessages('chat', null, 2), [39, 40]],
    ['the oldest', () => table.getOldestMessages('chat'), run(1, 25)],
    ['a thread', () => table.getPaginatedMessages('m005'), [41]],
    ['all conversations by order id', () => table.getPaginatedMessagesByOrderId(orderId(39)), run(40, 44)],
  ])('pages %s', async (_, read, expected) => {
    // Rows that must stay out of the pages of `chat`: a reply, which is listed under its root
    // `m005`, a reaction, and messages of two conversations whose ids sort on either side of
    // `chat`. The read across all conversations finds the four of them after message 40.
    const others = [
      testMessage(41, { threadId: 'm005' }),
      testMessage(42, { contentType: MessageContentType.reaction }),
      testMessage(43, { conversationRefId: 'before' }),
      testMessage(44, { conversationRefId: 'later' }),
    ];
    await table.bulkPut([...run(1, 40).map((number) => testMessage(number)), ...others].map((record) => toStoredMessage(record)));
    expect((await read()).map(({ sequenceId }) => sequenceId)).toEqual(expected);
  });

  it('hands over a list that is longer than one answer whole and in order', async () => {
    await table.bulkPut(run(1, 1001).map((number) => toStoredMessage(testMessage(number))));
    // Comparing the whole list shows a row that is lost, doubled or out of order where one answer
    // ends and the next begins.
    expect((await table.getMessagesByConvRefId('chat')).map(({ sequenceId }) => sequenceId)).toEqual(run(1, 1001));
    expect(await table.getHighestOrderId()).toBe(orderId(1001));
  });

  it('stores a root under its conversation and without receipts, and leaves the given record alone', async () => {
    // Its `threadId` is its own message id, which makes it a root, so its sorting id has to begin
    // with `chat` and not with `m001`. Being frozen, it would make a write to it throw.
    const record = Object.freeze(testMessage(1, { threadId: 'm001', messageStatus: MessageStatus.read, readCount: 4 }));
    const saved = await table.save(record);
    expect(saved).toMatchObject({ sortingId: cursor(1), readCount: 0 });
    expect(saved).not.toHaveProperty('messageStatus');
    // `save` builds its answer from the given record and the place that the worker returns,
    // without reading the row back. This comparison is what holds the answer and the stored row
    // together.
    expect(await table.getById('m001')).toEqual(saved);
  });

  /** Each with its sequence id and its time, in the order of arrival. */
  type Arrival = [text: string, sequenceId: number, createAt: number, fields?: Partial<RelayJson>];
  const LINE = { from: '' };

  // The letters run in the expected order and serve as message ids too. Neither sequence id nor
  // time decides alone: 8 at time 70 stays behind 7 at time 90, as an answer does, while the
  // newcomer's 3 at time 4 stays behind 71 at time 2.
  it.each<[string, Arrival[], string]>([
    [
      'in the order of writing, however they arrive',
      [
        ['d', 4, 9],
        ['b', 2, 9],
        ['c', 3, 9],
        ['a', 1, 8],
      ],
      'abcd',
    ],
    [
      'an answer after its question, though its clock is behind',
      [
        ['a', 7, 90],
        ['b', 8, 70],
        ['c', 9, 75],
        ['d', 10, 96],
      ],
      'abcd',
    ],
    [
      'a newcomer, who counts from anywhere, last',
      [
        ['a', 70, 1],
        ['b', 71, 2],
        ['c', 3, 4],
        ['d', 4, 5],
        ['e', 72, 6],
      ],
      'abcde',
    ],
    [
      'a line behind what is there, and nothing new before it',
      [
        ['a', 7, 1],
        ['b', 900, 2, LINE],
        ['c', 900, 2, LINE],
        ['d', 8, 3],
      ],
      'abcd',
    ],
    [
      'the line about the own entry before what was written to the user since',
      [
        ['a', 7, 10],
        ['c', 8, 30],
        ['b', 900, 20, { ...LINE, isEntry: true }],
      ],
      'abc',
    ],
    [
      'a message that was held up where it was written',
      [
        ['a', 1, 1],
        ['c', 3, 3],
        ['d', 4, 4],
        ['b', 2, 2],
      ],
      'abcd',
    ],
    [
      'a reply in its own thread',
      [
        ['a', 70, 1, { threadId: 'm' }],
        ['b', 3, 2, { threadId: 'm' }],
        ['-', 80, 9],
      ],
      'ab',
    ],
  ])('places %s', async (_, arrivals, expected) => {
    // One save after the other, since the order of arrival is what these cases vary.
    for (const [msg, sequenceId, createAt, fields] of arrivals) {
      await table.save(testMessage(sequenceId, { messageId: msg, msg, createAt, ...fields }));
    }
    // The first arrival decides which list is read. In the last case that is the thread `m`, so
    // `-`, which went to `chat`, must not show up.
    const key = arrivals[0][3]?.threadId ?? 'chat';
    expect((await table.getMessagesByConvRefId(key)).map(({ msg }) => msg).join('')).toBe(expected);
  });

  it('announces every save that has a sequence id, and a text only when it is new', async () => {
    // The second save of the same message is announced as a change, but its text is no longer new.
    // The third has the sequence id 0, which counts as none, so neither stream gets it.
    await Promise.all([table.save(testMessage(1)), table.save(testMessage(1)), table.save(testMessage(0))]);
    // A bulk write sends all of its records to the text stream but only reactions to the other,
    // which is why `Text 2` is missing from `changes`.
    await table.bulkPut([testMessage(2), testMessage(3, { contentType: MessageContentType.reaction })]);
    expect(changes).toEqual(['Text 1', 'Text 1', 'Text 3']);
    expect(textChanges).toEqual(['Text 1', 'Text 2', 'Text 3']);
  });

  it('announces an update only when it changes something, and never creates a row', async () => {
    await table.save(testMessage(1, { thumbUrls: ['a'] }));
    // An equal list in a new array is no change, and the 3 is replaced by 0 before the worker gets
    // it. Nothing is left to write, so the answer is the row as it was.
    expect(await table.updateFieldsInMessageDB({ messageId: 'm001', thumbUrls: ['a'], readCount: 3 })).toMatchObject({
      readCount: 0,
    });
    expect(await table.updateFieldsInMessageDB({ messageId: 'absent', msg: 'x' })).toBeNull();
    await table.updateFieldsInMessageDB({ messageId: 'm001', thumbUrls: ['a', 'b'] });
    await table.updateFieldsInMessageDB({ messageId: 'm001', msg: 'Edited' });

    // The second `Text 1` comes from the added thumbnail. It leaves the text alone and so doesn't
    // appear in `textChanges`.
    expect(changes).toEqual(['Text 1', 'Text 1', 'Edited']);
    expect(textChanges).toEqual(['Text 1', 'Edited']);
    expect(await table.getAllMessages()).toHaveLength(1);
  });

  it("never deletes beyond the conversation, even with another's sorting id as the bound", async () => {
    await table.save(testMessage(1));
    const other = await table.save(testMessage(2, { conversationRefId: 'later' }));
    // The bound begins with `later` and sorts above everything in `chat`. Message 1 lies below it
    // and goes, hence the 1; the other row has to survive although the bound is its own sorting
    // id.
    expect(await table.deleteMessageByConvRefIdToSortingId('chat', other.sortingId ?? '')).toBe(1);
    expect(await table.getAllMessages()).toEqual([other]);
  });
});

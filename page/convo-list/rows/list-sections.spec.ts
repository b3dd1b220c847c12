import { TestBed } from '@angular/core/testing';
import { ChatThreadInfoList } from '@core/columns';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import { type ConversationRecord, MessageContentType, type RelayJson, type ThreadRecord } from '@core/records';
import { TeamState } from '@core/state/team-state';
import { UserState } from '@core/state/user-state';
import { customDate } from '@core/utils/dates';
import { DbOperationService } from '@db/db-operation.service';
import { storeThread, testMessage } from '@db/testing/rows';
import { provideTestDatabase } from '@db/testing/test-database';
import { MessageInfoService } from '@relay/receipts/message-info.service';
import { UnreadState } from '@relay/receipts/unread-state';
import { ConvoListState } from '../convo-list-state';
import { ListSections } from './list-sections';
import { windowOf } from './list-window';
import { getLastMessage, getThreadPreviewText, type ThreadRowItem } from './row-values';
import type { ConvoListItem, ShowMoreItem } from './sections';
import { ThreadRows } from './thread-rows';

let sections: ListSections;
let clock = 0;

/** Each is newer than the one added before. */
function add(id: string, more: Partial<ConversationRecord> = {}) {
  const lastMessageObj = { messageId: id, createAt: ++clock };
  return TestBed.inject(ConversationListModel).addOrUpdate({ id, name: id, type: 'oneToOne', lastMessageObj, ...more });
}

function describeItem(item: ConvoListItem): string {
  if (item.type === 'row') return item.isRepeat ? `(${item.entry.id})` : item.entry.id;
  if (item.type === 'label') return `${item.label}${item.count ?? ''}${item.hasUnread ? '!' : ''}:`;
  if (item.type === 'button') return item.isExpanded ? 'less' : 'more';
  return `+${item.hiddenDuplicateCount}`;
}

const shown = () => sections.convoListItems().map(describeItem).join(' ');

beforeEach(() => {
  const getUnreadCountInThreads = (id: string) => TestBed.inject(UnreadState).messages.repliesIn(id).size;
  const receipts = { provide: MessageInfoService, useValue: { getUnreadCountInThreads } };
  TestBed.configureTestingModule({ providers: [ConvoListState, ThreadRows, ListSections, provideTestDatabase(), receipts] });
  sections = TestBed.inject(ListSections);
});

afterEach(() => {
  localStorage.clear();
  vi.useRealTimers();
});

it('gives a conversation to the first open section, and counts it as a repeat in the later ones', () => {
  add('ben', { pinned: true }).updateUnreadCount(2);
  add('design', { type: 'group' });
  add('hidden', { archived: true });
  expect(shown()).toBe('PINNED1!: ben UNREAD1: +1 RECENTS: design +1 GROUPS1: +1 DIRECT MESSAGES1: +1');

  sections.toggleState('PINNED');
  sections.toggleDuplicateVisibility('RECENTS');
  expect(shown()).toBe('PINNED1!: UNREAD1!: ben RECENTS!: design (ben) +1 GROUPS1: +1 DIRECT MESSAGES1: +1');

  sections.toggleSorting();
  expect(shown()).toBe('ben design');
  sections.toggleArchive();
  expect(shown()).toBe('hidden');
});

it('keeps the sections by name in order as conversations are renamed', () => {
  for (const id of 'abc') add(id);
  sections.toggleState('RECENTS');
  expect(shown()).toBe('RECENTS: DIRECT MESSAGES3: a b c');
  add('a', { name: 'Zoe' });
  expect(shown()).toBe('RECENTS: DIRECT MESSAGES3: b c a');
});

it('shows recent conversations five at a time, and leaves the rest to the sections by name', () => {
  for (const id of 'abcdefghijkl') add(id);
  const press = () =>
    sections.expandSection(sections.convoListItems().find((item): item is ShowMoreItem => item.type === 'button')!);
  expect(shown()).toBe('RECENTS: l k j i h more DIRECT MESSAGES12: a b c d e f g +5');
  press();
  expect(shown()).toContain('d c more');
  press();
  expect(shown()).toContain('b a less');
  press();
  expect(shown()).toContain('i h more');
});

it('leaves every row where it is for as long as the person may be about to press it', () => {
  for (const id of 'abc') add(id);
  sections.toggleSorting();
  expect(shown()).toBe('c b a');
  const { isAimedAt } = TestBed.inject(ConvoListState);
  isAimedAt.set(true);
  add('a');
  expect(shown()).toBe('c b a');
  isAimedAt.set(false);
  expect(shown()).toBe('a c b');
});

it('shows at once what the person does there, though the hand has moved on', () => {
  for (const id of 'abc') add(id);
  TestBed.inject(ConvoListState).isAimedAt.set(true);
  const unfolded = shown();
  sections.toggleSorting();
  expect(shown()).not.toBe(unfolded);
  expect(shown()).toBe('c b a');
});

it('keeps a conversation among the unread ones until its column closes', () => {
  const columns = TestBed.inject(ChatThreadInfoList);
  const conversation = add('ben').updateUnreadCount(1);
  expect(shown()).toContain('UNREAD1!: ben');
  columns.add({ conversation });
  conversation.updateUnreadCount(0);
  expect(shown()).toContain('UNREAD1: ben');
  columns.remove('ben');
  expect(shown()).not.toContain('UNREAD');
});

it('lists the groups of each known team under TEAMS, which folds them all', () => {
  const teams = TestBed.inject(TeamState);
  const team = (id: string, teamName: string) => ({ [id]: { id, teamId: id, teamName } });
  for (const teamId of ['t1', 't2', 'unknown']) add(`in-${teamId}`, { type: 'group', team: { teamId } });
  sections.toggleState('RECENTS');
  teams.teamListMapById.set({ ...team('t1', 'Sea'), ...team('t2', 'coast'), ...team('t3', 'Idle') });
  expect(shown()).toBe('RECENTS:');
  teams.isTeamFetchingCompleted.set(true);
  expect(shown()).toBe('RECENTS: TEAMS2: COAST1: in-t2 SEA1: in-t1');
  sections.toggleState('TEAMS');
  expect(shown()).toBe('RECENTS: TEAMS2:');
});

it("draws only the rows near the visible ones and the keyboard's, and keeps the room of the others", () => {
  for (let number = 100; number > 0; number--) add(`${number}`);
  sections.toggleSorting();
  const drawn = (top: number, kept?: string) => {
    const { drawn, totalHeight } = windowOf(sections.convoListItems(), top * 66, 2 * 66, [kept]);
    return [...drawn.map(({ item, gap }) => `(${gap / 66}) ${item.key}`), `of ${totalHeight / 66}`].join(' ');
  };
  expect(drawn(10, '50')).toBe('(10) 11 (0) 12 (37) 50 of 100');
  expect(drawn(500)).toBe('(98) 99 (0) 100 of 100');
});

it.each([
  { message: 1, reply: 2, withReplies: true, shown: 'Reply' },
  { message: 2, reply: 1, withReplies: true, shown: 'Message' },
  { message: 1, reply: 2, withReplies: false, shown: 'Message' },
])("previews a conversation's last message or the newer reply: %o", ({ message, reply, withReplies, shown }) => {
  const conversation = add('ben', {
    lastMessageObj: { messageId: 'm', createAt: message, msg: 'Message' },
    threadLastMessageObj: { messageId: 'r', threadId: 'm', createAt: reply, msg: 'Reply' },
  });
  expect(getLastMessage(conversation, withReplies)).toBe(shown);
});

describe('threads', () => {
  const table = () => TestBed.inject(DbOperationService).threadTable;
  const store = (id: string, fields: Partial<ThreadRecord> = {}) =>
    storeThread(id, { hasReplies: true, lastMsgUpdateTime: ++clock, ...fields });
  const leaveUnread = (threadId: string) =>
    TestBed.inject(UnreadState).add({ messageId: `reply-${threadId}`, conversationRefId: 'chat', threadId, sequenceId: 1 });
  const rows = () => TestBed.inject(ThreadRows).threadListCandidates();
  const ids = () => rows().map(({ id }) => id);

  it('stand in the sections by their own pin, count and time, and take their replies off the conversation', async () => {
    add('chat', { type: 'group' });
    await store('pinned', { pinned: true });
    await store('unread');
    await store('read');
    await store('unanswered', { hasReplies: false });
    await store('homeless', { conversationRefId: 'gone' });
    leaveUnread('unread');
    await expect.poll(shown).toBe('PINNED1: pinned UNREAD1!: unread RECENTS: read chat +2 GROUPS1: +1');

    sections.toggleSorting();
    expect(shown()).toBe('pinned read unread chat');
    sections.toggleSorting();
    TestBed.inject(ConvoListState).onShowThreadsInSectionsToggle();
    expect(shown()).toBe('UNREAD1!: chat RECENTS: +1 GROUPS1: +1');
  });

  it('are the newest and every unread one, and the store is read only when one has made room', async () => {
    add('chat');
    TestBed.tick();
    const reads = vi.spyOn(table(), 'findAllThreads');
    for (let number = 1; number <= 40; number++) await store(`t${number}`);
    expect([ids().length, ids().at(-1), reads.mock.calls.length]).toEqual([25, 't16', 0]);

    leaveUnread('t2');
    await expect.poll(() => ids().slice(-2)).toEqual(['t16', 't2']);
    await table().deleteThreadById('t40');
    await store('t39', { lastMsgUpdateTime: 0 });
    await expect.poll(() => ids().slice(-3)).toEqual(['t15', 't14', 't2']);
  });

  it('leave no place to newer notes without replies', async () => {
    add('chat');
    await store('oldest');
    for (let number = 1; number <= 25; number++) await store(`t${number}`);
    for (let number = 1; number <= 60; number++) await store(`note${number}`, { hasReplies: false });
    expect([ids().length, ids().at(-1)]).toEqual([25, 't1']);
    await table().deleteThreadById('t25');
    await expect.poll(() => ids().slice(-2)).toEqual(['t1', 'oldest']);
  });

  it.each<[Partial<RelayJson>, title: string, preview: string]>([
    [{ msg: '**Plan** <b>' }, 'Plan <b>', 'Ben: Plan <b>'],
    [{ msg: 'Plan', rootThreadTitle: 'x'.repeat(121) }, `${'x'.repeat(117)}...`, 'Ben: Plan'],
    [{ contentType: MessageContentType.voice }, '🎙️ Voice message', 'Ben: 🎙️ Voice message'],
    [{ contentType: MessageContentType.file, contentJson: '{"name":"a.pdf"}' }, 'a.pdf', 'Ben: 📄 a.pdf'],
    [{}, 'Thread', 'Ben:'],
  ])('are named and previewed by %j', async (fields, title, preview) => {
    add('chat', { type: 'group' });
    await store('root', { threadInfo: testMessage(1, { msg: '', fromLinkId: 'ben', senderName: 'Ben', ...fields }) });
    const row: ThreadRowItem = rows()[0];
    expect([row.name, getThreadPreviewText(row, TestBed.inject(UserState))]).toEqual([title, preview]);
  });
});

it.each([
  ['2026-03-07T00:05', '12:05 AM'],
  ['2026-03-07T13:00', '1:00 PM'],
  ['2026-03-06T23:59', 'Yesterday'],
  ['2026-03-05T12:00', 'Mar 5'],
  ['2023-12-31T12:00', 'Dec 31 2023'],
])('labels %s as %s', (time, label) => {
  vi.setSystemTime(new Date('2026-03-07T14:00'));
  expect(customDate(new Date(time).getTime())).toBe(label);
});

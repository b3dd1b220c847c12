import { computed } from '@angular/core';
import { TestBed } from '@angular/core/testing';
import {
  type ConversationLastMessage,
  getUserInformationFromUserObject,
  MessageContentType as Kind,
  QuoteType,
} from '../records';
import { ShellBridge } from '../shell/shell-bridge';
import { UserState } from '../state/user-state';
import { Conversation } from './conversation';
import { ConversationListModel } from './conversation-list.model';
import { constructConvoJsonFromApiCall, constructConvoJsonFromGroupDetail } from './conversation-records';
import { ThreadUnreadCounts } from './thread-unread-counts';
import { UnreadBadge } from './unread-badge';

const NOON = 1_772_712_000_000;
const send = vi.fn();
let list: ConversationListModel;

const message = (messageId: string, minute: number, more: ConversationLastMessage = {}): ConversationLastMessage => {
  const time = NOON + minute * 60_000;
  return { messageId, createAt: time, modifyAt: time, contentType: Kind.text, msg: messageId, from: 'ben', ...more };
};
const chat = (id: string, minute = 0) =>
  list.addOrUpdate({ id, type: 'oneToOne', lastMessageObj: message('first', minute, { sequenceId: 7 }) });

beforeEach(() => {
  TestBed.configureTestingModule({ providers: [{ provide: ShellBridge, useValue: { bridge: { send } } }] });
  const users = TestBed.inject(UserState);
  users.setCurrentUserId('ana-desk');
  for (const user of [
    { id: 'ana-desk', linkId: 'ana', fullName: 'Ana' },
    { id: 'ben', fullName: 'Ben <B>' },
    { id: 'alexandra', fullName: 'Alexandra Konstantinidou' },
  ]) {
    users.setOrUpdateUserInState(user.id, getUserInformationFromUserObject(user));
  }
  list = TestBed.inject(ConversationListModel);
});

afterEach(() => {
  localStorage.clear();
  vi.useRealTimers();
  vi.restoreAllMocks();
});

it.each<[string, ConversationLastMessage, string]>([
  ['a newer message', message('second', 1), 'second'],
  ['an older message', message('earlier', -1, { sequenceId: 6 }), 'first'],
  ['an answer, though its clock is behind', message('answer', -1, { sequenceId: 8 }), 'answer'],
  ["a newcomer's word, though counted less far", message('welcome', 1, { sequenceId: 1 }), 'welcome'],
  ['an edit', message('first', 0, { msg: 'edited', modifyAt: NOON + 1 }), 'edited'],
  ['a stale copy', message('first', 0, { msg: 'stale', modifyAt: NOON - 1 }), 'first'],
  ['a deletion', message('first', 0, { msg: '', headerText: 'Gone', quoteJson: '{"quoteType":"Deleted"}' }), 'Gone'],
  [
    'a reaction taken back',
    message('x', 1, { contentType: Kind.reaction, quoteJson: { quoteType: QuoteType.deleted } }),
    'first',
  ],
  ['a reply in a thread', message('reply', 1, { threadId: 'first' }), 'first'],
])('offered %s as its last message', (_, offered, preview) => {
  const conversation = chat('ben');
  conversation.updateLastMessageObj(offered);
  expect(conversation.lastMessage).toBe(preview);
});

it.each<[ConversationLastMessage, string]>([
  [{ groupId: 'g', from: 'ana-desk', msg: '**Hi** _all_\n- one\n- two' }, 'You: Hi all - one - two'],
  [{ groupId: 'g', msg: '<img src=x onerror=y> & `a<b`' }, 'Ben &lt;B&gt;: &lt;img src=x onerror=y&gt; &amp; a&lt;b'],
  [{ groupId: 'g', from: 'alexandra', msg: 'Hi' }, 'Alexandra Konstan…: Hi'],
  [{ groupId: 'g', from: 'ana-desk', msg: 'שלום' }, '\u2068You\u2069: שלום'],
  [{ groupId: 'g', from: 'stranger', msg: 'Hi' }, 'Hi'],
  [{ groupId: 'g', from: '', msg: 'Hi' }, 'Unknown User: Hi'],
  [{ msg: '@[ana] @[eve] @[nobody]', mentionUsers: { eve: { name: '*Eve*' } } }, '@Ana @*Eve* @[nobody]'],
  [{ msg: '@[constructor]', mentionUsers: {} }, '@[constructor]'],
  [{ contentType: Kind.voice, msg: '', contentJson: '{"duration":{"toString":0}}' }, '[mic-outline]Voice message'],
  [{ msg: 'reply', rootThreadTitle: ' Plans ' }, 'Plans'],
  [{ contentType: Kind.voice, msg: '', contentJson: '{"duration":67}' }, '[mic-outline]Voice message (01:07)'],
  [{ contentType: Kind.file, msg: '', contentJson: { name: '<a>.pdf' } }, '[document-outline]&lt;a&gt;.pdf'],
  [{ contentType: Kind.location, groupId: 'g', msg: '' }, 'Ben &lt;B&gt;: [location-outline]Location'],
  [{ contentType: 'Hologram' as Kind, msg: '' }, '[warning-outline]Unsupported feature'],
  [{ contentType: Kind.call, msg: '', contentJson: { hasVideo: true, quovanRoomId: 'r' } }, '[cube-outline]VR Call'],
  [{ contentType: Kind.note, groupId: 'g', msg: '', contentJson: { title: '' } }, '<span dir="ltr">Note</span>'],
  [
    { contentType: Kind.reaction, from: 'ana', msg: '👍', quoteJson: { sourceContentType: Kind.image, sourceMessageText: '' } },
    'You  reacted 👍 to:  [image-outline]Photo',
  ],
])('previews %j', (fields, expected) => {
  const { lastMessage } = list.addOrUpdate({ id: 'c', lastMessageObj: message('m', 0, fields) });
  expect(lastMessage.replace(/<span class="vm-icon" data-icon="([^"]+)"><\/span>&nbsp;/, '[$1]')).toBe(expected);
});

it('previews a reaction with the words that its message has by now', () => {
  const quoteJson = { sourceMessageId: 'm', sourceContentType: Kind.text, sourceMessageText: 'At nine' };
  const reaction = message('r', 2, { contentType: Kind.reaction, from: 'ana', msg: '👍', quoteJson });
  const conversation = list.addOrUpdate({ id: 'c', lastMessageObj: reaction });
  conversation.updateLastMessageObj(message('m', 1, { msg: 'At ten', modifyAt: 3 }));
  expect(conversation.lastMessage).toBe('You  reacted 👍 to:  At ten');
});

it.each<[string, ConversationLastMessage]>([
  ['a long name, mentioned often', { msg: '@[a]'.repeat(500), mentionUsers: { a: { name: 'x'.repeat(100_000) } } }],
  ['a long file name', { contentType: Kind.file, msg: '', contentJson: { name: '<'.repeat(900_000) } }],
])('keeps the preview of %s small', (_, fields) => {
  expect(list.addOrUpdate({ id: 'c', lastMessageObj: message('m', 0, fields) }).lastMessage.length).toBeLessThan(60_000);
});

it('keeps the sidebar in order as conversations are written in, pinned, hidden and deleted', () => {
  const ids = computed(() => list.uiList.map(({ id }) => id).join(''));
  const [a, b] = [chat('a', 1), chat('b', 2), chat('c', 3)];
  const contact = list.addOrUpdate({ id: 'd', isOnlyVisibleInContact: true });
  expect(ids()).toBe('cba');
  b.updateLastMessageObj(message('reply', 4, { threadId: 'first' }));
  expect(ids()).toBe('bca');
  a.updateUserPreference({ pinned: true });
  contact.updateLastMessageObj(message('hello', 5));
  expect(ids()).toBe('adbc');
  list.addOrUpdate({ id: 'b', preferences: { archived: true } });
  list.deleteById('c');
  expect(ids()).toBe('ad');
  list.toggleArchived();
  expect(ids()).toBe('b');
});

it('looks at no other conversation when one has changed', () => {
  const chats = Array.from({ length: 100 }, (_, index) => chat(`chat${index}`, index));
  const ids = () => list.uiList.map(({ id }) => id);
  expect(ids().slice(0, 2)).toEqual(['chat99', 'chat98']);
  const looks = vi.spyOn(Conversation.prototype, 'sortingId', 'get');
  chats[50].updateLastMessageObj(message('second', 200));
  expect(ids().slice(0, 2)).toEqual(['chat50', 'chat99']);
  expect(new Set(looks.mock.contexts)).toEqual(new Set([chats[50]]));

  chats.forEach((each, index) => each.updateLastMessageObj(message('third', 300 + ((index * 37) % 100))));
  expect(ids()).toEqual(chats.toSorted((a, b) => b.lastMsgUpdateTime - a.lastMsgUpdateTime).map(({ id }) => id));
});

it('leaves the list as it is when preferences arrive that are all off', () => {
  const conversation = chat('a', 1);
  const { list: before } = list;
  conversation.updateUserPreference({ archived: false, blocked: false, muted: false, pinned: false });
  expect(list.list).toBe(before);
});

it('comes back from its row as it was, and knows when it has left a group', () => {
  const rest = { group_id: 'g', group_name: 'Design', members: ['ana', 'ana-desk', 'ben'], edit_time: '2024-01-01T00:00:00' };
  const group = list.addOrUpdate(
    constructConvoJsonFromGroupDetail(constructConvoJsonFromApiCall({ ...rest, preferences: { pinned: false } })),
  );
  expect(group).toMatchObject({
    lastMsgUpdateTime: Date.UTC(2024, 0),
    fullName: 'Design',
    lastMessage: '',
    hasLeftGroup: false,
    membersLinkIds: ['ana', 'ben'],
  });
  group.pinned = true;
  group.updateLastMessageObj(message('root', 0));
  group.updateLastMessageObj(message('reply', 1, { threadId: 'root' }));
  group.removeGroupMembers('ana');
  expect(group).toMatchObject({ hasLeftGroup: true, members: ['ben'] });

  const row = structuredClone(group.mapToDbInterface());
  list.clear();
  expect(list.addOrUpdate(row).mapToDbInterface()).toEqual(row);
});

it('sends one badge for a burst of changes, without what is muted or hidden, and at most 99', () => {
  vi.useFakeTimers();
  TestBed.inject(UnreadBadge);
  const badges = () => {
    send.mockClear();
    TestBed.tick();
    vi.advanceTimersByTime(300);
    return send.mock.calls.filter(([channel]) => channel === 'notification-badge-count').map(([, badge]) => badge as unknown);
  };
  const [loud, muted, hidden] = ['a', 'b', 'c'].map((id) => chat(id).updateUnreadCount(120));
  muted.muted = hidden.archived = true;
  expect(badges()).toEqual([{ count: 99 }]);

  loud.updateUnreadCount(5);
  const threads = TestBed.inject(ThreadUnreadCounts);
  threads.processThreadNotificationBadgeCount({ id: 't', conversationRefId: 'a', muted: true, unreadCount: 2 });
  threads.processThreadNotificationBadgeCount({ id: 'u', conversationRefId: 'b', muted: true, unreadCount: 2 });
  expect(badges()).toEqual([{ count: 3 }]);
});

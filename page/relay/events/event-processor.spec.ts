import { constructConvoJsonFromGroupDetail } from '@core/conversations/conversation-records';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import {
  EventActionType as Action,
  type ConversationRecord,
  type EventData,
  EventType,
  GroupCategory,
  MessagePayloadType,
  MessageStatus,
  QuoteType,
  RelayMessageType,
  type User,
} from '@core/records';
import { TeamState } from '@core/state/team-state';
import { UserState } from '@core/state/user-state';
import { ConversationPreferences } from '../conversations/conversation-preferences';
import { ConversationService } from '../conversations/conversation.service';
import { Directory, GroupDirectory, PreferenceDirectory } from '../directory';
import { eventually, TestDesktop } from '../incoming/testing/test-desktop';
import { OutgoingMessages } from '../outgoing/outgoing-messages';
import { type EventNotice, NotificationSources } from '../notifications/notification-sources';

let desk: TestDesktop;
beforeEach(async () => (desk = await TestDesktop.start()));

const changeGroup = (fields: Partial<ConversationRecord>) =>
  desk.groups.set('design', { ...desk.groups.get('design')!, ...fields });

describe('an event of a group', () => {
  it.each([
    [Action.memberAdded, 'ben', ['Ben added you to the group "Weekend"']],
    [Action.created, 'ben', ['New group "Weekend" created by Ben']],
    [Action.created, 'ana', []],
  ])('%s by %s lists and subscribes it, with its line and at most one notice', async (action_type, updated_by, expected) => {
    const notices: EventNotice[] = [];
    desk.get(NotificationSources).eventNotificationPayload$.subscribe((notice) => notices.push(notice));
    desk.groups.set('weekend', { id: 'weekend', name: 'Weekend', members: ['ben', 'ana', 'ana-desk'] });
    const data = { action_type, updated_by, group_id: 'weekend', target_user_id_list: ['ana'] };
    await desk.event(EventType.groupUpdated, data, 'e1');
    await desk.event(EventType.groupUpdated, data, 'e1');
    await desk.restart();

    expect(desk.conversation('weekend')).toMatchObject({
      type: 'group',
      hasLeftGroup: false,
      unreadCount: 0,
      lastMessageId: 'e1',
    });
    expect(desk.connector.subscribeGroupTopicsOnAddedToGroup).toHaveBeenCalledWith('weekend');
    expect(await desk.texts('weekend')).toEqual([updated_by === 'ana' ? 'You created the group' : 'You were added']);
    expect(notices.map(({ notificationMessage }) => notificationMessage)).toEqual(expected);
  });

  it('that brings the user in has its line above what was written to them since, though that came first', async () => {
    desk.groups.set('weekend', { id: 'weekend', name: 'Weekend', members: ['ben', 'ana', 'ana-desk'] });
    const welcome = desk.message({ groupId: 'weekend', msg: 'Welcome' });
    await desk.receive(welcome);
    const data = { action_type: Action.memberAdded, updated_by: 'ben', group_id: 'weekend', target_user_id_list: ['ana'] };
    await desk.event(EventType.groupUpdated, data, 'e1', welcome.createAt - 1);
    expect(await desk.texts('weekend')).toEqual(['You were added', 'Welcome']);
  });

  it('that came while the back end was down is followed once that answers', async () => {
    desk.groups.set('weekend', { id: 'weekend', name: 'Weekend', members: ['ben', 'ana', 'ana-desk'] });
    const data = { action_type: Action.memberAdded, updated_by: 'ben', group_id: 'weekend', target_user_id_list: ['ana'] };
    desk.isBackEndDown = true;
    await desk.event(EventType.groupUpdated, data);
    desk.isBackEndDown = false;
    await eventually(async () => expect(await desk.texts('weekend')).toEqual(['You were added']));
    expect(desk.conversation('weekend')).toMatchObject({ name: 'Weekend', hasLeftGroup: false });
  });

  it('that is followed late, since the back end was down, brings nobody back who has gone since', async () => {
    const { members } = desk.groups.get('design')!;
    let answer!: (group: ConversationRecord) => void;
    vi.spyOn(desk.get(GroupDirectory), 'getConversationById')
      .mockRejectedValueOnce(new Error('Out of order'))
      .mockReturnValueOnce(new Promise((resolve) => (answer = resolve)));
    const data = { group_id: 'design', target_user_id_list: ['dov'] };
    await desk.event(EventType.groupUpdated, { ...data, action_type: Action.memberAdded });
    await desk.event(EventType.groupMemberRemoved, data);
    answer({ ...desk.groups.get('design')!, members: [...members!, 'dov'] });
    await eventually(async () => expect(await desk.texts('design')).toHaveLength(2));
    expect(desk.conversation('design')!.members).toEqual(members);
  });

  it('that is followed late brings nobody back either while the back end fails again', async () => {
    const group = desk.groups.get('design')!;
    let answer!: (group: ConversationRecord) => void;
    const lookUp = vi
      .spyOn(desk.get(GroupDirectory), 'getConversationById')
      .mockRejectedValueOnce(new Error('Out of order'))
      .mockReturnValueOnce(new Promise((resolve) => (answer = resolve)))
      .mockResolvedValueOnce(group)
      .mockRejectedValue(new Error('Out of order'));
    const data = { group_id: 'design', target_user_id_list: ['dov'] };
    await desk.event(EventType.groupUpdated, { ...data, action_type: Action.memberAdded });
    await desk.event(EventType.groupMemberRemoved, data);
    answer(group);
    await eventually(() => expect(lookUp.mock.calls.length).toBeGreaterThan(4));
    expect(desk.conversation('design')!.members).toEqual(group.members);
  });

  it('that is followed with an answer from before the person took somebody out brings nobody back', async () => {
    const conversations = desk.get(ConversationService);
    let members = desk.groups.get('design')!.members!;
    let answer!: () => void;
    const answered = new Promise<void>((resolve) => (answer = resolve));
    const ask = vi.spyOn(desk.get(GroupDirectory), 'getGroupMembersByGroupId').mockImplementation(() => {
      const current = { members, memberVersion: 1 };
      return answered.then(() => current);
    });
    void conversations.renewMembers('design');
    await eventually(() => expect(ask).toHaveBeenCalledTimes(1));
    void conversations.renewMembers('design');
    const event = desk.event(EventType.groupUpdated, { group_id: 'design' });
    await eventually(() => expect(ask).toHaveBeenCalledTimes(2));
    members = ['ana', 'ana-desk', 'cleo'];
    const renewal = conversations.renewMembers('design');
    answer();
    await Promise.all([event, renewal]);
    expect(desk.conversation('design')!.members).toEqual(members);
  });

  it('that removes the user holds even while the back end is down', async () => {
    desk.isBackEndDown = true;
    await desk.event(EventType.groupMemberRemoved, {
      group_id: 'design',
      target_user_id_list: ['ana'],
      action_type: Action.memberBanned,
    });
    await desk.restart();

    expect(desk.conversation('design')).toMatchObject({
      hasLeftGroup: true,
      banned: ['ana'],
      members: ['ben', 'ben-desk', 'cleo'],
    });
    expect(desk.connector.unSubscribeGroupTopicsOnGroupLeave).toHaveBeenCalledWith('design');
    expect(await desk.texts('design')).toEqual([]);
  });

  it('that has removed the user before the relay took a message leaves that as not sent', async () => {
    const removal = { group_id: 'design', target_user_id_list: ['ana'] };
    changeGroup({ members: ['ben', 'ben-desk', 'cleo'] });
    desk.idle = () => desk.event(EventType.groupMemberRemoved, removal);
    const states: MessageStatus[] = [];
    desk.info.messageStatusChanges$.subscribe(({ status }) => states.push(status));
    await desk.get(OutgoingMessages).sendText(desk.conversation('design')!, 'Anybody there?');
    await eventually(() => expect(states.slice(-2)).toEqual([MessageStatus.sent, MessageStatus.pending]));
  });

  it('that lets the user in again leaves as sent what has gone to the members, also before the group could be fetched', async () => {
    desk.isBackEndDown = true;
    const data = { group_id: 'design', target_user_id_list: ['ana'] };
    await desk.event(EventType.groupMemberRemoved, data);
    await desk.event(EventType.groupUpdated, { ...data, action_type: Action.memberAdded });
    const { members = [] } = desk.groups.get('design')!;
    vi.spyOn(desk.get(GroupDirectory), 'getGroupMembersByGroupId').mockResolvedValue({ members, memberVersion: 1 });
    const settled = vi.spyOn(desk.db.messageTable, 'settlePlace');
    await desk.get(OutgoingMessages).sendText(desk.conversation('design')!, 'Back again');
    await eventually(() => expect(settled).toHaveBeenCalled());
  });

  it('that brings the user into a large group has the phone asked for all that went past, though the group was changed since', async () => {
    const fleet = { id: 'fleet', groupCategory: GroupCategory.large, members: ['ben', 'ana', 'ana-desk'] };
    const page = Array.from({ length: 25 }, () => desk.message({ groupId: 'fleet' })).reverse();
    const [newest, oldest] = [page[0], page[24]];
    desk.groups.set('fleet', fleet);
    desk.get(ConversationListModel).addOrUpdate(constructConvoJsonFromGroupDetail({ ...fleet, modifiedAt: newest.createAt + 1 }));
    const data = { action_type: Action.memberAdded, updated_by: 'ben', group_id: 'fleet', target_user_id_list: ['ana'] };
    await desk.event(EventType.groupUpdated, data, 'e1', oldest.createAt - 1);
    const queryAfter = (lastMessageId: string) =>
      desk.connector.publishToRelayUpstream.mock.calls
        .map(([query]) => query)
        .find((query) => query.groupRefId === 'fleet' && query.lastMessageId === lastMessageId);
    await eventually(() => expect(queryAfter('')).toBeDefined());
    const answer = { ...queryAfter('')!, messageType: RelayMessageType.response, senderId: 'ana-desk' };
    await desk.fromPhone({ ...answer, payloads: page });
    await eventually(() => expect(queryAfter(oldest.messageId)).toBeDefined());
  });

  it('tells a name once, however many renames have led to it', async () => {
    changeGroup({ name: 'Summer' });
    const renaming = { group_id: 'design', action_type: Action.fieldUpdated, updated_fields: 'name' };
    for (const id of ['e1', 'e2']) await desk.event(EventType.groupUpdated, renaming, id);
    changeGroup({ name: 'Winter' });
    await desk.event(EventType.groupUpdated, renaming, 'e3');
    expect(await desk.texts('design')).toEqual(['Group name changed to "Summer"', 'Group name changed to "Winter"']);
  });

  it('puts its line after the messages that are there', async () => {
    await desk.receive(desk.message({ groupId: 'design', msg: 'Before', sequenceId: 500 }));
    changeGroup({ groupAdmins: ['ana'] });
    await desk.event(EventType.groupMemberRoleUpdated, {
      group_id: 'design',
      updated_by: 'ben',
      target_user_id: 'ana',
      target_role: 'admin',
    });
    await desk.receive(desk.message({ groupId: 'design', msg: 'After', sequenceId: 502 }));

    expect(await desk.texts('design')).toEqual(['Before', 'Ben made you an admin', 'After']);
    expect(desk.conversation('design')!.groupAdmins).toEqual(['ana']);
  });

  it('that switches the receipts switches their topics and starts them anew', async () => {
    const message = desk.message({ groupId: 'design' });
    await desk.receive(message);
    await desk.receipt(MessagePayloadType.ackRead, 'cleo', message);
    const data = { group_id: 'design', action_type: Action.fieldUpdated, updated_fields: 'ack_enabled' };
    const topics = ['design/read', 'design/delivered'];

    changeGroup({ ackEnabled: false });
    await desk.event(EventType.groupUpdated, data);
    expect(desk.connector.unsubscribeFromPersistentClientTopic).toHaveBeenCalledExactlyOnceWith(topics);
    expect([desk.conversation('design')!.unreadCount, desk.info.getReadCountOfMessage(message.messageId)]).toEqual([0, 0]);

    changeGroup({ ackEnabled: true });
    await desk.event(EventType.groupUpdated, data, 'e1');
    expect(desk.connector.subscribeToPersistentClient).toHaveBeenCalledExactlyOnceWith(topics);

    await desk.receive(desk.message({ groupId: 'design' }));
    await desk.event(EventType.groupUpdated, data, 'e1');
    expect(desk.conversation('design')!.unreadCount, 'after the same event once more').toBe(1);
  });
});

it.each<[string, EventType, EventData]>([
  ['a group', EventType.groupUpdated, { group_id: 'design', action_type: Action.memberAdded, target_user_id_list: ['dov'] }],
  ['preferences', EventType.userPreferenceUpdate, { target_type: 'group', target_id: 'design' }],
])('forty events of %s hold up its messages until the back end has answered, and no others', async (_, type, data) => {
  let answer!: () => void;
  const answered = new Promise<void>((resolve) => (answer = resolve));
  const changed = { ...desk.groups.get('design')!, members: [...desk.groups.get('design')!.members!, 'dov'] };
  const lookUp = vi.spyOn(desk.get(GroupDirectory), 'getConversationById').mockReturnValue(answered.then(() => changed));
  vi.spyOn(desk.get(PreferenceDirectory), 'getUserPreferencesV2').mockReturnValue(answered.then(() => ({ success: {} })));

  const events = Array.from({ length: 40 }, () => desk.event(type, data, 'e1'));
  const inGroup = desk.receive(desk.message({ from: 'ben-desk', groupId: 'design', msg: 'Welcome' }));
  await desk.receive(desk.message({ msg: 'Hello Ana' }));
  expect([await desk.texts('ben'), await desk.texts('design')]).toEqual([['Hello Ana'], []]);

  answer();
  await Promise.all([...events, inGroup]);
  expect((await desk.texts('design')).at(-1)).toBe('Welcome');
  expect(lookUp.mock.calls.length).toBeLessThanOrEqual(2);
});

it('what is set for hundreds of chats is asked for a few at a time, and again where that failed', async () => {
  const ids = Array.from({ length: 100 }, (_, index) => `person ${index}`);
  const asked: string[] = [];
  let [underWay, most] = [0, 0];
  vi.spyOn(desk.get(PreferenceDirectory), 'getUserPreferencesV2').mockImplementation(async (id) => {
    most = Math.max(most, ++underWay);
    await new Promise((resolve) => setTimeout(resolve));
    underWay--;
    if (asked.push(id) === 1) throw new Error('Out of order');
    return { success: { muted: true } };
  });
  const preferences = desk.get(ConversationPreferences);
  preferences.stop();
  for (const id of ids) desk.get(ConversationListModel).addOrUpdate({ id, type: 'oneToOne', awaitsPreferences: true });
  preferences.start();
  await expect.poll(() => ids.filter((id) => !desk.conversation(id)?.muted), { timeout: 5000 }).toEqual([]);
  expect(most).toBeLessThanOrEqual(20);
});

it('a device that must be looked up keeps its order and its rights, and holds up nobody else, not even in its group', async () => {
  let answer!: () => void;
  const answered = new Promise<void>((resolve) => (answer = resolve));
  const directory = desk.get(Directory);
  const fetchUser = directory.fetchUser.bind(directory);
  vi.spyOn(directory, 'fetchUser').mockImplementation((id) => answered.then(() => fetchUser(id)));
  const quickLines = ['one', 'two'].map((msg) => desk.receive(desk.message({ from: 'eve-desk', msg })));
  const lastWords = desk.receive(desk.message({ from: 'cleo-new', groupId: 'design', msg: 'Last words' }));
  await desk.receive(desk.message({ groupId: 'design', msg: 'Hello all' }));
  expect(await desk.texts('design')).toEqual(['Hello all']);
  changeGroup({ members: ['ana', 'ben'] });
  const leaving = desk.event(EventType.groupMemberLeft, { group_id: 'design', target_user_id_list: ['cleo'] });
  await desk.receive(desk.message({ msg: 'Hello Ana' }));
  expect(await desk.texts('ben')).toEqual(['Hello Ana']);

  answer();
  await Promise.all([...quickLines, lastWords, leaving]);
  expect([await desk.texts('eve'), await desk.texts('design')]).toEqual([
    ['one', 'two'],
    ['Last words', 'Hello all', 'Cleo left'],
  ]);
});

it('two hundred messages that nobody can place cost two questions, and neither events nor known people wait for them', async () => {
  let answer!: () => void;
  const answered = new Promise<void>((resolve) => (answer = resolve));
  const lookUp = vi.spyOn(desk.get(Directory), 'fetchUser').mockImplementation(() => answered.then(() => null));
  const madeUp = Array.from({ length: 200 }, () =>
    desk.deliver('ana-desk/inbox', desk.message({ from: 'eve-desk', groupId: 'design' })),
  );
  await desk.event(EventType.groupUpdated, { group_id: 'design' });
  await desk.receive(desk.message({ groupId: 'design', msg: 'Hello all' }));
  expect(await desk.texts('design')).toEqual(['Hello all']);
  answer();
  await Promise.all(madeUp);
  expect(lookUp.mock.calls.length).toBeLessThanOrEqual(2);
});

it.each<[string, () => Promise<void>]>([
  [
    'to wipe it',
    () => {
      const quoteJson = { quoteType: QuoteType.edited, deleteChat: true };
      return desk.deliver('ana-desk/inbox', desk.message({ from: 'eve-desk', groupId: 'design', quoteJson }));
    },
  ],
  [
    'that the phone has deleted it',
    () => {
      const receipt = { type: MessagePayloadType.ackRead, messageId: 'm1.', from: 'eve-desk', deletedConversations: ['design'] };
      return desk.deliver('ana-desk/read', receipt);
    },
  ],
])('a device that must be looked up does not silence a group by claiming %s', async (_, claim) => {
  const directory = desk.get(Directory);
  vi.spyOn(directory, 'fetchUser').mockReturnValue(new Promise(() => undefined));
  vi.spyOn(directory, 'getLinkIdFromUserId').mockReturnValue(new Promise(() => undefined));
  void desk.receive(desk.message({ from: 'eve-laptop', groupId: 'design' }));
  void claim();
  await desk.receive(desk.message({ groupId: 'design', msg: 'Hello all' }));
  expect(await desk.texts('design')).toEqual(['Hello all']);
});

it('what waits for the answer about its group is gone when the phone has deleted the chat since', async () => {
  let answer!: (group: ConversationRecord) => void;
  vi.spyOn(desk.get(GroupDirectory), 'getConversationById').mockReturnValue(new Promise((resolve) => (answer = resolve)));
  const event = desk.event(EventType.groupUpdated, { group_id: 'design' });
  const inGroup = desk.receive(desk.message({ groupId: 'design' }));
  const deletion = desk.fromPhone({ messageType: RelayMessageType.conversation, deletedConversations: ['design'] });
  await desk.receive(desk.message());

  answer(desk.groups.get('design')!);
  await Promise.all([event, inGroup, deletion]);
  expect([await desk.texts('design'), desk.conversation('design')!.isOnlyVisibleInContact]).toEqual([[], true]);
});

describe('other events', () => {
  it('bring the user into a team, if need be once the back end answers', async () => {
    desk.isBackEndDown = true;
    await desk.event(EventType.teamUpdated, { team_id: 'studio', action_type: Action.memberAdded });
    desk.isBackEndDown = false;
    await eventually(() => expect(Object.keys(desk.get(TeamState).teamListMapById())).toEqual(['studio']));
  });

  it("take a team's conversations away when the user is removed from it", async () => {
    await desk.event(EventType.teamUpdated, { team_id: 'studio', action_type: Action.memberAdded });
    desk.conversation('design')!.team = { teamId: 'studio' };
    await desk.receive(desk.message({ groupId: 'design' }));
    await desk.event(EventType.teamMemberRemoved, { team_id: 'studio', target_user_id_list: ['cleo'] });
    expect(Object.keys(desk.get(TeamState).teamListMapById())).toEqual(['studio']);

    await desk.event(EventType.teamMemberRemoved, { team_id: 'studio', target_user_id_list: ['ana'] });
    await eventually(async () => expect(await desk.db.conversationTable.getAllConversation()).toEqual([]));
    // What was asked before the removal may be answered after it.
    await desk.event(EventType.teamUpdated, { team_id: 'studio' });
    expect([await desk.texts('design'), await desk.db.teamTable.getAllTeam(), desk.info.getUnreadCount('design')]).toEqual([
      [],
      [],
      0,
    ]);
  });

  it('take a deleted group away with its threads', async () => {
    const root = desk.message({ groupId: 'design' });
    await desk.receive(root, desk.message({ groupId: 'design', threadId: root.messageId, messageThreadId: root.messageId }));
    await desk.event(EventType.groupDeleted, { group_id: 'design' });
    expect([desk.conversation('design'), await desk.texts('design')]).toEqual([undefined, []]);
    expect(await desk.db.threadTable.getThreadByID(root.messageId)).toBeFalsy();
  });

  it('mute a thread, also when the back end fails to repeat it', async () => {
    const root = desk.message();
    await desk.receive(root, desk.message({ threadId: root.messageId, messageThreadId: root.messageId }));
    vi.spyOn(desk.get(PreferenceDirectory), 'getUserPreferencesV2').mockRejectedValue(new Error('Out of order'));
    const data = { target_type: 'thread', target_id: root.messageId, prefs: { muted: true } } as const;
    await desk.event(EventType.userPreferenceUpdate, data);
    expect(await desk.db.threadTable.getThreadByID(root.messageId)).toMatchObject({ muted: true });
  });

  it("take a left team's conversations away for good while earlier events about them wait for the back end", async () => {
    let answer!: (group: ConversationRecord) => void;
    vi.spyOn(desk.get(GroupDirectory), 'getConversationById').mockReturnValue(new Promise((resolve) => (answer = resolve)));
    desk.conversation('design')!.team = { teamId: 'studio' };
    const leaving = [
      desk.event(EventType.groupMemberLeft, { group_id: 'design', target_user_id_list: ['ana'] }),
      desk.event(EventType.teamMemberRemoved, { team_id: 'studio', target_user_id_list: ['ana'] }),
    ];
    await desk.receive(desk.message());
    answer(desk.groups.get('design')!);
    await Promise.all(leaving);
    expect(desk.conversation('design')).toBeUndefined();
  });

  it('follow a person who is renamed again and again, without holding up what comes next', async () => {
    let answer!: (user: User | null) => void;
    const lookUp = vi.spyOn(desk.get(Directory), 'fetchUser').mockReturnValue(new Promise((resolve) => (answer = resolve)));
    for (let count = 0; count < 50; count++) await desk.event(EventType.userUpdate, { user_id: 'ben' });
    expect(lookUp).toHaveBeenCalledOnce();
    lookUp.mockResolvedValue({ ...desk.get(UserState).getUserFromState('ben')!, photo: 'latest.jpg' });
    await desk.receive(desk.message());
    answer(null);
    await eventually(() => expect(desk.conversation('ben')!.avatar).toBe('latest.jpg'));
    expect(lookUp).toHaveBeenCalledTimes(2);
  });

  it.each(['answers', 'fails'])('block and unblock a person, over a restart too, when the back end %s', async (outcome) => {
    for (const blocked of [true, false]) {
      if (outcome === 'fails')
        vi.spyOn(desk.get(PreferenceDirectory), 'getUserPreferencesV2').mockRejectedValue(new Error('Out of order'));
      desk.preferences.set('ben', { blocked });
      await desk.event(EventType.userPreferenceUpdate, { target_type: 'user', target_id: 'ben', prefs: { blocked } });
      await desk.restart();
      await desk.receive(desk.message({ msg: 'Hello?', sequenceId: 100 }));
    }
    expect(await desk.texts('ben')).toEqual(['You blocked Ben', 'You unblocked Ben', 'Hello?']);
  });
});

import { TestBed } from '@angular/core/testing';
import type { Conversation } from '@core/conversations/conversation';
import { GroupCategory, RelayMessageType } from '@core/records';
import { TeamState } from '@core/state/team-state';
import { ConnectionState } from '@relay/connection/connection-state';
import { MqttConnectorService } from '@relay/connection/mqtt-connector.service';
import { PingPongService } from '@relay/connection/ping-pong.service';
import { SyncProgress } from '../sync-progress';
import { restUser, setUpDirectory } from '../testing/test-directory';
import { ContactService } from './contact.service';
import { DirectoryLists } from './directory-lists.service';
import { GroupMemberSyncService } from './group-member-sync.service';
import { GroupService } from './group.service';
import { TeamService } from './team.service';

const lastNumberOf = (path: string) => Number(path.split('=').at(-1));
const membersPage = (members: string[], group_version: number, removed_members: string[] = []) => ({
  success: { members, removed_members, group_version },
});

describe('contacts', () => {
  it('are fetched in increments, and after a failure from where they had got to', async () => {
    const { backend, userState } = setUpDirectory();
    const contacts = TestBed.inject(ContactService);
    const page = (ids: string[], version: number) => ({
      success: { contacts: ids.map((id) => restUser(id)), current_contact_version: version },
    });
    const answers = [page(['ben'], 4), 500, page(['ben-desk'], 9), page([], 9)];
    backend.answer = () => answers.shift();

    await expect(contacts.getContactsFromService()).rejects.toMatchObject({ status: 500 });
    await contacts.getContactsFromService();
    expect(backend.paths.map(lastNumberOf)).toEqual([0, 4, 4, 9]);
    expect(userState.getLinkedUserIds('ben')).toEqual(['ben', 'ben-desk']);
  });

  it("take their names from the phone's one answer to the open query, which leads to the conversations", async () => {
    const { backend, conversations, db } = setUpDirectory();
    const publish = vi.spyOn(TestBed.inject(MqttConnectorService), 'publishToRelayUpstream').mockReturnValue();
    vi.spyOn(TestBed.inject(PingPongService), 'sendPing').mockReturnValue();
    const contacts = TestBed.inject(ContactService);
    const pages = [[restUser('ben'), restUser('ben-desk')], []];
    backend.answer = () => ({ success: { contacts: pages.shift(), current_contact_version: 1 } });
    await contacts.getContactsFromService();
    const conversation = conversations.addOrUpdate({ id: 'ben', name: 'Server Name' });

    contacts.publishContactQueryToMobile();
    const answer = (fullName: string, messageId = publish.mock.calls[0][0].messageId, senderId = 'ana-desk') =>
      contacts.processContactsQueryResponse({
        messageType: RelayMessageType.response,
        messageId,
        senderId,
        payloads: [{ id: 'ben', fullName, hasInContact: 1, isSignedUp: 1 }],
      });
    await answer('For another query', 'other');
    await answer('For another desktop', undefined, 'ana-laptop');
    await answer('Benny');
    await answer('A second answer');

    expect([conversation.name, ...(await db.userTable.getAllUsers()).map(({ fullName }) => fullName)]).toEqual(
      Array(3).fill('Benny'),
    );
    expect(db.holdings().hasContacts).toBe(true);
    expect(publish.mock.calls.map(([{ queryType }]) => queryType)).toEqual(['CONTACT', 'CONVERSATION']);
  });

  it("count as missing until the phone's names have met the back end's list", async () => {
    const { backend, db, userState } = setUpDirectory();
    const publish = vi.spyOn(TestBed.inject(MqttConnectorService), 'publishToRelayUpstream').mockReturnValue();
    vi.spyOn(TestBed.inject(PingPongService), 'sendPing').mockReturnValue();
    const contacts = TestBed.inject(ContactService);
    const answers = [500, ...[[restUser('ben')], []].map((contacts) => ({ success: { contacts, current_contact_version: 1 } }))];
    backend.answer = () => answers.shift();
    contacts.publishContactQueryToMobile();

    for (const expected of [
      [false, undefined],
      [true, 'Benny'],
    ]) {
      await contacts.processContactsQueryResponse({
        messageType: RelayMessageType.response,
        messageId: publish.mock.calls[0][0].messageId,
        senderId: 'ana-desk',
        payloads: [{ id: 'ben', fullName: 'Benny', hasInContact: 1, isSignedUp: 1 }],
      });
      expect([db.holdings().hasContacts, userState.getUserFromState('ben')?.fullName]).toEqual(expected);
    }
  });
});

describe('groups', () => {
  it.each([
    [
      'changes',
      [membersPage(['a', 'b'], 5), membersPage(['c', 'a'], 7, ['b']), membersPage([], 7)],
      { members: ['a', 'c'], memberVersion: 7 },
    ],
    ['a removal alone', [membersPage(['a', 'b'], 5), membersPage([], 6, ['a'])], { members: ['b'], memberVersion: 6 }],
    ['a refusal', [membersPage(['a'], 5), 403], { members: [], memberVersion: 0 }],
    ['a failure', [membersPage(['a'], 5), 500], null],
  ])('have their members worked out from %s', async (_, answers: unknown[], result) => {
    const { backend, conversations } = setUpDirectory();
    conversations.addOrUpdate({ id: 'group', type: 'group', memberVersion: 1 });
    backend.answer = () => answers.shift();
    expect(await TestBed.inject(GroupService).getGroupMembersByGroupId('group')).toEqual(result);
  });

  it.each<[string, (group: Conversation) => void]>([
    ['gone', (group) => group.removeGroupMembers('b')],
    ['come', (group) => group.addGroupMembers(['c'])],
  ])('have the members of now after an event has told late that somebody had %s, over a restart too', async (_, follow) => {
    const { backend, conversations } = setUpDirectory();
    const group = conversations.addOrUpdate({ id: 'group', type: 'group', members: ['a', 'b'], memberVersion: 7 });
    follow(group);
    conversations.deleteById('group');
    conversations.addOrUpdate(group.mapToDbInterface());
    backend.answer = ({ path }) => membersPage(path.includes('version') ? [] : ['a', 'b'], 7);
    expect((await TestBed.inject(GroupService).getGroupMembersByGroupId('group'))?.members).toEqual(['a', 'b']);
  });

  it('keep what an event tells of their members while these are asked for', async () => {
    const { backend, conversations } = setUpDirectory();
    const [members, memberVersion] = [['ana-desk', 'ben', 'dov'], 1];
    const group = conversations.addOrUpdate({ id: 'group', type: 'group', members, memberVersion });
    conversations.isGroupFetchingCompleted.set(true);
    backend.answer = ({ path }) => {
      if (!path.includes('group-members')) return { success: restUser('ben') };
      group.removeGroupMembers('dov');
      return membersPage([], 2);
    };
    await TestBed.inject(GroupMemberSyncService).fetchUsersFromDb();
    await expect.poll(() => backend.paths.at(-1)).toContain('/v2/user/');
    expect(group.members).toEqual(['ana-desk', 'ben']);
  });

  it('are listed page by page, with their members before pending work is replayed', async () => {
    const { backend, conversations, dataShare, db } = setUpDirectory();
    const [state, progress]: [SyncProgress, string[]] = [TestBed.inject(SyncProgress), []];
    backend.answer = ({ path }) => {
      if (path.includes('group-members')) return membersPage(lastNumberOf(path) ? [] : ['ana', 'ana-desk'], 3);
      progress.push(`${state.currentOnGoingOperationMsg()} ${state.progressValue()}`);
      return {
        success: { group_list: [{ group_id: `g${lastNumberOf(path)}`, group_name: 'Group' }], total_page: 2, total_count: 2 },
      };
    };
    const replays: unknown[] = [];
    dataShare.pendingTaskExecutionObserver.subscribe(() => replays.push(conversations.getConversationById('g2')?.hasLeftGroup));

    const { topicList } = await TestBed.inject(GroupService).loadGroupList();
    expect(progress).toEqual([' 0', 'Fetching groups (1/2) 0.5']);
    expect(replays).toEqual([false]);
    expect(topicList).toEqual(expect.arrayContaining(['g1/events', 'g2/read']));
    expect(await db.conversationTable.getAllConversation()).toMatchObject([{ id: 'g1', memberVersion: 3 }, { id: 'g2' }]);
  });

  it('that are deleted while they are asked for are neither listed nor followed', async () => {
    const { backend, conversations } = setUpDirectory();
    conversations.addOrUpdate({ id: 'gone', type: 'group', members: ['ana-desk'] });
    backend.answer = () => {
      conversations.deleteConversationFromStateAndDB('gone');
      return { success: { group_list: [{ group_id: 'gone', members: ['ana-desk'] }], total_page: 1 } };
    };
    expect(await TestBed.inject(GroupService).loadGroupList()).toEqual({ topicList: [], unsubscribeTopicList: [] });
    expect(conversations.list).toEqual([]);
  });

  it('that are muted while they are asked for stay so', async () => {
    const { backend, conversations, dataShare } = setUpDirectory();
    conversations.addOrUpdate({ id: 'design', type: 'group', members: ['ana-desk'] });
    const group = { group_id: 'design', members: ['ana-desk'] };
    backend.answer = ({ path }) => {
      if (!path.includes('group-list')) return { success: { ...group, preferences: { muted: true } } };
      conversations.getConversationById('design')!.updateUserPreference({ muted: true });
      dataShare.convoChange.next('design');
      return { success: { group_list: [{ ...group, preferences: { muted: false } }], total_page: 1 } };
    };
    await TestBed.inject(GroupService).loadGroupList();
    expect(conversations.getConversationById('design')?.muted).toBe(true);
  });

  it('that one was removed from, or that were deleted, while the device was off count as left and stay', async () => {
    const { backend, conversations } = setUpDirectory();
    const ids = ['kept', 'removed from', 'deleted'];
    for (const id of ids) conversations.addOrUpdate({ id, type: 'group', members: ['ana-desk'], memberVersion: 1 });
    // An event was followed, and then the program ended.
    conversations.getConversationById('removed from')!.addGroupMembers(['ben']);
    backend.answer = ({ path }) => {
      if (path.includes('group-list')) return { success: { group_list: [{ group_id: 'kept' }], total_page: 1 } };
      if (path.includes('deleted')) return 404;
      return path.includes('kept') ? membersPage([], 1) : 403;
    };
    await TestBed.inject(GroupMemberSyncService).fetchUsersFromDb();
    await TestBed.inject(DirectoryLists).fetchGroupList();
    const haveLeft = () => ids.map((id) => conversations.getConversationById(id)?.hasLeftGroup);
    await expect.poll(haveLeft).toEqual([false, true, true]);
  });

  it('that live stay open when the back end answers 404 about their members, and are asked about again', async () => {
    const { backend, conversations } = setUpDirectory();
    const group = conversations.addOrUpdate({ id: 'kept', type: 'group', members: ['ana-desk'], memberVersion: 1 });
    const answers = [404, membersPage(['ben'], 2), membersPage([], 2)];
    backend.answer = ({ path }) => {
      if (path.includes('group-list')) return { success: { group_list: [{ group_id: 'kept' }], total_page: 1 } };
      return path.includes('group-members') ? answers.shift() : { success: { group_id: 'kept' } };
    };
    await TestBed.inject(GroupMemberSyncService).fetchUsersFromDb();
    await TestBed.inject(DirectoryLists).fetchGroupList();
    await expect.poll(() => group.members, { timeout: 5000 }).toEqual(['ana-desk', 'ben']);
  });

  it('that are new come with their members, for whose version one request is made', async () => {
    const { backend, conversations } = setUpDirectory();
    const group = { group_id: 'new', group_name: 'Group', members: ['ana-desk'] };
    backend.answer = ({ path }) =>
      path.includes('group-members') ? membersPage(['ana', 'ana-desk'], 3) : { success: { group_list: [group], total_page: 1 } };
    await TestBed.inject(GroupService).loadGroupList();
    expect(conversations.getConversationById('new')?.hasLeftGroup).toBe(false);

    conversations.isGroupFetchingCompleted.set(true);
    await TestBed.inject(GroupMemberSyncService).fetchUsersFromDb();
    await expect.poll(() => conversations.getConversationById('new')).toMatchObject({ memberVersion: 3 });
    expect(backend.paths.filter((path) => path.includes('group-members'))).toEqual(['/v2/group/group-members/new']);
  });

  it('have all their members, and each of these a record, also when the back end fails to answer for a moment', async () => {
    const { backend, userState, conversations } = setUpDirectory();
    conversations.addOrUpdate({ id: 'design', type: 'group', members: ['ana-desk'], memberVersion: 1 });
    conversations.isGroupFetchingCompleted.set(true);
    const failures = new Set(['/v2/group/group-members/design?version=1', '/v2/user/ben?share-prekey=true']);
    backend.answer = ({ path }) => {
      if (failures.delete(path)) return 503;
      return path.includes('group-members') ? membersPage(path.endsWith('1') ? ['ben'] : [], 2) : { success: restUser('ben') };
    };
    await TestBed.inject(GroupMemberSyncService).fetchUsersFromDb();
    await expect.poll(() => userState.hasInUserState('ben')).toBe(true);
    expect(conversations.getConversationById('design')?.members).toEqual(['ana-desk', 'ben']);
  });

  it('have their unknown members looked up in twenties; going offline stops that, and coming back finishes it', async () => {
    const { backend, userState, conversations, dataShare } = setUpDirectory();
    const others = Array.from({ length: 45 }, (_, index) => `person${index}`);
    const members = ['ana-desk', ...others];
    conversations.addOrUpdate({ id: 'all', type: 'group', groupCategory: GroupCategory.large, members, memberVersion: 1 });
    conversations.addOrUpdate({ id: 'left', type: 'group', members: ['stranger'] });
    conversations.isGroupFetchingCompleted.set(true);
    const lookUps = () => backend.paths.filter((path) => path.startsWith('/v2/user/'));
    backend.answer = ({ path }) => {
      if (path.includes('group-members')) return membersPage([], 1);
      if (lookUps().length === 20) TestBed.inject(ConnectionState).connectionStatus.next(false);
      return { success: restUser(/person\d+/.exec(path)?.[0] ?? 'unexpected') };
    };
    const memberSync = TestBed.inject(GroupMemberSyncService);
    memberSync.init();
    await memberSync.fetchUsersFromDb();
    await new Promise((resolve) => dataShare.groupDetailsPayload$.subscribe(() => lookUps().length > 0 && resolve(undefined)));
    expect(lookUps()).toHaveLength(20);

    TestBed.inject(ConnectionState).connectionStatus.next(true);
    await expect.poll(() => userState.getAllUsersFromStateAsArray()).toHaveLength(45);
    expect(lookUps()).toEqual(others.map((id) => `/v2/user/${id}?share-prekey=false`));
  });
});

it('asks for the teams until it gets them', async () => {
  const { backend } = setUpDirectory();
  const answers = [500, { success: { team_list: [] } }];
  backend.answer = () => answers.shift();
  await TestBed.inject(DirectoryLists).fetchTeamList();
  expect(TestBed.inject(TeamState).isTeamFetchingCompleted()).toBe(true);
});

it('loads teams with their members, in one request whatever the count of pages, and none that is left meanwhile', async () => {
  const { backend } = setUpDirectory();
  const listed = [{ team_id: 'team', name: 'Studio' }, { team_id: 'left', name: 'Lab' }, { name: 'Without an id' }];
  backend.answer = ({ path }) => {
    if (path.endsWith('/members')) return { success: { users: [{ link_id: 'ben', user_role: 'guest' }] } };
    TestBed.inject(TeamState).leave('left');
    return { success: { team_list: listed, total_page: 3 } };
  };
  const teams = TestBed.inject(TeamService);
  expect((await teams.loadTeamList()).topicList).toEqual(['team/events']);
  await expect.poll(() => teams.getTeamMembersById('team_ben')).toMatchObject({ userRole: 'guest' });
  expect(Object.keys(TestBed.inject(TeamState).teamListMapById())).toEqual(['team']);
  expect(backend.paths).toEqual(['/v2/team/all', '/v2/team/t/team/members']);
});

import { TestBed } from '@angular/core/testing';
import type { AckPayload, RelayJson, RestUser, TypingPayload } from '@core/records';
import { SignalManagerService } from '@relay/encryption/signal-manager.service';
import { restUser, setUpDirectory } from '../testing/test-directory';
import { UserRecords } from './user-records.service';
import { UserService } from './user.service';

function setUp() {
  const directory = setUpDirectory();
  const users = TestBed.inject(UserService);
  const removeSession = vi.spyOn(TestBed.inject(SignalManagerService), 'removeSessionFromUser').mockResolvedValue();
  const lookUp = (id: string, answer: Partial<RestUser> | number = {}, sharePreKey = false) => {
    directory.backend.answer = () => (typeof answer === 'number' ? answer : { success: restUser(id, answer) });
    return users.getUserById(id, sharePreKey);
  };
  return { ...directory, users, removeSession, lookUp };
}

it.each<[string, Partial<RestUser>, boolean, string | null, boolean]>([
  ['the same device', {}, false, 'held', false],
  ['the same device, which has no pre-key left', {}, true, null, false],
  ['another device id', { device_id: 2 }, false, null, true],
  ['another identity key', { identity_public_key: 'other' }, false, null, true],
])('takes the keys of %s', async (_, answer, sharePreKey, preKey, dropsSession) => {
  const { db, lookUp, removeSession } = setUp();
  await lookUp('ben', { pre_key: 'held' }, true);
  await lookUp('ben', answer, sharePreKey);
  expect(await db.userTable.getByID('ben')).toMatchObject({ ...answer, pre_key: preKey });
  expect(removeSession.mock.calls).toEqual(dropsSession ? [['ben', 1, expect.objectContaining({ linkId: 'ben' })]] : []);
});

it("spreads a changed profile over a person's registrations, under the address book's name and with their own keys", async () => {
  const { db, lookUp } = setUp();
  await lookUp('ben', { device_id: 7 });
  await TestBed.inject(UserRecords).updatePeople([['ben', { hasInContact: 1, fullName: 'Benny' }]]);
  await lookUp('ben-desk', { full_name: 'Benjamin', photo: 'new.jpg' });

  const profile = { fullName: 'Benny', serverName: 'Benjamin', photo: 'new.jpg', hasInContact: 1 };
  expect(await db.userTable.getAllUsers()).toMatchObject([
    { ...profile, id: 'ben', device_id: 7 },
    { ...profile, id: 'ben-desk', device_id: 1 },
  ]);
});

it('keeps somebody blocked who was blocked while the answer about them was on its way', async () => {
  const { backend, users, userState, lookUp } = setUp();
  await lookUp('ben');
  backend.answer = () => {
    userState.setOrUpdateUserInState('ben', { ...userState.getUserFromState('ben')!, blocked: true });
    return { success: restUser('ben', { preferences: { blocked: false } }) };
  };
  await users.getUserById('ben');
  expect(userState.getUserFromState('ben')?.blocked).toBe(true);
});

it('forgets a registration only when the back end says that it is gone, and notices its return', async () => {
  const { db, conversations, dataShare, users, lookUp } = setUp();
  const announced: boolean[] = [];
  dataShare.userDeleted$.subscribe(({ isUserDeleted }) => announced.push(isUserDeleted));
  await lookUp('ben');

  expect(await lookUp('ben', 500)).toBeNull();
  await expect(users.fetchUser('ben')).rejects.toMatchObject({ status: 500 });
  expect(users.getLinkedUserIds('ben')).toEqual(['ben']);

  await lookUp('ben', 404);
  expect([users.getLinkedUserIds('ben'), await db.userTable.getAllUsers()]).toEqual([[], []]);
  expect(await users.getLinkIdFromUserId('ben-desk')).toBe('ben-desk');

  const conversation = conversations.addOrUpdate({ id: 'ben', isUserDeleted: true });
  await lookUp('ben');
  expect([conversation.isUserDeleted, announced.at(0), announced.at(-1)]).toEqual([false, true, false]);
});

it("stores nothing of a meeting's guest or of an answer that is no user, and lets no id change the path", async () => {
  const { backend, userState, lookUp } = setUp();
  expect(await lookUp('../auth/logout?', { user_role: 'web_user' })).toBeNull();
  expect(await lookUp('linked', { user_id: undefined })).toBeNull();
  expect(userState.getAllUsersFromStateAsArray()).toEqual([]);
  expect(backend.paths[0]).toBe('/v2/user/..%2Fauth%2Flogout%3F?share-prekey=false');
});

it('tells to which conversation a message, a receipt and a typing notice belong', async () => {
  const { users, lookUp } = setUp();
  await lookUp('ben-desk');
  const messages: [Partial<RelayJson>, string | undefined][] = [
    [{ groupId: 'group', from: 'ben-desk' }, 'group'],
    [{ from: 'ben-desk', receivers: ['ana'] }, 'ben'],
    [{ from: 'ana', fromLinkId: 'ana', receivers: ['ben-desk'] }, 'ben'],
    [{}, undefined],
  ];
  for (const [message, id] of messages) expect(await users.getConversationRefIdFromMessagePayload(message as RelayJson)).toBe(id);

  for (const receipt of [{ from: 'ben-desk' }, { fromLinkId: 'ana', msgOriginator: 'ben-desk' }] as Partial<AckPayload>[])
    expect(await users.getConversationRefIdFromMsgStatusPayload(receipt as AckPayload)).toBe('ben');

  const notices: [Partial<TypingPayload>, string | null, boolean][] = [
    [{ from: 'ben-desk' }, null, true],
    [{ from: 'ben-desk' }, 'root', false],
    [{ from: 'ben-desk', groupId: 'group' }, null, false],
    [{ from: 'ben-desk', messageThreadId: 'root' }, 'root', true],
    [{ fromLinkId: 'ana', messageThreadId: 'root' }, 'root', false],
  ];
  for (const [notice, root, belongs] of notices)
    expect(await users.isTypingPayloadBelongsToCurrentThread('ben', root, notice as TypingPayload)).toBe(belongs);
});

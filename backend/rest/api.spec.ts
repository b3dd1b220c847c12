/*
 * Checks the REST side of the back end through real requests: tokens and sign-in, the directory of
 * people, groups and teams, and the switches that make requests fail. Test desktops act as real
 * devices, while `control.request` acts for the other people without a device of their own. Many
 * expectations depend on what the steps before them left behind, so requests within a test must
 * keep their order. Changes are verified twice where possible, in the answer and in the events
 * that devices hear.
 */
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { WebSocket } from 'ws';
import type {
  ContactsPage,
  GroupListPage,
  GroupMembersPage,
  RestGroup,
  RestGroupInfo,
  RestTeam,
  RestUser,
  TokenAnswer,
} from '@core/records';
import { seeded } from '../seed/ids';
import { callApi, encryptMachineId, eventually, fetchGrant, startTestBackend, TestDesktop } from '../testing/test-desktop';

const { ana, ben, cleo, dov, design, weekend, allHands, bookClub, launch, team } = seeded;

describe('tokens', () => {
  it('gives a grant to one machine, once, and renews tokens so that a lost answer locks nobody out', async () => {
    const { deployment } = await startTestBackend();
    const post = (token: string, path: string, body = {}) => callApi<TokenAnswer>(deployment, token, 'POST', path, body);
    const [own, other] = await Promise.all(['one', 'two'].map((machine) => encryptMachineId(deployment, machine)));
    const grant = await fetchGrant(deployment, ana, own);

    // The attempt from the wrong machine must not use up the grant, as the next line redeems it;
    // the second redemption then fails.
    expect((await post(grant, '/auth/token', { device_id: other, device_type: 'linux' })).status).toBe(401);
    const first = (await post(grant, '/auth/token', { device_id: own, device_type: 'linux' })).body;
    expect((await post(grant, '/auth/token', { device_id: own, device_type: 'linux' })).status).toBe(401);

    expect((await post(first.access_token, '/auth/refresh')).status).toBe(401);
    // The answer is thrown away to play a lost one. The same refresh token must then work again
    // and give a usable pair.
    await post(first.refresh_token, '/auth/refresh');
    const second = (await post(first.refresh_token, '/auth/refresh')).body;
    expect((await callApi(deployment, second.access_token, 'GET', '/v2/user/linked')).status).toBe(200);
    // By now the new access token has been used, and the old refresh token is refused.
    expect((await post(first.refresh_token, '/auth/refresh')).status).toBe(401);
    expect((await callApi(deployment, second.refresh_token, 'GET', '/v2/user/linked')).status).toBe(401);
    // A valid token on an unknown path gives 501, so a gap in the back end cannot be taken for a
    // missing right.
    expect((await post(second.access_token, '/not/built')).status).toBe(501);
  });

  it('signs in by phone number and code', async () => {
    const { deployment, control } = await startTestBackend();
    const user_device_id = await encryptMachineId(deployment, 'browser');
    const ask = (phone: string) =>
      callApi<{ verify_token: string }>(deployment, '', 'POST', '/auth/login-sms', { phone, user_device_id });
    expect((await ask('+12025550177')).status).toBe(404);
    // Applies to one request only: the next `ask` for the same number gets its token.
    await control.switch('wrong-code', 'wait', { times: 1 });
    expect(await ask('+12025550101')).toEqual({ status: 400, body: { message: 'time to resend: 45s' } });

    const { verify_token } = (await ask('+12025550101')).body;
    const verify = async (otp: string) =>
      (await callApi(deployment, verify_token, 'POST', '/auth/verify-sms', { otp, user_device_id })).status;
    // The elements are awaited from left to right. A wrong code leaves the token usable, the right
    // one uses it up, and so the same right code fails the third time.
    expect([await verify('000000'), await verify('123456'), await verify('123456')]).toEqual([400, 200, 401]);
  });

  it('ends sessions by push and by a logout of all devices', async () => {
    const backend = await startTestBackend();
    // Two machines of one person, so that a logout of all devices has a second session to end.
    const [desktop, other] = [await TestDesktop.signIn(backend, ana, 'first'), await TestDesktop.signIn(backend, ana, 'second')];
    const receiver = new WebSocket(`${backend.deployment.pushUrl}?sender=local&token=first`);
    // The greeting shows that the receiver is connected; ordering the push earlier could lose it.
    expect(String(await once(receiver, 'message').then(([frame]) => frame as Buffer))).toBe('{"token":"first"}');
    // Listens before the switch is thrown, because `once` does not see frames that have already
    // arrived.
    const pushed = once(receiver, 'message');
    await backend.control.switch('end-session', 'push', { match: desktop.userId });
    expect(String((await pushed)[0])).toContain(desktop.userId);

    // The push only told the device to end its session: its tokens still work for this call.
    await desktop.call('POST', '/auth/logout-all', {});
    await eventually(() =>
      expect(other.events).toContainEqual(expect.objectContaining({ type: 'session_expired', data: { device_id: 'second' } })),
    );
    expect((await other.call('GET', '/v2/user/linked')).status).toBe(401);
    // The logout reaches the broker too, which no longer accepts the old credentials.
    await expect(other.open(other.credentials.mqtt_persistent_client, false)).rejects.toThrow();
  });
});

describe('the directory', () => {
  it('makes a device known to contacts and groups, and unknown again when it signs out', async () => {
    const backend = await startTestBackend();
    const bens = await TestDesktop.signIn(backend, ben);
    const contactsSince = (version: number) => bens.get<ContactsPage>(`/v2/user/contacts?contact_version=${version}`);
    const membersSince = (version: number) => bens.get<GroupMembersPage>(`/v2/group/group-members/${design}?version=${version}`);
    // The versions before the registration are the baseline for the whole test; each later
    // question asks what has changed since then.
    const [{ current_contact_version: contacts }, { group_version: members }] = [await contactsSince(0), await membersSince(0)];
    expect(await contactsSince(contacts)).toEqual({ contacts: [], current_contact_version: contacts });

    const first = await TestDesktop.register(backend, ana, 'laptop');
    const { userId } = first;
    expect((await contactsSince(contacts)).contacts).toMatchObject([
      { user_id: userId, link_id: ana, device_id: first.deviceId },
    ]);
    expect(await membersSince(members)).toEqual({ members: [userId], removed_members: [], group_version: members + 1 });
    await eventually(() => expect(bens.events).toMatchObject([{ type: 'user_update', data: { user_id: userId } }]));

    const preKeys = [];
    // Each request uses up one key. The bundle holds 8, so nine requests give these 8 in their
    // order and then `undefined`.
    for (let count = 0; count < 9; count++)
      preKeys.push((await bens.get<RestUser>(`/v2/user/${userId}?share-prekey=true`)).pre_key);
    expect(preKeys).toEqual([...first.signal.bundleUpload().pre_keys, undefined]);

    // The same machine registers again: the user id stays, the device id is new, and the tokens of
    // the first registration stop working.
    const renewed = await TestDesktop.register(backend, ana, 'laptop');
    expect(await bens.get(`/v2/user/${userId}`)).toMatchObject({ device_id: renewed.deviceId });
    expect((await first.call('GET', '/v2/user/linked')).status).toBe(401);

    await renewed.call('POST', '/auth/logout', {});
    // Seen from the baseline, joining and leaving cancel out: the device is listed as removed
    // only, not as added as well.
    expect(await membersSince(members)).toMatchObject({ members: [], removed_members: [userId] });
    expect(await bens.get('/v2/user/deleted-connections')).toEqual({ users: [userId] });
    expect((await bens.call('GET', `/v2/user/${userId}`)).status).toBe(404);
  });

  it('finds a stranger, whose phone is there as soon as its keys are wanted, and keeps preferences', async () => {
    const desktop = await TestDesktop.signIn(await startTestBackend());
    // The number is written with spaces, so the search has to normalise it before comparing.
    const found = await desktop.call('POST', '/v2/user/search', { user_phone: '+1 202 555 0104' });
    expect(found.body).toMatchObject({ success: { link_id: dov } });

    // Picks somebody from deep in the member list, the 21st, with whom this test has had no
    // contact.
    const stranger = (await desktop.get<RestGroup>(`/v2/group/${allHands}`)).members![20];
    expect(await desktop.get(`/v2/user/${stranger}?share-prekey=true`)).toHaveProperty('pre_key');
    expect(await desktop.answerTo(stranger, 'Hello')).toMatchObject({ fromLinkId: stranger });

    await desktop.call('POST', `/v2/userpref/oneToOne/${ben}`, { prefs: { muted: true } });
    // Preferences never set come back as `false`, whereas the event further down carries only the
    // one that changed.
    expect(await desktop.get(`/v2/userpref/user/${ben}`)).toEqual({
      blocked: false,
      muted: true,
      archived: false,
      pinned: false,
    });
    await eventually(() =>
      expect(desktop.events.at(-1)?.data).toEqual({ target_type: 'user', target_id: ben, prefs: { muted: true } }),
    );
  });

  it('holds people to their rights in groups', async () => {
    const { control } = await startTestBackend();
    const { share_url } = (
      (await control.request({ person: ben, method: 'GET', path: `/v2/group/${weekend}` })).body as { success: RestGroup }
    ).success;
    // `as const` keeps path and body a pair, which the loop below takes apart.
    const remove = (person: string) => [`/remove-group-member/${weekend}`, { members: [person] }] as const;
    const ban = (action: string) => [`/${weekend}/ban-member`, { members: [dov], action }] as const;
    const role = (target_user_id: string, change_role: string) =>
      ['/change-role', { group_id: weekend, target_user_id, change_role }] as const;
    const handOn = ['/transfer-ownership', { group_id: weekend, target_user_id: cleo }] as const;
    const join = [`/join-group/${share_url}`, {}] as const;
    // Each step builds on the state left by those before it. Cleo can be removed by no fellow
    // admin, so she is made a member again; Dov can rejoin only after the ban is lifted; Ben may
    // leave (200 instead of 409) only after handing the group to Cleo.
    const steps = [
      ['a member adds', cleo, [`/add-group-member/${weekend}`, { members: [ana] }], 403],
      ['a member removes', cleo, remove(dov), 403],
      ['an admin removes the owner', ana, remove(ben), 403],
      ['an admin unmakes the owner', ana, role(ben, 'member'), 403],
      ['an admin makes an admin', ana, role(cleo, 'admin'), 200],
      ['an admin removes an admin', ana, remove(cleo), 403],
      ['an admin unmakes an admin', ana, role(cleo, 'member'), 200],
      ['an admin bans', ana, ban('ban'), 200],
      ['the banned joins', dov, join, 403],
      ['a member lifts the ban', cleo, ban('unban'), 403],
      ['an admin lifts the ban', ana, ban('unban'), 200],
      ['the formerly banned joins', dov, join, 200],
      ['the owner leaves', ben, remove(ben), 409],
      ['an admin hands the group on', ana, handOn, 403],
      ['the owner hands it on', ben, handOn, 200],
      ['the former owner leaves', ben, remove(ben), 200],
    ] as const;
    for (const [what, person, [path, body], status] of steps) {
      // The description is compared along with the status, so a failure names its step.
      expect([what, (await control.request({ person, method: 'POST', path: `/v2/group${path}`, body })).status]).toEqual([
        what,
        status,
      ]);
    }

    const { groupId } = await control.fill({ members: 100 });
    // With 100 members the group is full, so one more is a conflict even when Ben, who filled no
    // gap in rights, asks.
    const overfull = { method: 'POST', path: `/v2/group/add-group-member/${groupId}`, body: { members: [dov] } };
    expect((await control.request({ person: ben, ...overfull })).status).toBe(409);
  });

  it('tells each device of a group event once, whether it listens to the group or not, and shuts out the removed', async () => {
    const backend = await startTestBackend();
    const { control } = backend;
    const desktop = await TestDesktop.signIn(backend);
    const asCleo = (method: string, path: string, body?: object) => control.request({ person: cleo, method, path, body });
    const { share_url } = ((await asCleo('GET', `/v2/group/${bookClub}`)).body as { success: RestGroup }).success;
    // Somebody outside the group sees how many members it has, but neither who they are nor the
    // link for joining. With the link in hand, the group's name can be read.
    expect(await desktop.get(`/v2/group/${bookClub}`)).toMatchObject({ members: [], member_count: 3, share_url: '' });
    expect((await desktop.get<RestGroupInfo>(`/v2/group/group-info/${share_url}`)).group_name).toBe('Book club');

    await asCleo('POST', `/v2/group/add-group-member/${bookClub}`, { members: [ana, ben] });
    // Ana does not listen to the group yet, so this event has to come over her device's own topic.
    // Waiting for it before subscribing keeps the two ways apart.
    await eventually(() => expect(desktop.heard(`${desktop.userId}/events`)).toHaveLength(1));
    await desktop.subscribe(`${bookClub}/events`);
    // The second request changes nothing and must cause no event; the list below has a single
    // 'field_updated'.
    for (const group_name of ['Readers', 'Readers']) await asCleo('PUT', `/v2/group/${bookClub}`, { group_name });
    await asCleo('POST', `/v2/group/remove-group-member/${bookClub}`, { members: [ana] });
    await asCleo('PUT', `/v2/group/${bookClub}`, { description: 'Not for Ana' });
    // Deleting another group gives a last event to wait for. The list must match in full, so the
    // description changed after Ana's removal would show up in it.
    await control.deleteGroup({ group: design });

    await eventually(() =>
      expect(desktop.events).toMatchObject([
        {
          type: 'group_updated',
          data: { action_type: 'member_added', group_member_info: [{ link_id: ana, full_name: 'Ana Ruiz' }] },
        },
        { type: 'group_updated', data: { action_type: 'field_updated', updated_fields: 'name' } },
        { type: 'group_member_removed', data: { target_user_id_list: [ana], updated_by: cleo } },
        { type: 'group_deleted' },
      ]),
    );
    expect((await desktop.call('GET', `/v2/group/group-members/${bookClub}`)).status).toBe(403);
  });

  it('manages teams in the admin panel, and takes their groups from whoever leaves', async () => {
    const backend = await startTestBackend();
    const desktop = await TestDesktop.signIn(backend);
    const { grant_token } = (await desktop.call<{ grant_token: string }>('POST', '/auth/authorize', { app_id: 'velm_admin' }))
      .body;
    const panel = `${backend.deployment.teamsBaseUrl}/velm-adm/velmora-auth?token=`;
    // The markup in the name tests escaping: the panel's page must show it as character
    // references, while the API further down returns it unchanged.
    const submit = (token: string) =>
      fetch(panel + token, { method: 'POST', body: new URLSearchParams({ action: 'create', name: '<b>Lab' }) });
    // The panel takes only the grant made for it, not the desktop's ordinary access token.
    expect((await submit(desktop.tokens.access_token)).status).toBe(401);
    expect(await (await submit(grant_token)).text()).toContain('&#60;b&#62;Lab');
    const { group_list } = await desktop.get<GroupListPage>('/v2/group/group-list');
    expect(group_list.map(({ group_name }) => group_name)).toContain('General');

    // The client chooses the id of the new group, which is how the test can ask for it directly
    // afterwards.
    const group_id = randomUUID();
    await desktop.call('PUT', `/v2/team/t/${team}/groups`, {
      groups: [{ group_id, group_name: 'Sub', group_category: 'small' }],
    });
    expect(await desktop.get(`/v2/group/${group_id}`)).toMatchObject({ team_id: team, owner: ana });
    await desktop.call('DELETE', `/v2/team/t/${team}/leave`);
    expect((await desktop.get<{ team_list: RestTeam[] }>('/v2/team/all')).team_list).toMatchObject([{ name: '<b>Lab' }]);
    // Ana's group has passed to Ben, and as she is no longer in it, the member list is empty for
    // her.
    expect(await desktop.get(`/v2/group/${launch}`)).toMatchObject({ owner: ben, members: [] });
  });
});

it('fails requests as ordered, for real desktops only, and logs them without their tokens', async () => {
  const backend = await startTestBackend();
  const { control } = backend;
  const desktop = await TestDesktop.register(backend);
  const linked = () => desktop.call('GET', '/v2/user/linked');
  await control.switch('status', 500, { match: '/linked', times: 1 });
  // Ben's request has no real desktop behind it, so it neither uses up the single 500 nor appears
  // in the list of requests below.
  await control.request({ person: ben, method: 'GET', path: '/v2/user/linked' });
  await linked();
  await linked();
  await control.switch('token-life', 0, { times: 1 });
  await linked();
  await control.switch('offline', 'rest');
  await expect(linked()).rejects.toThrow();
  await control.reset();
  await control.switch('body', { success: false }, { match: '/linked' });
  expect((await linked()).body).toEqual({ success: false });

  // One entry for each of the five `linked` calls: the ordered 500, a normal 200, 401 for the
  // expired token, 0 for the request that got no answer while offline, and 200 with the replaced
  // body.
  expect((await control.requests('/linked')).map(({ status }) => status)).toEqual([500, 200, 401, 0, 200]);
  expect(JSON.stringify(await control.log())).not.toContain(desktop.tokens.access_token);
  expect((await fetch(`${backend.controlUrl}/log`, { headers: { origin: 'https://example.org' } })).status).toBe(403);
});

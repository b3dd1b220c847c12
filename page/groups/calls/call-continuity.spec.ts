import { TestBed } from '@angular/core/testing';
import { UserState } from '@core/state/user-state';
import { ConnectionState } from '@relay/connection/connection-state';
import { Subject } from 'rxjs';
import { BackendApi } from '@account/backend-api';
import { CallsLauncher } from '@account/sync/calls-launcher.service';
import { type CallParticipant, type CallRoomPayload, getUserInformationFromUserObject } from '@core/records';
import { ShellBridge } from '@core/shell/shell-bridge';
import { DataShareService } from '@core/state/data-share.service';
import { PayloadProcessorService } from '@relay/dispatch/payload-processor.service';
import { CallContinuity } from './call-continuity';
import { fitInto, generateVelmoraMeetingUrl, sortByGroupName } from './call-rooms';

const events$ = new Subject<unknown>();
const request = vi.fn<(call: { parameters: string }) => void>();
let requests: { resolve: (answer: { rooms: CallRoomPayload[] }) => void; reject: (error: Error) => void }[];
let continuity: CallContinuity;
let users: UserState;

const person = (id: string, more: Partial<CallParticipant> = {}): CallParticipant => ({
  user_id: id,
  link_id: id,
  user_name: id,
  serverName: id,
  avatar: '',
  user_role: 'VELM_USER',
  status: 'CONNECTED',
  ...more,
});
const room = (id: string, more: Partial<CallRoomPayload> = {}) =>
  ({ initial_room_id: id, room_type: 'group', sequence: 5, participants: [person('ben')], ...more }) as CallRoomPayload;

const shown = () =>
  continuity
    .calls()
    .map((call) => `${call.initial_room_id} ${call.meetingType}: ${call.connected.map(({ fullName }) => fullName).join()}`);
const settle = () => new Promise((resolve) => setTimeout(resolve));

beforeEach(() => {
  requests = [];
  const get = () => new Promise((resolve, reject) => requests.push({ resolve, reject }));
  TestBed.configureTestingModule({
    providers: [
      { provide: BackendApi, useValue: { get } },
      { provide: PayloadProcessorService, useValue: { callEventsPayload$: events$ } },
      { provide: ShellBridge, useValue: { isInShell: true, bridge: { send: vi.fn() } } },
      { provide: CallsLauncher, useValue: { request } },
    ],
  });
  users = TestBed.inject(UserState);
  users.setCurrentUserId('me');
  users.setCurrentUserLinkId('me');
  continuity = TestBed.inject(CallContinuity);
});

afterEach(() => localStorage.clear());

it.each<[string, Partial<CallRoomPayload>, Partial<CallRoomPayload>, boolean]>([
  ['a later one', {}, { sequence: 6 }, true],
  ['one of the same number', {}, {}, false],
  ['one without a number', {}, { sequence: undefined }, false],
  ['a later one that makes a group call a call of two', {}, { sequence: 9, room_type: 'peer-to-peer' }, false],
  ['a later one that makes a meeting a call of two', { room_type: 'go' }, { sequence: 6, room_type: 'peer-to-peer' }, true],
])('decides about an event that follows another: %s', (_, stored, event, isTaken) => {
  events$.next(room('a', stored));
  events$.next(room('a', { ...event, participants: [person('cleo')] }));
  expect(shown()).toEqual([`a ongoing: ${isTaken ? 'cleo' : 'ben'}`]);
});

it('lists own calls first, names people as they are known here, and lets no late event revive an ended call', () => {
  users.setOrUpdateUserInState('ben', getUserInformationFromUserObject({ id: 'ben', linkId: 'ben', fullName: 'Benny' }));
  events$.next(room('a', { participants: [person('ben'), person('guest', { user_role: 'WEB_USER', user_name: ' Gil ' })] }));
  events$.next(room('b', { participants: [person('me'), person('cleo', { status: 'RINGING' })] }));
  for (const broken of [null, {}, { initial_room_id: 'c', participants: [null] }]) events$.next(broken);
  expect(shown()).toEqual(['b web: me', 'a ongoing: Benny,Gil']);

  events$.next(room('b', { sequence: 7, participants: [person('me', { status: 'DISCONNECTED' })] }));
  events$.next(room('b', { sequence: 6 }));
  expect(shown()).toEqual(['a ongoing: Benny,Gil']);
});

it("replaces all by the back end's list at each connection, but keeps what happened while it was on its way", async () => {
  events$.next(room('missed its end'));
  TestBed.inject(ConnectionState).mqttConnectionStatus$.next(true);
  events$.next(room('ended meanwhile', { sequence: 1, participants: [] }));
  requests[1].resolve({ rooms: [room('ended meanwhile'), room('running')] });
  requests[0].resolve({ rooms: [room('of an older request')] });
  await settle();
  expect(shown()).toEqual(['running ongoing: ben']);

  TestBed.inject(ConnectionState).mqttConnectionStatus$.next(true);
  requests[2].reject(new Error('offline'));
  await settle();
  expect(shown()).toEqual([]);
});

it('forgets the calls of a group that the person has left, since nobody tells of their end', () => {
  for (const group of ['G1', 'G2']) events$.next(room(`in ${group}`, { group_id: group }));
  TestBed.inject(DataShareService).leftConversationIds$.next('G1');
  expect(shown()).toEqual(['in G2 ongoing: ben']);
});

it('joins with the others who are connected', () => {
  const participants = [person('me'), person('ben'), person('cleo', { status: 'DECLINED' })];
  events$.next(room('a', { call_type: 'video', web_password: 'code', participants }));
  continuity.join(continuity.calls()[0]);
  expect(JSON.parse(request.mock.lastCall![0].parameters)).toEqual({
    requestType: 2,
    payload: {
      callType: 1,
      callDirection: 2,
      participantList: [{ linkId: 'ben', id: 'ben', name: 'ben', avatarUrl: '' }],
      roomId: 'a',
      web_password: 'code',
    },
  });
});

it('keeps the calls of a group together, the group with the latest call first', () => {
  for (const [id, group, timestamp] of [
    ['C', 'G1', 200],
    ['A', 'G1', 100],
    ['D', 'G3', 300],
    ['B', 'G2', 300],
  ] as const) {
    events$.next(room(id, { group_id: group, group_name: group, timestamp }));
  }
  const groups = sortByGroupName(continuity.calls());
  expect(groups.map((calls) => calls.map((call) => call.initial_room_id).join(''))).toEqual(['B', 'D', 'AC']);
});

it('gives the last place to a number only when not everybody fits', () => {
  expect(fitInto(3, [1, 2, 3])).toEqual({ shown: [1, 2, 3], others: 0 });
  expect(fitInto(3, [1, 2, 3, 4])).toEqual({ shown: [1, 2], others: 2 });
});

it("lets neither a room's id nor its code change the meeting's address", () => {
  expect(generateVelmoraMeetingUrl(room('../x?y', { web_password: 'a&b' }))).toMatch(/\/room\/\.\.%2Fx%3Fy\?code=a%26b$/);
  expect(generateVelmoraMeetingUrl(room('a'))).toMatch(/\/room\/a$/);
});

import { TestBed } from '@angular/core/testing';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import { EventActionType, EventType, type User } from '@core/records';
import { UserState } from '@core/state/user-state';
import { testMessage } from '@db/testing/rows';
import { BehaviorSubject, Subject } from 'rxjs';
import { ConnectionState } from '../connection/connection-state';
import { MqttConnectorService } from '../connection/mqtt-connector.service';
import { PendingTasks } from '../connection/pending-tasks';
import { GroupDirectory } from '../directory';
import { InboxQueue } from '../encryption/inbox-queue';
import { EventQueue } from '../event-queue';
import { GroupDepartures } from './group-departures';

const LISTED = ['me', 'ben'];
const CURRENT = ['me', 'cleo'];

function setUp() {
  const connector = { isConnected: true };
  const isCatchingUp$ = new BehaviorSubject(false);
  const hasWaitingEvents = vi.fn(() => false);
  const tasks = { storeChanges$: new Subject<void>(), isFilling: vi.fn(() => Promise.resolve(false)) };
  const ask = vi.fn((): Promise<{ members: string[] } | null> => Promise.resolve({ members: CURRENT }));
  TestBed.configureTestingModule({
    providers: [
      { provide: MqttConnectorService, useValue: connector },
      { provide: InboxQueue, useValue: { isCatchingUp$, hasWaitingEvents } },
      { provide: PendingTasks, useValue: tasks },
      { provide: GroupDirectory, useValue: { getGroupMembersByGroupId: ask } },
    ],
  });
  TestBed.inject(UserState).setCurrentUserId('me');
  TestBed.inject(UserState).setCurrentUserLinkId('me');
  const group = TestBed.inject(ConversationListModel).addOrUpdate({ id: 'crew', type: 'group', members: LISTED });
  const left: [number, string[]][] = [];
  const write = (sequenceId: number) =>
    void TestBed.inject(GroupDepartures)
      .turnOf('crew', testMessage(sequenceId, { sequenceId }))
      .then((members) => left.push([sequenceId, members]));
  const setLine = (isConnected: boolean) => {
    connector.isConnected = isConnected;
    TestBed.inject(ConnectionState).mqttConnectionStatus$.next(isConnected);
  };
  return { group, isCatchingUp$, hasWaitingEvents, tasks, ask, left, write, setLine };
}

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

it('a message goes to those whom the list names, and asks nobody, while that is up to date', async () => {
  const { ask, left, write } = setUp();
  write(1);
  await vi.advanceTimersByTimeAsync(0);
  expect([left, ask.mock.calls]).toEqual([[[1, LISTED]], []]);
});

it.each<[string, (situation: ReturnType<typeof setUp>) => void]>([
  ['others keep messages coming without end', ({ isCatchingUp$ }) => isCatchingUp$.next(true)],
  ['an event waits behind other arrivals', ({ hasWaitingEvents }) => hasWaitingEvents.mockReturnValueOnce(true)],
  ['the event that tells of newcomers may be late', ({ tasks }) => tasks.isFilling.mockResolvedValueOnce(true)],
  ['one is out of the group and may be let in again', ({ group }) => group.removeGroupMembers('me')],
])('the back end says who gets a message while %s', async (_, begin) => {
  const situation = setUp();
  begin(situation);
  situation.write(1);
  await vi.advanceTimersByTimeAsync(0);
  situation.tasks.storeChanges$.next();
  await vi.advanceTimersByTimeAsync(0);
  expect(situation.left).toEqual([[1, CURRENT]]);
});

it('while the back end lets nobody in, a message waits for half a minute where others are in the group, and else for them', async () => {
  const { group, tasks, left, write } = setUp();
  tasks.isFilling.mockResolvedValue(true);
  write(1);
  await vi.advanceTimersByTimeAsync(29_000);
  expect(left).toEqual([]);
  await vi.advanceTimersByTimeAsync(1000);
  expect(left).toEqual([[1, LISTED]]);

  group.removeGroupMembers('ben');
  write(2);
  await vi.advanceTimersByTimeAsync(100_000);
  expect(left).toHaveLength(1);
  group.addGroupMembers(['ben']);
  await vi.advanceTimersByTimeAsync(1000);
  expect(left[1]).toEqual([2, LISTED]);
});

it('an answer counts for what was written before the question, and for no longer than the line holds', async () => {
  const { isCatchingUp$, ask, left, write, setLine } = setUp();
  const answers: ((members: string[]) => void)[] = [];
  ask.mockImplementation(() => new Promise((resolve) => answers.push((members) => resolve({ members }))));
  isCatchingUp$.next(true);
  write(2);
  await vi.advanceTimersByTimeAsync(0);
  setLine(false);
  write(1);
  answers[0](LISTED);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(left).toEqual([]);

  setLine(true);
  await vi.advanceTimersByTimeAsync(0);
  write(3);
  answers[1](LISTED);
  await vi.advanceTimersByTimeAsync(0);
  answers[2](CURRENT);
  await vi.advanceTimersByTimeAsync(0);
  expect(left).toEqual([
    [1, LISTED],
    [2, LISTED],
    [3, CURRENT],
  ]);
});

it('a line that is edited while the back end is asked still leaves before those below it', async () => {
  const { isCatchingUp$, ask, left, write } = setUp();
  isCatchingUp$.next(true);
  let answer!: (answer: { members: string[] }) => void;
  ask.mockReturnValueOnce(new Promise((resolve) => (answer = resolve)));
  for (const message of [1, 2, 3]) write(message);
  await vi.advanceTimersByTimeAsync(0);
  write(2);
  answer({ members: LISTED });
  await vi.advanceTimersByTimeAsync(0);
  expect(left).toEqual([
    [1, LISTED],
    [2, LISTED],
    [2, CURRENT],
    [3, CURRENT],
  ]);
});

it('without an answer the list counts for all that wait: once it is up to date, and in any case after half a minute', async () => {
  const { isCatchingUp$, ask, left, write } = setUp();
  ask.mockReturnValueOnce(new Promise(() => undefined)).mockResolvedValue(null);
  isCatchingUp$.next(true);
  write(1);
  await vi.advanceTimersByTimeAsync(29_000);
  write(2);
  expect(left).toEqual([]);
  await vi.advanceTimersByTimeAsync(3000);
  write(3);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(left.map(([message]) => message)).toEqual([1, 2]);
  isCatchingUp$.next(false);
  await vi.advanceTimersByTimeAsync(1000);
  expect(left).toEqual([1, 2, 3].map((message) => [message, LISTED]));
});

it('the list that counts without an answer has those who have come and gone by events that still wait for the back end', async () => {
  const { isCatchingUp$, ask, left, write } = setUp();
  ask.mockReturnValue(new Promise(() => undefined));
  isCatchingUp$.next(true);
  TestBed.inject(UserState).setOrUpdateUserInState('ben-desk', { id: 'ben-desk', linkId: 'ben' } as User);
  TestBed.inject(ConversationListModel).addOrUpdate({ id: 'crew', type: 'group', members: [...LISTED, 'ben-desk'] });
  const events = TestBed.inject(EventQueue);
  void events.run('crew', () => new Promise(() => undefined));
  const tell = (type: EventType, linkId: string, action_type?: EventActionType) => {
    const data = { group_id: 'crew', target_user_id_list: [linkId], action_type };
    void events.applyInTurn({ type, data }, 'crew', () => undefined);
  };
  tell(EventType.groupUpdated, 'cleo', EventActionType.memberAdded);
  tell(EventType.groupUpdated, 'dov', EventActionType.memberAdded);
  tell(EventType.groupMemberRemoved, 'ben');
  tell(EventType.groupMemberLeft, 'dov');
  write(1);
  await vi.advanceTimersByTimeAsync(31_000);
  expect(left).toEqual([[1, CURRENT]]);
});

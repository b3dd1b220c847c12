import { QueryType, RelayMessageType } from '@core/records';
import { ProtectedStorage } from '@core/shell/protected-storage';
import { DataShareService } from '@core/state/data-share.service';
import { TestDatabase } from '@db/testing/test-database';
import { InboxJournal } from '../encryption/inbox-journal';
import { TestBroker, type TestClient } from '../testing/test-broker';
import { TestDevice, TestPeer } from '../testing/test-device';
import { ConnectionState } from './connection-state';
import { MqttConnectorService } from './mqtt-connector.service';

describe('MqttConnectorService', () => {
  let broker: TestBroker;
  let device: TestDevice;
  let connector: MqttConnectorService;

  const topicsPublished = (client: TestClient) => client.published.map(({ topic }) => topic);

  function reconnect(client: TestClient, clientId?: 'live'): Promise<TestClient> {
    client.cut();
    vi.advanceTimersByTime(5000);
    return broker.accept(clientId);
  }

  beforeEach(async () => {
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    broker = new TestBroker();
    device = await TestDevice.registered(broker.providers);
    connector = device.get(MqttConnectorService);
    connector.init();
  });

  afterEach(() => {
    vi.useRealTimers();
    device.get(ProtectedStorage).clear();
    localStorage.clear();
  });

  it('confirms a publication only once it is written down, and has it sent again when it cannot be', async () => {
    const client = await broker.accept();
    await client.deliver('my-desk/read', { messageId: 'kept' });

    device.get(TestDatabase).failsWhen = () => true;
    const confirmed = vi.fn();
    void client.deliver('my-desk/read', { messageId: 'not kept' }).then(confirmed);
    await vi.waitUntil(() => !client.connected, 45_000);
    expect(confirmed).not.toHaveBeenCalled();

    device.restart();
    await device.get(InboxJournal).open();
    expect(device.get(InboxJournal).entries()).toMatchObject([{ topic: 'my-desk/read', text: '{"messageId":"kept"}' }]);
  });

  it('carries unconfirmed publications and changes of topics over a lost connection', async () => {
    const [statuses, subscribed] = [vi.fn(), vi.fn()];
    device.get(ConnectionState).mqttConnectionStatus$.subscribe(statuses);
    device.get(DataShareService).groupTopicSubscriptionObserver$.subscribe(subscribed);

    const outcomes = ['a', 'b'].map((topic) => connector.publishToPersistentClient(topic, {}));
    const first = await broker.accept();
    first.published[0].confirm();
    first.cut();
    outcomes.push(connector.publishToPersistentClient('c', {}));
    connector.subscribeToPersistentClient(['new/events'], true);
    connector.unsubscribeFromPersistentClientTopic(['old/events']);

    const second = await reconnect(first);
    expect(topicsPublished(second)).toEqual(['b', 'c']);
    expect([...second.topics]).toEqual([
      'me/relay/downstream',
      ...['events', 'inbox', 'read', 'delivered'].map((suffix) => `my-desk/${suffix}`),
      'new/events',
    ]);
    expect(second.droppedTopics).toEqual(['old/events']);

    second.published[0].confirm();
    connector.destroy();
    expect(await Promise.all(outcomes)).toEqual([true, true, false]);
    expect(statuses.mock.calls.flat()).toEqual([true, false, true]);
    expect(subscribed.mock.calls.flat()).toEqual([true]);
  });

  it('replaces a line that is dead when somebody comes back to the window, and keeps one that answers', async () => {
    const [dead, live] = [await broker.accept(), await broker.accept('live')];
    dead.isDead = true;
    void connector.publishToPersistentClient('a', {});
    void connector.checkLines();
    vi.advanceTimersByTime(10_000);
    expect([dead.connected, live.connected]).toEqual([false, true]);
    expect(topicsPublished(await broker.accept())).toEqual(['a']);
  });

  it('keeps a line whose answer has come while the page was too busy to hear it', async () => {
    const [line] = [await broker.accept(), await broker.accept('live')];
    line.isDead = true;
    void connector.checkLines();
    // After a long task all that was due comes first, but only once.
    vi.advanceTimersToNextTimer();
    line.answerPing();
    vi.advanceTimersByTime(10_000);
    expect(line.connected).toBe(true);
  });

  it('knows when a line on which the page has slept has brought all that came meanwhile', async () => {
    const line = await broker.accept();
    const handedOver = vi.fn();
    device.get(InboxJournal).backlog$.subscribe((end) => void end.then(handedOver));
    line.isDead = true;
    vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 60_000);
    for (const messageId of ['first', 'second', 'third']) {
      await line.deliver('my-desk/read', { messageId });
      line.answerPing();
    }
    expect(handedOver).not.toHaveBeenCalled();
    line.answerPing();
    await vi.waitFor(() => expect(handedOver).toHaveBeenCalledOnce(), 45_000);

    // What a lost line still holds comes with the next one.
    vi.mocked(Date.now).mockReturnValue(Date.now() + 60_000);
    await line.deliver('my-desk/read', { messageId: 'fourth' });
    line.cut();
    await vi.waitFor(() => expect(handedOver).toHaveBeenCalledTimes(2), 45_000);
    vi.restoreAllMocks();
  });

  it.each([
    ['checks the line when a message gets no confirmation', 'Hello', false],
    ['leaves a line alone that may still be sending a long message', 'x'.repeat(20_000), true],
  ])('%s', async (_, msg, isKept) => {
    const client = await broker.accept();
    const publish = () => connector.publishToPersistentClient('a', { msg });
    void publish();
    client.published[0].confirm();
    client.isDead = true;
    vi.advanceTimersByTime(60_000);
    expect(client.connected).toBe(true);
    void publish();
    vi.advanceTimersByTime(10_000);
    expect(client.connected).toBe(isKept);
  });

  it.each([
    ['keeps refusing the password', [4, 4, 4], [false, true]],
    ['is started anew, and refuses everybody at first', [4, undefined, 4], [false, false]],
    ['has no room', [3, 3, 3], []],
  ])('reports a relay that refuses this device, and whether it has for minutes: one that %s', async (_, answers, reports) => {
    const refusals = vi.fn();
    device.get(ConnectionState).relayRefusal$.subscribe(refusals);
    const now = vi.spyOn(performance, 'now');
    for (const [attempt, answer] of answers.entries()) {
      now.mockReturnValue(attempt * 100_000);
      await broker.refuse(answer);
      vi.advanceTimersByTime(5000);
    }
    now.mockRestore();
    expect(refusals.mock.calls.flat()).toEqual(reports);
  });

  it('gives up a publication on which the relay keeps closing the connection', async () => {
    const forbidden = connector.publishToPersistentClient('forbidden', {});
    void connector.publishToPersistentClient('innocent', {});
    let client = await broker.accept();
    for (let round = 0; round < 3; round++) client = await reconnect(client);
    expect(await forbidden).toBe(false);
    expect(topicsPublished(client)).toEqual(['innocent']);
  });

  it('asks the phone only once its answer can be heard', async () => {
    const live = await broker.accept('live');
    const query = { messageType: RelayMessageType.query, queryType: QueryType.contact, isLive: true };
    for (const messageId of ['first', 'again']) connector.publishToRelayUpstream({ ...query, messageId });
    expect(live.published).toEqual([]);

    await broker.accept();
    await vi.waitUntil(() => live.published.length, 45_000);
    expect(topicsPublished(live)).toEqual(['me/relay/live_upstream']);
  });

  it('keeps a person’s presence until the last column lets go, and holds live payloads for their listener', async () => {
    const [left, right] = [{}, {}];
    device.learn((await TestPeer.register('ben-desk', 1, 'ben')).user);
    const presenceTopics = (client: TestClient) => [...client.topics].filter((topic) => topic.startsWith('ben'));
    for (const column of [left, left, right]) connector.subscribeToOneToOneUserThreadTopics('ben', column);
    for (const column of [left, left]) connector.unSubscribeToOneToOneUserThreadTopics('ben', column);

    const live = await reconnect(await broker.accept('live'), 'live');
    expect(presenceTopics(live)).toEqual(['ben/status', 'ben-desk/status']);
    connector.unSubscribeToOneToOneUserThreadTopics('ben', right);
    expect(presenceTopics(live)).toEqual([]);

    await live.deliver('ben/status', { fromUser: 'ben' });
    const listener = vi.fn();
    connector.mqttPayload$.subscribe(listener);
    expect(listener).toHaveBeenCalledExactlyOnceWith({ topic: 'ben/status', payload: { fromUser: 'ben' } });
  });
});

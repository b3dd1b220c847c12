/*
 * Exercises the broker end to end: every test starts a back end of its own, lets a test desktop
 * talk to it over real connections, and plays the other people through `control`. Arrival is
 * asynchronous, so expectations on received messages poll with `eventually`, while refusals are
 * awaited directly. `control.switch` disturbs the broker on purpose, and the order of switch,
 * write and check is what gives each expectation its meaning.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Centrifuge } from 'centrifuge';
import { WebSocket } from 'ws';
import { type AckAggregate, type AckChannelConfig, ackChannelName, type PresencePayload } from '@core/records';
import { seeded } from '../seed/ids';
import { eventually, startTestBackend, TestDesktop } from '../testing/test-desktop';

const { ana, ben, cleo, dov, weekend, allHands, bookClub } = seeded;
const textsOf = (desktop: TestDesktop) => desktop.messages.map(({ msg }) => msg);

describe('the relay', () => {
  it('queues from the registration on, and keeps queue, sessions and history over a restart on the same ports', async () => {
    const folder = mkdtempSync(join(tmpdir(), 'velmora-backend-'));
    // Both back ends share this folder, and it is all that carries state from one to the other, so
    // it goes only when the test has finished.
    onTestFinished(() => rmSync(folder, { recursive: true }));
    const before = await startTestBackend({ folder });
    const desktop = await TestDesktop.register(before);
    await before.control.write({ from: ben, to: ana, count: 200 });
    const [picture] = await before.control.write({ from: ben, to: ana, text: 'Picture', attach: 'picture' });
    await before.stop();

    const { deployment, control } = await startTestBackend({ folder });
    expect(deployment).toEqual(before.deployment);
    // Connecting and writing run side by side, so 'After' may be routed before or after the queue
    // is sent. Either way it must come last, behind the 201 letters written earlier.
    await Promise.all([desktop.connect(), control.write({ from: ben, to: ana, text: 'After' })]);
    const expected = [...Array.from({ length: 200 }, (_, index) => `Message ${index + 1}`), 'Picture', 'After'];
    await eventually(() => expect(textsOf(desktop)).toEqual(expected));
    await eventually(async () => expect(await control.desktops()).toMatchObject([{ isOnline: true, queueLength: 0 }]));
    // The 202 are written here, 200 numbered messages plus 'Picture' and 'After'; the other 130
    // are not this test's.
    await eventually(async () => expect(await control.history({ person: ana, conversation: ben })).toHaveLength(130 + 202));
    expect((await fetch(picture.contentUrls![0])).status).toBe(200);
    expect(JSON.stringify(await control.log())).not.toContain('After');
  });

  it('sends again what a device has not confirmed, and nothing else', async () => {
    const backend = await startTestBackend();
    const desktop = await TestDesktop.signIn(backend);
    const seen = () => desktop.heard<{ n: number }>('/downstream').map(({ n }) => n);
    const send = (n: number) => desktop.publish(`${ana}/relay/downstream`, { n });
    await send(1);
    await eventually(() => expect(seen()).toEqual([1]));
    // MQTT.js confirms a message only once `handleMessage` calls its callback. This replacement
    // never does, so letter 2 arrives but stays in the mailbox. The client also stalls at that
    // message, so the promise of `send(2)` may never settle and must not be awaited.
    desktop.persistent.handleMessage = () => undefined;
    void send(2).catch(() => undefined);
    await eventually(() => expect(seen()).toEqual([1, 2]));

    await backend.control.switch('cut', 'broker');
    await desktop.connect();
    await send(3);
    // 1 was confirmed and is not repeated, 2 appears once per connection, and 3 follows the resent
    // letter.
    await eventually(() => expect(seen()).toEqual([1, 2, 2, 3]));
  });

  it('refuses foreign logins, subscriptions and publications', async () => {
    const backend = await startTestBackend();
    const { control } = backend;
    const desktop = await TestDesktop.signIn(backend);
    await expect(desktop.open(desktop.credentials.mqtt_non_persistent_client, true, 'wrong')).rejects.toThrow(/password/);
    await expect(desktop.open('somebody-else', true)).rejects.toThrow(/Identifier/);
    // `${ana}/inbox` is among them because an inbox belongs to a device's user id, and `ana` is
    // not the user id of this desktop.
    for (const topic of [
      '#',
      '+/inbox',
      `${ben}/inbox`,
      `${ana}/inbox`,
      `${ben}/relay/downstream`,
      `${bookClub}/events`,
      `${ben}/typing`,
    ]) {
      await expect(desktop.subscribe(topic), topic).rejects.toThrow();
    }

    await control.request({ person: cleo, method: 'PUT', path: `/v2/group/${allHands}`, body: { access_preset: 'restricted' } });
    const foreign = [
      `${ben}/events`,
      `${ana}/events`,
      `${ben}/relay/upstream`,
      `${bookClub}/read`,
      `${weekend}/ginbox`,
      `${allHands}/ginbox`,
    ];
    for (const topic of foreign) await desktop.publish(topic, { messageId: 'one' });
    // A plain post to this restricted group was refused just above; a thread reply passes, which
    // gives the single `false` at the end of the expected list.
    await desktop.publish(`${allHands}/ginbox`, { messageId: 'reply', threadId: 'root', groupId: allHands });
    const own = (await control.publications()).filter(({ client }) => client === desktop.userId);
    expect(own.map(({ refused }) => refused)).toEqual([...foreign.map(() => true), false]);
  });

  it('hands out the last presence, and holds, leaves unconfirmed and goes offline as ordered', async () => {
    const backend = await startTestBackend();
    const { control } = backend;
    const desktop = await TestDesktop.signIn(backend);
    await desktop.subscribe(`${ben}/status`);
    await eventually(() => expect(desktop.heard<PresencePayload>('/status')).toMatchObject([{ fromUser: ben }]));

    await control.switch('hold', true, { match: `${desktop.userId}/inbox` });
    await control.write({ from: ben, to: ana, count: 2 });
    // Not awaited yet: the confirmation waits behind the held inbox letters, and the release below
    // routes both before it confirms. The count taken at that moment is therefore 2, not 0.
    const heardBeforeConfirmation = desktop.publish(`${ana}/read`, {}).then(() => desktop.heard('/inbox').length);
    await control.switch('hold', 'reversed');
    expect(await heardBeforeConfirmation).toBe(2);
    await eventually(() => expect(textsOf(desktop)).toEqual(['Message 2', 'Message 1']));

    await control.switch('no-confirm', true, { times: 1 });
    const confirmed = vi.fn();
    // Uses the raw client, whose callback can be watched for not firing. The switch applies once,
    // so this publication is routed but unconfirmed, and the next one is confirmed normally.
    desktop.persistent.publish(`${ana}/relay/downstream`, '{}', { qos: 1 }, confirmed);
    await desktop.publish(`${ana}/relay/downstream`, {});
    await eventually(() => expect(desktop.heard('/downstream')).toHaveLength(2));
    expect(confirmed).not.toHaveBeenCalled();

    await control.switch('offline', 'broker');
    await expect(desktop.connect()).rejects.toThrow();
    await control.write({ from: ben, to: ana, text: 'Meanwhile' });
    await control.reset();
    await desktop.connect();
    await eventually(() => expect(textsOf(desktop).at(-1)).toBe('Meanwhile'));
  });

  it('counts people, not devices, and tells the members on the channel', async () => {
    const backend = await startTestBackend({ manner: 'receives' });
    const desktop = await TestDesktop.signIn(backend);
    const { acknowledgementUrl, acknowledgementToken } = (await desktop.get<AckChannelConfig>('/v2/config/')).config.centrifugo;
    const client = new Centrifuge(`${acknowledgementUrl}/connection/websocket`, {
      token: acknowledgementToken,
      websocket: WebSocket,
    });
    onTestFinished(() => client.disconnect());
    const counts: AckAggregate[] = [];
    const [own, foreign] = [weekend, bookClub].map((id) => client.newSubscription(ackChannelName(id)));
    // Listeners are attached before connecting, so that neither the refusal nor an early count is
    // missed. Centrifugo reports a denied permission as code 103.
    const refusal = new Promise((resolve) => foreign.on('unsubscribed', resolve));
    own.on('publication', ({ data }) => counts.push(data as AckAggregate));
    for (const subscription of [own, foreign]) subscription.subscribe();
    client.connect();
    await own.ready();
    expect(await refusal).toMatchObject({ code: 103 });

    const { messageId } = await desktop.write(weekend, 'Who is there?');
    await eventually(() => expect(counts).toHaveLength(4));
    expect(counts.at(-1)).toEqual({ message_id: messageId, read: 0, delivered: 3 });
    await backend.control.read({ person: dov, conversation: weekend });
    // Dov moves from one count to the other: `delivered` covers those who have the message but
    // have not read it, so 0 and 3 become 1 and 2.
    await eventually(() => expect(counts.at(-1)).toEqual({ message_id: messageId, read: 1, delivered: 2 }));
    const asked = await desktop.call('POST', '/v2/messaging/ack-count', { message_ids: [messageId, 'x'], group_id: weekend });
    expect(asked.body).toEqual({ success: [counts.at(-1), { message_id: 'x', read: 0, delivered: 0 }] });

    await desktop.call('PUT', `/v2/group/${weekend}`, { ack_enabled: true });
    const askedAgain = await desktop.call('POST', '/v2/messaging/ack-count', { message_ids: [messageId], group_id: weekend });
    // The same message answered 1 and 2 before; once the group setting has been written, its
    // counts are back at zero.
    expect(askedAgain.body).toEqual({ success: [{ message_id: messageId, read: 0, delivered: 0 }] });
  });
});

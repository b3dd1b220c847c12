import { ProtectedStorage } from '@core/shell/protected-storage';
import { DbOperationService } from '@db/db-operation.service';
import { testMessage } from '@db/testing/rows';
import { Directory } from '../directory';
import { OWN, TestDevice, TestPeer } from '../testing/test-device';
import { InboxJournal } from './inbox-journal';
import { InboxQueue } from './inbox-queue';
import { SealedRows } from './sealed-rows';
import { SignalManagerService } from './signal-manager.service';

describe('InboxQueue', () => {
  const INBOX = `${OWN.userId}/inbox`;
  let device: TestDevice;
  let ben: TestPeer;
  let handled: string[];
  let missed: object[];

  const arrive = async (payload: unknown, topic = INBOX) => device.get(InboxJournal).append(topic, JSON.stringify(await payload));
  const waitUntilHandled = (...texts: string[]) =>
    vi.waitFor(() => expect(handled).toEqual(texts), { timeout: 45_000, interval: 5 });

  async function register(id: string): Promise<TestPeer> {
    const peer = await TestPeer.register(id);
    device.learn(peer.user);
    return peer;
  }

  async function envelope(peer: TestPeer, text: string) {
    const { type, body } = await peer.encrypt(device, text);
    return { cipherType: type, msg: body, from: peer.id, sessionId: peer.deviceId, messageId: text };
  }

  async function envelopes(peer: TestPeer, ...texts: string[]) {
    const inOrder = [];
    for (const text of texts) inOrder.push(await envelope(peer, text));
    return inOrder;
  }

  function start(beforeHandling: (text: string) => unknown = () => undefined): void {
    device.get(InboxQueue).start({
      handle: async ({ payload, plaintext, decrypt }, postpone) => {
        if (decrypt || plaintext === 'held up') postpone({ conversationId: 'ben' });
        const text = plaintext ?? (await decrypt?.()) ?? (payload as { id: string }).id;
        await beforeHandling(text);
        handled.push(text);
      },
      independentIdOf: ({ plaintext }) => {
        if (plaintext === 'nested too deeply') throw new RangeError('Maximum call stack size exceeded');
        return plaintext?.startsWith('plain') ? plaintext : undefined;
      },
      missed: (payload) => Promise.resolve(void missed.push(payload)),
    });
  }

  async function waitUntilWorkedOff(heldUpCount = 0): Promise<void> {
    const isWorkedOff = () => expect(device.get(InboxJournal).entries()).toHaveLength(heldUpCount);
    await vi.waitFor(isWorkedOff, { timeout: 45_000, interval: 5 });
    await device.get(SealedRows).flush();
  }

  beforeEach(async () => {
    device = await TestDevice.registered();
    ben = await register('ben');
    handled = [];
    missed = [];
  });

  afterEach(() => {
    device.get(ProtectedStorage).clear();
    localStorage.clear();
  });

  it('loses nothing when the program ends while a message is being stored: leftovers come first, in order', async () => {
    await arrive(envelope(ben, 'one'));
    await arrive({ id: 'event' }, 'group/events');
    await arrive(envelope(ben, 'two'));
    await arrive(envelope(ben, 'three'));
    start((text) => text === 'two' && new Promise(() => undefined));
    await waitUntilHandled('one', 'event');
    // Sending writes the session too, and must not carry along the reading of "two".
    device.learn(ben.user);
    expect(await ben.decrypt(await device.get(SignalManagerService).encryptMsg('ben', 'meanwhile'))).toBe('meanwhile');

    device.restart();
    const newcomer = arrive(envelope(ben, 'four'));
    start();
    await newcomer;
    await waitUntilHandled('one', 'event', 'two', 'three', 'four');
    expect([device.get(DbOperationService).holdings().hasMissedMessages, missed]).toEqual([undefined, []]);
  });

  it('takes messages out of order, goes on past a lost one, and drops repeats, also after a restart', async () => {
    const [first, second, , fourth] = await envelopes(ben, 'first', 'second', 'lost', 'fourth');
    start();
    for (const payload of [second, fourth, second, first]) await arrive(payload);
    await waitUntilWorkedOff();

    device.restart();
    start();
    await device.get(DbOperationService).messageTable.save(testMessage(1, { messageId: 'ancient' }));
    await arrive({ ...(await envelope(await register('cleo'), 'ancient')), cipherType: 1 });
    await arrive(first);
    await waitUntilWorkedOff();
    expect(handled).toEqual(['second', 'fourth', 'first']);
    expect(missed).toEqual([]);
  });

  it('handles independent messages side by side, but lets nothing else overtake them, and no repeat in', async () => {
    const [first, second, third] = await envelopes(ben, 'plain 1', 'plain 2', 'plain 3');
    for (const payload of [first, second, first, envelope(ben, 'edit'), third]) await arrive(payload);
    start((text) => text === 'plain 1' && expect.poll(() => handled).toContain('plain 2'));
    await waitUntilWorkedOff();
    expect(handled).toEqual(['plain 2', 'plain 1', 'edit', 'plain 3']);

    await arrive(second);
    await waitUntilWorkedOff();
    expect(handled).toHaveLength(4);
  });

  it('goes on past what waits for an answer, which is lost neither by that nor by the end of the program', async () => {
    const [held, next] = await envelopes(ben, 'held up', 'next');
    for (const payload of [held, next]) await arrive(payload);
    start((text) => text === 'held up' && new Promise(() => undefined));
    await waitUntilHandled('next');
    await waitUntilWorkedOff(1);

    device.restart();
    let answer!: () => void;
    start((text) => text === 'held up' && new Promise<void>((resolve) => (answer = resolve)));
    await arrive(envelope(ben, 'last'));
    await waitUntilHandled('next', 'last');
    answer();
    await device.get(InboxQueue).idle('ben');
    expect(handled).toEqual(['next', 'last', 'held up']);
    await waitUntilWorkedOff();
  });

  it('writes down the place of what waits although what comes next takes long', async () => {
    const stored = () => device.get(DbOperationService).signalTable.getAllSignalData();
    for (const payload of await envelopes(ben, 'held up', 'next')) await arrive(payload);
    const before = await stored();
    start(() => new Promise(() => undefined));
    await expect.poll(stored).not.toEqual(before);
  });

  it('goes on past a device that must be looked up first, also one that has registered anew', async () => {
    const [cleo, benAnew] = [await TestPeer.register('cleo'), await TestPeer.register('ben')];
    let answer!: () => void;
    device.answered = new Promise((resolve) => (answer = resolve));
    for (const payload of [envelope(cleo, 'cleo 1'), envelope(benAnew, 'anew'), envelope(ben, 'ben')]) await arrive(payload);
    start();
    await waitUntilHandled('ben');

    for (const { user } of [cleo, benAnew]) device.directory.set(user.id, user);
    answer();
    await waitUntilWorkedOff();
    expect(handled.toSorted()).toEqual(['anew', 'ben', 'cleo 1']);
    expect(missed).toEqual([]);
  });

  it('still reads what waited when the program was killed, however often both sides have taken turns since', async () => {
    await arrive(envelope(ben, 'held up'));
    start((text) => text === 'held up' && new Promise(() => undefined));
    const turns = Array.from({ length: 7 }, (_, turn) => `turn ${turn}`);
    for (const [index, text] of turns.entries()) {
      await arrive(envelope(ben, text));
      await waitUntilHandled(...turns.slice(0, index + 1));
      device.learn(ben.user);
      await ben.decrypt(await device.get(SignalManagerService).encryptMsg('ben', 'answer'));
    }
    await waitUntilWorkedOff(1);

    device.restart();
    start();
    await waitUntilHandled(...turns, 'held up');
    expect(missed).toEqual([]);
  });

  it('is idle only when it has taken in what had arrived, also what was still being written down', async () => {
    const journal = device.get(InboxJournal);
    start((text) => text === 'one' && expect.poll(() => journal.entries(), { interval: 0 }).toHaveLength(2));
    for (const payload of await envelopes(ben, 'one', 'two')) void arrive(payload);
    await expect.poll(() => handled, { interval: 0 }).toContain('one');
    await device.get(InboxQueue).idle('ben');
    expect(handled).toEqual(['one', 'two']);
  });

  it('knows of an event that has arrived and waits behind something else', async () => {
    let goOn!: () => void;
    start((text) => text === 'receipt' && new Promise<void>((resolve) => (goOn = resolve)));
    await arrive({ id: 'receipt' }, 'group/delivered');
    await arrive({ id: 'event' }, 'group/events');
    expect(device.get(InboxQueue).hasWaitingEvents()).toBe(true);
    goOn();
    await waitUntilHandled('receipt', 'event');
    expect(device.get(InboxQueue).hasWaitingEvents()).toBe(false);
  });

  it('is idle whatever came later and still waits for an answer', async () => {
    const answers: (() => void)[] = [];
    start(() => new Promise<void>((resolve) => answers.push(resolve)));
    const [first, second] = await envelopes(ben, 'held up', 'held up');
    await arrive(first);
    await vi.waitFor(() => expect(answers).toHaveLength(1), { timeout: 45_000, interval: 5 });
    const idle = device.get(InboxQueue).idle('ben');
    // It has looked at what is there by the browser's next task.
    await new Promise((resolve) => setTimeout(resolve));
    await arrive(second);
    await vi.waitFor(() => expect(answers).toHaveLength(2), { timeout: 45_000, interval: 5 });
    answers[0]();
    await idle;
    expect(handled).toEqual(['held up']);
  });

  it('catches up until the phone has handed over its part, also when the line breaks meanwhile and comes back', async () => {
    start();
    const { isCatchingUp$ } = device.get(InboxQueue);
    const { backlog$ } = device.get(InboxJournal);
    let end!: () => void;
    backlog$.next(new Promise((resolve) => (end = resolve)));
    backlog$.next(Promise.resolve());
    await arrive(envelope(ben, 'since'));
    await waitUntilWorkedOff();
    expect(isCatchingUp$.value).toBe(true);
    end();
    await vi.waitFor(() => expect(isCatchingUp$.value).toBe(false), { timeout: 45_000, interval: 5 });
  });

  it('tells of the messages that fail for good, and is stopped by none', async () => {
    start((text) => text === 'unstorable' && Promise.reject(new DOMException('Not a valid key.', 'DataError')));
    await device.get(InboxJournal).append(INBOX, '{ no JSON');
    await arrive([]);
    await arrive({ cipherType: 3, from: {}, msg: 5 });
    await arrive({ ...(await envelope(ben, 'cut')), msg: 'Mw==' });
    await arrive({ ...(await envelope(ben, 'misnamed')), from: 'cleo', cipherType: 1 });
    await arrive({ ...(await envelope(ben, 'from half a character')), from: 'x\ud800' });
    await device.get(DbOperationService).messageTable.save(testMessage(1, { messageId: 'edited' }));
    await arrive(envelope(await TestPeer.register('gone'), 'edited'));
    await arrive(envelope(ben, 'unstorable'));
    await arrive(envelope(ben, 'nested too deeply'));
    await arrive(envelope(ben, 'good'));
    await waitUntilWorkedOff();
    expect(handled).toEqual(['good']);
    expect(missed).toHaveLength(7);
  });

  it('asks less and less often about what keeps failing, for which nobody waits and which is not lost', async () => {
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    onTestFinished(() => void vi.useRealTimers());
    const lookUp = vi.spyOn(device.get(Directory), 'fetchUser');
    const cleo = await TestPeer.register('cleo');
    device.isDirectoryDown = true;
    start();
    await arrive(envelope(cleo, 'unanswered'));
    await arrive(envelope(ben, 'true'));
    for (let second = 0; second < 60; second++) {
      await device.get(InboxQueue).idle('weekend');
      vi.advanceTimersByTime(1000);
    }
    expect(handled).toEqual(['true']);
    expect(lookUp.mock.calls.length).toBeGreaterThan(3);
    expect(lookUp.mock.calls.length).toBeLessThan(10);
    device.directory.set('cleo', cleo.user);
    device.isDirectoryDown = false;
    await vi.waitFor(() => (vi.runOnlyPendingTimers(), expect(handled).toEqual(['true', 'unanswered'])), {
      timeout: 45_000,
      interval: 5,
    });
  });

  it('tells nothing to the next account when signing out cuts a message off', async () => {
    start((text) => {
      device.get(SignalManagerService).removeAllSingalSession();
      handled.push(text);
      throw new Error('The database was deleted.');
    });
    void arrive(envelope(ben, 'cut off')).catch(() => undefined);
    await waitUntilHandled('cut off');
    await device.get(DbOperationService).signalTable.getAllSignalData();
    expect(missed).toEqual([]);
  });

  it('reports waiting entries as lost when the key of the table is gone', async () => {
    await arrive({ id: 'event' }, 'group/events');
    device.get(ProtectedStorage).clear();
    device.restart();
    start();
    await expect.poll(() => device.get(DbOperationService).holdings().hasMissedMessages).toBe(true);
  });
});

/*
 * Checks where messages end up when they arrive late, out of order or in batches, using real
 * AppDatabase instances over an in-memory IndexedDB. The first test lets three simulated desktops
 * exchange messages through a relay and expects one common order. The second checks when a message
 * is marked as followed by a gap, and the third compares batched with single saves. The random
 * choices come from fixed seeds, so a failing run can be repeated exactly.
 */
import { IDBFactory, IDBKeyRange } from 'fake-indexeddb';
import { type RelayJson, standsAfter } from '@core/records';
import { testMessage } from '../testing/rows';
import { AppDatabase } from './app-database';
import { saveMessages } from './message-operations';
import { type LastMessage, settlePlace } from './message-places';
import { repairOrder } from './order-repair';

/**
 * The furthest that a desktop's clock may be off, either way; the last test also uses it as its
 * step between creation times.
 */
const CLOCK_ERROR_MS = 30_000;

/** The store of a desktop that counts by itself, has a clock of its own, and is offline now and then. */
class Desktop {
  private readonly db = new AppDatabase({ indexedDB: new IDBFactory(), IDBKeyRange });
  /**
   * The message that a conversation preview would show. It is handed to each save as the last one
   * known, and has to follow every change of place.
   */
  private last?: LastMessage;
  readonly unsent: RelayJson[] = [];
  readonly inbox: RelayJson[] = [];
  isOnline = false;

  constructor(
    private readonly userId: string,
    private count: number,
    private readonly now: () => number,
  ) {}

  /** Several at once, as files are sent. */
  async write(...messageIds: string[]): Promise<void> {
    const createAt = this.now();
    for (const messageId of messageIds) {
      const message = testMessage(++this.count, { messageId, from: this.userId, createAt, modifyAt: createAt });
      // Only the stored copy is marked as on its way; the others receive the message without that
      // mark.
      await this.save({ ...message, isOnItsWay: true });
      this.unsent.push(message);
    }
  }

  async takeIn(): Promise<void> {
    for (const message of this.inbox.splice(0)) {
      // Counting goes on from the highest number seen: at 120, taking in a message numbered 200
      // makes the next own one 201, so an answer is numbered above its question.
      this.count = Math.max(this.count, message.sequenceId);
      // A line about an event is written by each desktop, when it hears of it.
      await this.save(message.from ? message : { ...message, sequenceId: this.count, createAt: this.now() });
    }
  }

  /** The relay has taken the message. */
  async settle({ messageId }: RelayJson): Promise<void> {
    // What the relay took earlier already lies in the inbox. It has to be stored before the own
    // message is settled, or that message would get its final place without regard to it.
    await this.takeIn();
    this.offer(await settlePlace(this.db, messageId));
  }

  async shown(): Promise<string[]> {
    return (await this.db.messages.orderBy('sortingId').toArray()).map(({ messageId }) => messageId);
  }

  get preview(): string | undefined {
    return this.last?.messageId;
  }

  private async save(message: RelayJson): Promise<void> {
    const [place] = await saveMessages(this.db, [{ payload: message, query: { last: this.last } }]);
    this.offer({ ...message, ...place });
  }

  private offer(row: RelayJson | undefined): void {
    // The same message is taken again even if it no longer stands after the old row, since its
    // place may just have changed.
    if (row && (!this.last || row.messageId === this.last.messageId || standsAfter(row, this.last))) this.last = row;
  }
}

it.each([6, 11, 29, 43])(
  'desktops that count and tell the time differently, and are offline now and then, show one order with no answer above its question (%i)',
  async (seed) => {
    let random = seed * 7919;
    // The product stays below 2^47, so it is exact in a number. Seed 6 starts at 47514 and first
    // gives about 0.068, which puts ana's clock some 25.9 seconds behind.
    const chance = () => (random = (random * 48_271) % 2_147_483_647) / 2_147_483_647;
    let time = 1_700_000_000_000;
    const desktops = ['ana', 'ben', 'cleo'].map((userId) => {
      const clockError = CLOCK_ERROR_MS * (2 * chance() - 1);
      // The shared time is read at each call, so the clocks advance together and each keeps its
      // own constant error.
      return new Desktop(userId, Math.floor(300 * chance()), () => time + clockError);
    });
    const relay = async (sender: Desktop) => {
      for (const message of sender.unsent.splice(0)) {
        // Every inbox is filled in the order in which the relay takes messages, and that is the
        // one order all desktops have in common.
        for (const desktop of desktops) if (desktop !== sender) desktop.inbox.push(message);
        await sender.settle(message);
      }
    };

    const sentTogether: string[][] = [];
    const seenBefore = new Map<string, string[]>();
    for (let number = 1; number <= 40; number++) {
      time += 20_000 * chance();
      // Falls on rounds 1, 9, 17, 25 and 33. Each desktop stamps its copy with its own count and
      // time in takeIn.
      if (number % 8 === 1)
        for (const { inbox } of desktops) inbox.push(testMessage(0, { messageId: `line${number}`, from: '' }));
      const author = desktops[Math.floor(3 * chance())];
      // Has to be read before the write: these are the messages that the author could be
      // answering.
      seenBefore.set(`m${number}`, await author.shown());
      const files = number % 6 === 0 ? ['a', 'b', 'c'].map((file) => `m${number}${file}`) : [];
      await author.write(`m${number}`, ...files);
      if (files.length > 0) sentTogether.push([`m${number}`, ...files]);
      for (const desktop of desktops) {
        // An online desktop stays so with a chance of 0.9, an offline one returns with 0.3, so
        // unsent messages pile up over several rounds.
        desktop.isOnline = chance() < (desktop.isOnline ? 0.9 : 0.3);
        if (desktop.isOnline) await relay(desktop);
      }
      // A loop of its own, so that a desktop also gets what those after it have relayed in this
      // round.
      for (const desktop of desktops) if (desktop.isOnline) await desktop.takeIn();
    }
    // Everybody sends before anybody takes in for the last time; in a single loop the first
    // desktop would miss what the others still held.
    for (const desktop of desktops) await relay(desktop);
    for (const desktop of desktops) await desktop.takeIn();

    const order = await desktops[0].shown();
    // 40 messages, three more files in each of the rounds 6, 12, 18, 24, 30 and 36, and 5 event
    // lines: 40 + 18 + 5.
    expect(order).toHaveLength(63);
    for (const desktop of desktops) expect([await desktop.shown(), desktop.preview]).toEqual([order, order.at(-1)]);
    for (const files of sentTogether) expect(order.filter((messageId) => files.includes(messageId))).toEqual(files);
    for (const [messageId, earlier] of seenBefore) {
      expect(earlier.filter((other) => order.indexOf(other) > order.indexOf(messageId))).toEqual([]);
    }
  },
);

const SIGN_IN = 1_700_000_000_000;
const DAY = 86_400_000;

/** "list" is the phone's list of conversations. */
it.each([
  ['held up for days', { createAt: SIGN_IN - 3 * DAY }, ['it', 'next', 'list'], true],
  ['held up for days', { createAt: SIGN_IN - 3 * DAY }, ['next', 'list', 'it'], true],
  ['edited after it was sent', { createAt: SIGN_IN - 3 * DAY, isEdited: true }, ['it', 'next', 'list'], true],
  ['the last one, and edited', { createAt: SIGN_IN - 3 * DAY, isEdited: true }, ['it', 'list', 'next'], false],
  ['written just now by a slow clock', { createAt: SIGN_IN - 20_000 }, ['it', 'next', 'list'], false],
  ['overtaken by an answer just after the sign-in', { createAt: SIGN_IN + 5_000 }, ['next', 'list', 'it'], false],
  ['held up since this device signed in', { createAt: SIGN_IN + DAY }, ['next', 'list', 'it'], false],
])('a message that is %s (%o) and comes in the order %o has lost its neighbours: %s', async (_, fields, order, isAlone) => {
  const db = new AppDatabase({ indexedDB: new IDBFactory(), IDBKeyRange });
  // Stands for the sign-in of this device, against which the creation times in the table are
  // chosen.
  await db.versions.put({ id: 'heldSince', time: SIGN_IN });
  const messages = { it: testMessage(1, fields), next: testMessage(2, { createAt: SIGN_IN + 2 * DAY }) };
  let last: LastMessage | undefined;
  for (const step of order) {
    if (step === 'list') {
      // The list brings no message here, only the repair that saving it would run, and so leaves
      // the last known message as it was.
      await repairOrder(db);
      continue;
    }
    const payload = messages[step as keyof typeof messages];
    await saveMessages(db, [{ payload, query: { last } }]);
    last = payload;
  }
  expect(!!(await db.messages.get('m001'))?.hasGapAfter).toBe(isAlone);
});

it('messages that are stored together end as if they had come one by one', async () => {
  let random = 1;
  // Starting from 1 the generator first gives 48271; among five choices that is index 1, so the
  // first message is created 30 seconds after SIGN_IN.
  const pick = <Choice>(...choices: Choice[]) => choices[(random = (random * 48_271) % 2_147_483_647) % choices.length];
  const message = (group: number) => {
    const createAt = SIGN_IN + pick(0, 1, 2, 3, 4) * CLOCK_ERROR_MS;
    // Eight messages share six possible ids, so every batch repeats at least one and has to merge
    // with a row not yet written. Numbers 4 and 5 are replies to number 0, which may never be
    // stored.
    const number = pick(0, 1, 2, 3, 4, 5);
    return testMessage(pick(1, 2, 3, 4, 5, 6, 7), {
      messageId: `m${group}.${number}`,
      from: pick('', 'ana', 'ben'),
      isOnItsWay: pick(undefined, true),
      createAt,
      modifyAt: createAt + pick(0, CLOCK_ERROR_MS),
      ...(number > 3 && { threadId: `m${group}.0` }),
    });
  };
  const [together, oneByOne] = [1, 2].map(() => new AppDatabase({ indexedDB: new IDBFactory(), IDBKeyRange }));
  for (let group = 0; group < 60; group++) {
    const saves = Array.from({ length: 8 }, () => ({
      payload: message(group),
      query: { last: pick(undefined, message(group)) },
    }));
    const places = await saveMessages(together, saves);
    for (const save of saves) {
      const [place] = await saveMessages(oneByOne, [save]);
      // Threads are told once for a whole batch, with its first message, and so cannot be compared
      // one by one; the stored threads are compared at the end.
      expect({ ...place, threads: undefined }).toEqual({ ...places.shift(), threads: undefined });
    }
  }
  // Tables are read in the order of their primary keys, so the order of writing does not matter
  // here.
  expect(await together.messages.toArray()).toEqual(await oneByOne.messages.toArray());
  expect(await together.threads.toArray()).toEqual(await oneByOne.threads.toArray());
});

/*
 * Measures the page's relay services in a browser tab, fed by a broker that runs in the test's own
 * process. Each test starts a fresh page and a sender whose session is set up in both directions,
 * then hands over batches of encrypted messages and times them until the last receipt. Depending
 * on the test, the result is set against bare decrypting and storing, against plain messages
 * without a thread, or against the heap size before.
 */
import type { RelayJson } from '@core/records';
import { startBenchBroker } from './relay/bench-broker';
import type * as InPage from './relay/in-page';
import { newDevice, nextEnvelope, OWN } from './relay/sample-messages';
import { openModule } from './support/bench-page';
import { report } from './support/figures';
import { median, timed } from './support/timing';

const WAITING = 2000;
const DEVICES = 100;
const THREADS = 45;
const ROUNDS = 9;
/**
 * Bundled next to the page module, so that the page can load them as workers.
 */
const WORKERS = ['page/db/worker/db.worker.ts', 'page/db/search/search.worker.ts'];
const NO_LONG_TASK = [{ atMost: 50 }];

async function startPage() {
  const broker = await startBenchBroker();
  const page = await openModule<typeof InPage>('bench/relay/in-page.ts', WORKERS);
  const sender = await newDevice();
  const about = { port: broker.port, key: sender.bundleUpload().identity_public_key };
  // The page needs the sender's public key before it starts, and the sender needs the bundle the
  // page gives back. Only then can it encrypt for the page.
  await sender.startSession(OWN.userId, await page.evaluate((relay, { port, key }) => relay.start(port, key), about));

  /** Gives the time from the first message's arrival to the last one's receipt. */
  async function takeIn(count: number, fields?: () => Partial<RelayJson>): Promise<number> {
    // Encrypting happens before the clock starts. `fields` is called once per letter, so each can
    // get a thread id of its own.
    const letters = Array.from({ length: count }, () => ({
      topic: `${OWN.userId}/inbox`,
      payload: JSON.stringify(nextEnvelope(sender, fields?.())),
    }));
    return timed(() => broker.deliver(letters));
  }
  return { page, takeIn };
}

test('waiting messages are taken in at little more than their bare cost, and one message reaches many devices at once', async () => {
  const { page, takeIn } = await startPage();
  await takeIn(100);

  // Half the count, because it runs once before and once after the intake. The two times of 1000
  // messages add up to the bare cost of 2000, and a drift in the machine's speed falls on both
  // sides of the measurement.
  const measureBare = () => page.evaluate((relay, count) => relay.measureBareIntake(count), WAITING / 2);
  const bareBefore = await measureBare();
  // The handle keeps the returned function in the page; calling it later ends the watch and gives
  // the hold.
  const endWatch = await page.evaluateHandle((relay) => relay.watchHolds());
  const cost = await takeIn(WAITING);
  const hold = await endWatch.evaluate((end) => end());
  const bare = bareBefore + (await measureBare());
  report('2,000 waiting messages', [
    { name: 'taken in', cost, bare, goals: [{ rule: '1.6 × bare', atMost: 1.6 * bare }] },
    { name: "longest hold of the page's thread", cost: hold, goals: NO_LONG_TASK },
  ]);

  const { opening, usual, hold: sendingHold } = await page.evaluate((relay, count) => relay.measureFanOut(count), DEVICES);
  report('One message to 100 devices', [
    { name: 'first copy leaves', cost: usual.first, goals: [{ atMost: 50 }] },
    { name: 'last copy leaves', cost: usual.last, goals: [{ atMost: 1000 }] },
    { name: 'first copy, with 100 sessions to start', cost: opening.first },
    { name: 'last copy, with 100 sessions to start', cost: opening.last },
    { name: "longest hold of the page's thread", cost: sendingHold, goals: NO_LONG_TASK },
  ]);
});

test('new threads come in nearly as fast as messages', async () => {
  const { takeIn } = await startPage();
  const [times, bareTimes]: number[][] = [[], []];
  for (let round = 0; round < ROUNDS; round++) {
    // Both kinds take turns within a round, with 45 messages each, so that a slow spell of the
    // machine touches both.
    bareTimes.push(await takeIn(THREADS));
    times.push(await takeIn(THREADS, () => ({ messageThreadId: crypto.randomUUID(), threadTitle: 'The lake' })));
  }
  const bare = median(bareTimes);
  report(`${THREADS} new threads (bare: as many messages)`, [
    { name: 'taken in', cost: median(times), bare, goals: [{ rule: '3 × bare', atMost: 3 * bare }] },
  ]);
});

test('taking in 20,000 messages leaves nothing behind in memory', async () => {
  const { page, takeIn } = await startPage();
  async function heapAfter(rounds: number): Promise<number> {
    // Only the figure after the last round is kept. Two rounds make 4000 messages for the first
    // reading, and ten more make the 20,000 between the readings.
    let bytes = 0;
    for (let round = 0; round < rounds; round++) {
      await takeIn(WAITING);
      bytes = await page.evaluate((relay) => relay.heapWithAllRead());
    }
    return bytes / 2 ** 20;
  }

  // The first rounds fill the caches, which have a limit.
  const [before, after] = [await heapAfter(2), await heapAfter(10)];
  process.stdout.write(
    `\nMemory after a collection: ${before.toFixed(1)} MB, and after 20,000 more messages ${after.toFixed(1)} MB\n`,
  );
  expect(after - before, 'growth in MB').toBeLessThan(1);
});

/*
 * Compares what incoming messages cost in a large account and in a small one, both driven in the
 * same run. Messages go from Ben to Ana through the backend's control. A round then either reads
 * the longest gap between timer ticks in the page or times how long the relay's queue takes to
 * empty. The small account's medians are the bare figures from which the goals are computed, so
 * the limits move with the speed of the machine.
 */
import type { Page } from 'playwright-core';
import {
  conversationsArrived,
  seeded,
  type SignedIn,
  signIn,
  startDesktop,
  startSignedIn,
  startTestBackend,
} from '../e2e/support/signed-in';
import { report } from './support/figures';
import { median, timed } from './support/timing';

const CONVERSATIONS = 3500;
const SIGN_IN_MS = 600_000;
const AT_ONCE = 300;
const ROUNDS = 15;

test('a message costs the same in an account of 3,500 conversations as in one of ten', async () => {
  const [large, small] = [await startLargeAccount(), await startSignedIn()];
  // What a sign-in does in the background is over, and neither account has anything left to learn.
  for (const { desktop } of [large, small]) await desktop.restart();
  // An unmeasured batch for both, so that the first measured round is not also the first intake
  // after the restart.
  for (const account of [large, small]) await takeIn(account);

  const [holds, bareHolds, times, bareTimes]: number[][] = [[], [], [], []];
  for (let round = 0; round < ROUNDS; round++) {
    holds.push(await holdOfOneMessage(large, `Round ${round}.`));
    bareHolds.push(await holdOfOneMessage(small, `Round ${round}.`));
  }
  for (let round = 0; round < ROUNDS; round++) {
    times.push(await takeIn(large));
    bareTimes.push(await takeIn(small));
  }
  // Of 15 rounds the median is the eighth smallest. A bare hold of 20 ms allows the large account
  // 30 ms, and a bare time of 900 ms allows it 1000 ms.
  const [bareHold, bareTime] = [median(bareHolds), median(bareTimes)];
  report('3,500 conversations (bare: ten)', [
    {
      name: "longest hold of the page's thread for one message",
      cost: median(holds),
      bare: bareHold,
      goals: [{ rule: '1.5 × bare', atMost: 1.5 * bareHold }],
    },
    {
      name: `${AT_ONCE} messages at once`,
      cost: median(times),
      bare: bareTime,
      goals: [{ rule: 'nine tenths as fast', atMost: bareTime / 0.9 }],
    },
  ]);
});

async function startLargeAccount(): Promise<Omit<SignedIn, 'page'>> {
  const backend = await startTestBackend();
  await backend.control.fill({ conversations: CONVERSATIONS });
  const desktop = await startDesktop(backend);
  desktop.page.setDefaultTimeout(SIGN_IN_MS);
  await signIn(desktop);
  await conversationsArrived(desktop.page);
  return { backend, desktop };
}

/** Until the list shows the message and the page has nothing left to do. */
async function holdOfOneMessage({ backend, desktop: { page } }: Omit<SignedIn, 'page'>, text: string): Promise<number> {
  // The watch has to run before the message is written, or a hold at its arrival could be missed.
  // The text differs from round to round, because an earlier round's message would end the watch
  // at once.
  const watch = await watchHolds(page, text);
  await backend.control.write({ from: seeded.ben, to: seeded.ana, text });
  return watch.evaluate(({ longest }) => longest);
}

function watchHolds(page: Page, text: string) {
  // The promise travels inside an object: returned bare, it would be awaited here, before the
  // message is even sent.
  return page.evaluateHandle((text) => {
    const isShown = () => !!document.querySelector('convo-list')?.textContent?.includes(text);
    const longest = new Promise<number>((resolve) => {
      let [longest, last] = [0, performance.now()];
      const timer = setInterval(() => {
        longest = Math.max(longest, performance.now() - last);
        last = performance.now();
      }, 1);
      const end = () => {
        clearInterval(timer);
        resolve(longest);
      };
      // Looks once a frame until the text is in the list, then lets the idle callback end the
      // watch, so work that follows the display still counts.
      const look = () => (isShown() ? requestIdleCallback(end) : requestAnimationFrame(look));
      look();
    });
    return { longest };
  }, text);
}

/** The relay lets go of all at once, and counts until the last one is confirmed. */
async function takeIn({ backend: { control } }: Omit<SignedIn, 'page'>): Promise<number> {
  // Messages pile up while the hold is on, so writing all 300 stays outside the measured time.
  await control.switch('hold', true);
  await control.write({ from: seeded.ben, to: seeded.ana, count: AT_ONCE });
  await control.switch('hold', 'in-order');
  const isTakenIn = async () => (await control.desktops())[0].queueLength === 0;
  return timed(() => vi.waitUntil(isTakenIn, { timeout: 120_000, interval: 2 }));
}

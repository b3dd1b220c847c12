/*
 * Times two kinds of start: the desktop program with a large and a small account, and the back end
 * as a bare process. Both tests repeat their starts over several rounds, running the compared
 * cases in turns, and report medians. Accounts are filled and signed in once beforehand, so the
 * desktop rounds measure only later starts.
 */
import { spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import type { Backend } from '../backend/server';
import type { Program } from '../e2e/support/program';
import { seeded, startSignedIn } from '../e2e/support/signed-in';
import { report } from './support/figures';
import { median } from './support/timing';

interface StartTimes {
  fromLaunch: number;
  fromPage: number;
}

const LARGE = { contacts: 2000, chats: 200, groups: 300, teams: 5 };
const MEMBERS_PER_GROUP = 8;
const ROUNDS = 5;
const USABLE_WITHIN_MS = 3000;

test('a large account is usable within three seconds of its second start', async () => {
  const large = await startSignedIn({ prepare: enlarge });
  const small = await startSignedIn();
  // Both programs must be down before the rounds begin, as each round launches them itself.
  await Promise.all([large.desktop.stop(), small.desktop.stop()]);

  const rounds: Record<'large' | 'small', StartTimes>[] = [];
  // One after the other, so that the two programs don't compete for the processor while they
  // start.
  for (let round = 0; round < ROUNDS; round++)
    rounds.push({ large: await start(large.desktop), small: await start(small.desktop) });

  const figure = (moment: keyof StartTimes) => ({
    cost: median(rounds.map(({ large }) => large[moment])),
    bare: median(rounds.map(({ small }) => small[moment])),
  });
  report('2,000 contacts, 300 groups, 5 teams (bare: the small account)', [
    { name: 'start to usable list', ...figure('fromLaunch'), goals: [{ atMost: USABLE_WITHIN_MS }] },
    { name: 'of that, in the page', ...figure('fromPage') },
  ]);
});

test('the back end listens within a second of its launch', async () => {
  const [first, later, bare]: number[][] = [[], [], []];
  for (let round = 0; round < ROUNDS; round++) {
    // A new folder each round makes the first start meet an empty one; the second start then finds
    // what the first left there.
    const folder = await mkdtemp(join(tmpdir(), 'velmora-bench-'));
    onTestFinished(() => rm(folder, { recursive: true, force: true }));
    first.push(await timeToFirstLine(['dist/backend/main.js'], folder));
    later.push(await timeToFirstLine(['dist/backend/main.js'], folder));
    // Node prints 1 and ends, which gives the cost of starting the process and getting a first
    // line out of it.
    bare.push(await timeToFirstLine(['--print', '1'], folder));
  }
  const goals = [{ atMost: 1000 }];
  report('The back end as a process (bare: Node alone)', [
    { name: 'first start, in an empty folder', cost: median(first), bare: median(bare), goals },
    { name: 'a later start', cost: median(later), bare: median(bare), goals },
  ]);
});

/** The back end says its first line when it listens. */
async function timeToFirstLine(nodeArguments: string[], folder: string): Promise<number> {
  const start = performance.now();
  const child = spawn(process.execPath, nodeArguments, { env: { ...process.env, VELMORA_BACKEND_DATA: folder } });
  // Listening begins before the race, so that a process that ends early is noticed and the close
  // after the kill is not missed.
  const ended = once(child, 'close');
  await Promise.race([once(child.stdout, 'data'), ended.then(() => Promise.reject(new Error('It ended without a word')))]);
  const time = performance.now() - start;
  child.kill();
  // The process must be gone before the next one starts in the same folder.
  await ended;
  return time;
}

async function enlarge({ control }: Backend): Promise<void> {
  const { conversationIds: people } = await control.fill({
    conversations: LARGE.contacts,
    messages: LARGE.chats,
    teams: LARGE.teams,
  });
  const post = (path: string, body: object) => control.request({ person: seeded.ana, method: 'POST', path, body });
  // Groups take overlapping slices of eight people: group 0 has those at 0 to 7, group 1 those at
  // 1 to 8. Each group is created before its members are added to it.
  for (let number = 0; number < LARGE.groups; number++) {
    const id = randomUUID();
    await post('/v2/group/', {
      group_id: id,
      group_admin: seeded.ana,
      group_name: `Group ${number}`,
      photo: '',
      group_category: 'small',
    });
    await post(`/v2/group/add-group-member/${id}`, { members: people.slice(number, number + MEMBERS_PER_GROUP) });
  }
}

/** Until the chat page is painted. Nobody attaches to it before, which would hold it up by a tenth of a second. */
async function start(desktop: Program): Promise<StartTimes> {
  const launchedAt = Date.now();
  desktop.launch();
  // A fixed wait instead of a check, since looking in earlier would disturb the start. The
  // buffered observer still delivers the paints that happened meanwhile.
  await setTimeout(USABLE_WITHIN_MS);
  const page = await desktop.attach();
  const { origin, fromPage } = await page.evaluate(async () => {
    const paints = await new Promise<PerformanceEntry[]>((resolve) =>
      new PerformanceObserver((list) => resolve(list.getEntries())).observe({ type: 'largest-contentful-paint', buffered: true }),
    );
    // Paints outside the chat page, such as those of an earlier screen, don't count.
    const ofChatPage = paints.filter((paint) => (paint as LargestContentfulPaint).element?.closest('app-velmora'));
    return { origin: performance.timeOrigin, fromPage: ofChatPage[0].startTime };
  });
  await desktop.stop();
  // The page's time origin is on the same epoch scale as `Date.now()`. Launched at 1000, with the
  // origin at 1400 and the paint 900 after it, the start took 1300 ms, of which 900 in the page.
  return { fromLaunch: origin + fromPage - launchedAt, fromPage };
}

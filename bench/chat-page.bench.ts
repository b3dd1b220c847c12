/*
 * Measures the chat page in a real browser: what closed columns leave in memory, how many frames
 * resizing loses, and how long opening takes. The tests share one signed-in page whose
 * conversations are filled beforehand. The latter two also measure a bare case, so that the cost
 * of the page itself stands apart from that of the browser and the machine.
 */
import type { Page } from 'playwright-core';
import { chooseInListMenu, resizeWindow } from '../e2e/support/chat-page';
import { Column } from '../e2e/support/column';
import { seeded, shareSignedIn } from '../e2e/support/signed-in';
import { timeBareOpening, timeOpening, watchFrames } from './chat-page/in-page';
import { report } from './support/figures';
import { median } from './support/timing';

const CONVERSATIONS = [seeded.ben, seeded.cleo, seeded.design, seeded.weekend];
const PAGE_SIZE = 25;
/**
 * About 16.7 ms, for a display of 60 frames a second.
 */
const FRAME_MS = 1000 / 60;
/** Four columns fit from the first width to the last. */
const WIDTHS = Array.from({ length: 60 }, (_, step) => 2000 + step * 8);

const shared = shareSignedIn({ backend: { manner: 'receives' } });

beforeAll(async () => {
  await resizeWindow(shared.page, WIDTHS[0]);
  for (const to of CONVERSATIONS) {
    // Fills a whole page of messages in each conversation, which the later waits and counts rely
    // on.
    await shared.backend.control.write({ from: seeded.ana, to, text: 'A line of **ordinary** length, number', count: PAGE_SIZE });
  }
});

test('conversations that were opened and closed in the split view leave nothing behind', async () => {
  const { page } = shared;
  const browser = await page.context().newCDPSession(page);
  async function countNodes(openings: number): Promise<number> {
    for (let opening = 0; opening < openings; opening++) {
      // Goes round the four conversations, so 40 openings show each of them ten times.
      const column = await Column.open(page, CONVERSATIONS[opening % CONVERSATIONS.length]);
      await column.root.getByRole('button', { name: 'Close conversation column' }).click();
      await column.root.waitFor({ state: 'detached' });
    }
    // Collects first, so that only nodes something still holds are counted.
    await browser.send('HeapProfiler.collectGarbage');
    return (await browser.send('Memory.getDOMCounters')).nodes;
  }

  // The first ones fill what the page keeps for all later ones.
  const [before, after] = [await countNodes(40), await countNodes(100)];
  process.stdout.write(`\nNodes after 40 conversations: ${before}, and after 100 more: ${after}\n`);
  // Over 100 openings this allows fewer than ten nodes for each on average.
  expect(after - before, 'growth').toBeLessThan(1000);
});

test('resizing the window keeps its frames', async () => {
  const { page } = shared;
  // Waits for the 25th row, so that resizing starts with full columns.
  for (const id of CONVERSATIONS) await (await Column.open(page, id)).rows.nth(PAGE_SIZE - 1).waitFor();
  const withColumns = await resizeAndWatch(page);
  await chooseInListMenu(page, 'Change to default layout');
  const empty = await resizeAndWatch(page);
  report('Resizing with four columns (bare: with none)', [
    {
      name: `lost in ${withColumns.dropped} dropped frames of ${withColumns.due}`,
      cost: withColumns.dropped * FRAME_MS,
      bare: empty.dropped * FRAME_MS,
    },
    { name: 'longest frame', cost: withColumns.longest, bare: empty.longest },
  ]);
});

test('a stored conversation opens at once', async () => {
  const { page } = shared;
  await resizeWindow(page, 1100, 759);
  await page.getByRole('button', { name: 'Switch to default layout' }).click();
  // Where the pointer of someone is who clicks there; over the column it would wake a message's buttons.
  await page.locator('app-sidebar').hover();
  const [costs, bareCosts]: number[][] = [[], []];
  for (let round = 0; round < 20; round++) {
    const conversation = { id: CONVERSATIONS[round % CONVERSATIONS.length], count: PAGE_SIZE };
    // Both kinds alternate within a round, so a machine that slows down along the way affects them
    // alike.
    costs.push(await page.evaluate(timeOpening, conversation));
    bareCosts.push(await page.evaluate(timeBareOpening, conversation));
  }
  const bare = median(bareCosts);
  // With a bare median of 30 ms the second goal is 60 ms, while the first stays at 100.
  const goals = [{ atMost: 100 }, { rule: '2 × bare', atMost: 2 * bare }];
  report('Opening', [{ name: `from click to ${PAGE_SIZE} drawn messages`, cost: median(costs), bare, goals }]);
});

async function resizeAndWatch(page: Page): Promise<{ dropped: number; due: number; longest: number }> {
  // Back to the first width before watching, so that the jump from the last one is not counted.
  await resizeWindow(page, WIDTHS[0]);
  const watch = await page.evaluateHandle(watchFrames);
  // Sixty widths in steps of 8, from 2000 to 2472 pixels.
  for (const width of WIDTHS) await page.setViewportSize({ width, height: 900 });
  const gaps = await watch.evaluate((frames) => frames.stop());
  // A gap of 50 ms spans three frames, of which one was drawn and two were dropped. A gap shorter
  // than a frame still counts as one, so the dropped ones cannot fall below zero.
  const due = gaps.reduce((sum, gap) => sum + Math.max(1, Math.round(gap / FRAME_MS)), 0);
  return { dropped: due - gaps.length, due, longest: Math.max(...gaps) };
}

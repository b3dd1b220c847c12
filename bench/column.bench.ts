import type { Page } from 'playwright-core';
import { Column } from '../e2e/support/column';
import { chatPageOpen, seeded, startSignedIn } from '../e2e/support/signed-in';
import { report } from './support/figures';
import { median } from './support/timing';

const [SHORT, LONG] = [1000, 20_000];
const BATCH = 1000;
const PAGES = 30;

test('a conversation of 20,000 messages opens and scrolls like a short one', async () => {
  const { backend, desktop } = await startSignedIn({ backend: { manner: 'receives' } });
  const { control } = backend;
  for (const [to, total] of [
    [seeded.cleo, SHORT],
    [seeded.allHands, LONG],
  ] as const) {
    for (let written = 0; written < total; written += BATCH) {
      await control.write({ from: seeded.ana, to, text: `Line ${written / BATCH + 1} of`, count: BATCH });
      await vi.waitUntil(async () => (await control.desktops())[0].queueLength === 0, { timeout: 120_000 });
    }
    const preview = `Line ${total / BATCH} of ${BATCH}`;
    await desktop.page.locator(`[id="convo_${to}"]`).getByText(preview).first().waitFor({ timeout: 300_000 });
  }
  const page = await desktop.restart();
  await chatPageOpen(page);

  const first = await timeOpening(page, seeded.allHands);
  const [short, long]: number[][] = [[], []];
  for (let round = 0; round < 7; round++) {
    short.push(await timeOpening(page, seeded.cleo));
    long.push(await timeOpening(page, seeded.allHands));
  }
  const [shortScroll, longScroll] = [await timeScrolling(page, seeded.cleo), await timeScrolling(page, seeded.allHands)];

  report('20,000 messages in a column (bare: 1,000)', [
    { name: 'click to drawn conversation, first after the start', cost: first, goals: [{ atMost: 1000 }] },
    { name: 'click to drawn conversation', cost: median(long), bare: median(short), goals: [{ atMost: 1000 }] },
    { name: 'an older page, from scroll to drawn', cost: longScroll.page, bare: shortScroll.page },
    {
      name: "longest hold of the page's thread while scrolling",
      cost: longScroll.hold,
      bare: shortScroll.hold,
      goals: [{ atMost: 50 }],
    },
  ]);
});

/** Up to the frame that shows the messages. The column is closed again, so that every opening makes a new one. */
async function timeOpening(page: Page, conversationId: string): Promise<number> {
  const time = await page
    .locator(`[id="convo_${conversationId}"]`)
    .first()
    .evaluate(async (row: HTMLElement) => {
      const start = performance.now();
      row.click();
      while (!document.querySelector('chat-thread .vm-bubble')) await new Promise(requestAnimationFrame);
      await new Promise((resolve) => setTimeout(resolve));
      return performance.now() - start;
    });
  await close(new Column(page, conversationId));
  return time;
}

async function timeScrolling(page: Page, conversationId: string): Promise<{ page: number; hold: number }> {
  const column = await Column.open(page, conversationId);
  const { times, hold } = await column.list.evaluate(async (list, pages) => {
    let [hold, lastBeat] = [0, performance.now()];
    const beat = setInterval(() => {
      hold = Math.max(hold, performance.now() - lastBeat);
      lastBeat = performance.now();
    }, 1);
    const oldest = () => list.querySelector('app-message-list-row');
    const times: number[] = [];
    while (times.length < pages) {
      const [before, start] = [oldest(), performance.now()];
      list.scrollTop = 0;
      while (oldest() === before) await new Promise(requestAnimationFrame);
      times.push(performance.now() - start);
    }
    clearInterval(beat);
    return { times, hold };
  }, PAGES);
  await close(column);
  return { page: median(times), hold };
}

async function close(column: Column): Promise<void> {
  await column.root.getByRole('button', { name: 'Close conversation column' }).click();
  await column.root.waitFor({ state: 'detached' });
}

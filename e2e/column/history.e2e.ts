import type { Locator } from 'playwright-core';
import { Column } from '../support/column';
import { seeded, shareSignedIn } from '../support/signed-in';

const COUNT = 400;
const shared = shareSignedIn({ prepare: ({ control }) => control.addHistory({ conversation: seeded.dov, count: COUNT }) });

/**
 * Scrolls by a step in every frame until the text is in the window and the end is reached. Reports the messages in the
 * order in which they came into the window, and whatever a reader would have noticed on the way.
 */
function scrollUntil(list: Locator, step: number, lastText: string) {
  return list.evaluate(
    async (list, { step, lastText }) => {
      const [seen, faults] = [new Set<string>(), new Set<string>()];
      for (let frame = 0; frame < 2000; frame++) {
        const bubbles = [...list.querySelectorAll('.vm-text__line')];
        const texts = bubbles.map((bubble) => bubble.textContent.trim());
        const numbers = texts.map((text) => Number(text.split(' ')[1]));
        if (numbers.some((number, index) => number !== numbers[0] + index)) faults.add(`broken: ${numbers.join()}`);
        if (numbers.length >= 100) faults.add('unbounded');
        for (const text of step < 0 ? texts.reverse() : texts) seen.add(text);

        const from = list.scrollTop;
        list.scrollTop += step;
        if (list.scrollTop === from && seen.has(lastText)) break;
        const watched = bubbles.find((bubble) => bubble.getBoundingClientRect().top > list.getBoundingClientRect().top)!;
        const { top } = watched.getBoundingClientRect();
        await new Promise(requestAnimationFrame);
        const shift = watched.getBoundingClientRect().top - top;
        if (Math.abs(shift) > 1) faults.add(`${watched.textContent} jumped by ${shift}`);
      }
      return { seen: [...seen], faults: [...faults] };
    },
    { step, lastText },
  );
}

test("the phone's history comes in order to its end, and scrolls to the top and back without jump, gap or double", async () => {
  const all = Array.from({ length: COUNT }, (_, index) => `History ${index + 1}`);
  const column = await Column.open(shared.page, seeded.dov);
  while (!(await column.hasReachedBeginning())) {
    await column.fetchFromPhone();
    await column.scrollTo('top');
  }
  expect((await column.texts()).slice(0, 30)).toEqual(all.slice(0, 30));

  await column.latestButton.click();
  await expect.poll(async () => (await column.texts()).at(-1)).toBe(all.at(-1));
  await column.latestButton.waitFor({ state: 'detached' });

  expect(await scrollUntil(column.list, -330, all[0])).toEqual({ seen: all.toReversed(), faults: [] });
  expect(await scrollUntil(column.list, 330, all[COUNT - 1])).toEqual({ seen: all, faults: [] });
  expect(await shared.desktop.pageErrors()).toEqual([]);
}, 240_000);

test('with the phone off the wait ends by itself, and asking again brings the history', async () => {
  const { control } = shared.backend;
  const column = await Column.open(shared.page, seeded.design);
  await control.switch('phone', 'silent');
  await column.phoneButton.click();
  await column.root.getByText('Connecting to your phone...').waitFor();
  await column.phoneButton.waitFor();
  expect(await column.texts()).toEqual([]);

  await control.reset();
  await column.fetchFromPhone();
  expect((await column.texts()).at(-1)).toBe('Then in they go.');
  await expect.poll(() => column.hasReachedBeginning()).toBe(true);
});

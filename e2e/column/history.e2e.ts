import type { Locator } from 'playwright-core';
import { MessageContentType, type RelayJson } from '@core/records';
import { quoting } from '../../backend/device/drafts';
import { Column } from '../support/column';
import { send } from '../support/composer';
import { seeded, shareSignedIn } from '../support/signed-in';

const COUNT = 400;
const DAY = 86_400_000;
const shared = shareSignedIn({
  backend: { manner: 'receives' },
  prepare: ({ control }) => control.addHistory({ conversation: seeded.dov, count: COUNT }),
});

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

test("the phone's history comes whole, also where a message can't be read at first, and scrolls without jump, gap or double", async () => {
  const all = Array.from({ length: COUNT }, (_, index) => `History ${index + 1}`);
  const column = await Column.open(shared.page, seeded.dov);
  await shared.backend.control.switch('phone', 'broken-item', { times: 1 });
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
});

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

/** The ids of the conversation's main line, as the phone has them. */
async function mainLine(conversation: string): Promise<string[]> {
  const history = await shared.backend.control.history({ person: seeded.ana, conversation });
  return history
    .filter(({ contentType, threadId }) => contentType !== MessageContentType.reaction && !threadId)
    .map(({ messageId }) => messageId);
}

test('an own deletion and the lines of a block do not stand between the person and the phone', async () => {
  const { control } = shared.backend;
  const column = await Column.open(shared.page, seeded.cleo);
  await send(column.root, 'Oops');
  await column.row('Oops').getByText('Oops').click({ button: 'right' });
  await shared.page.getByRole('menuitem', { name: 'Delete' }).click();
  await shared.page.getByRole('button', { name: 'Yes' }).click();
  await column.row('Message was deleted').waitFor();
  for (const blocked of [true, false]) {
    const path = `/v2/userpref/user/${seeded.cleo}`;
    await control.request({ person: seeded.ana, method: 'POST', path, body: { prefs: { blocked } } });
    await column.root.getByText(`You ${blocked ? '' : 'un'}blocked`).waitFor();
  }
  const standing = await column.messageIds();

  await column.fetchFromPhone();
  expect(await column.messageIds()).toEqual([...(await mainLine(seeded.cleo)), ...standing]);
});

test('a quote and an unread mark lead to messages that only the phone has', async () => {
  const { control } = shared.backend;
  const { ana, ben, weekend, allHands, launch } = seeded;
  const onPhone = async (conversation: string) =>
    (await control.history({ person: ana, conversation })).find(
      ({ from, contentType }) => from !== ana && contentType === MessageContentType.text,
    )!;
  const [quoted, marked] = [await onPhone(weekend), await onPhone(allHands)];

  await control.write({ from: ben, to: weekend, fields: quoting(quoted, 'That was it') });
  let column = await Column.open(shared.page, weekend);
  await column.row('That was it').getByText(quoted.msg).click();
  await expect.poll(column.idsOnScreen).toContain(quoted.messageId);

  await control.markUnread({ person: ana, messageId: marked.messageId });
  const count = shared.page.locator(`[id="unread_${allHands}"]`);
  await count.getByText('1').waitFor();
  column = await Column.open(shared.page, allHands);
  await expect.poll(column.idsOnScreen).toContain(marked.messageId);
  await count.waitFor({ state: 'detached' });

  column = await Column.open(shared.page, launch);
  const { messageId } = await onPhone(launch);
  await control.markUnread({ person: ana, messageId });
  await column.latestButton.getByText('1 New message').click();
  await expect.poll(column.idsOnScreen).toContain(messageId);
  await shared.page.locator(`[id="unread_${launch}"]`).waitFor({ state: 'detached' });
});

test('an old message that is edited hides none, and the column goes to it with all that lies between', async () => {
  const { control } = shared.backend;
  const { ana, ben } = seeded;
  const isOldText = ({ from, threadId, createAt, contentType }: RelayJson) =>
    from === ben && !threadId && contentType === MessageContentType.text && createAt < Date.now() - 5 * DAY;
  const { messageId } = (await control.history({ person: ana, conversation: ben })).findLast(isOldText)!;
  await control.edit({ person: ben, messageId, text: 'Changed long after' });
  await control.write({ from: ben, to: ana, text: 'Written now' });
  await shared.page.locator(`[id="unread_${ben}"]`).getByText('2').waitFor();

  const column = await Column.open(shared.page, ben);
  await column.row('Changed long after').waitFor();
  const line = await mainLine(ben);
  const expectUnbroken = async () => {
    const ids = await column.messageIds();
    expect(ids).toEqual(line.slice(line.indexOf(ids[0])).slice(0, ids.length));
  };
  await expectUnbroken();
  await column.latestButton.click();
  await column.row('Written now').waitFor();
  await expectUnbroken();
});

import type { Page } from 'playwright-core';
import { cellOf, chooseInListMenu, resizeWindow, shownColumns } from '../support/chat-page';
import { Column } from '../support/column';
import { editorOf, write } from '../support/composer';
import { seeded, shareSignedIn } from '../support/signed-in';

const { ana, ben, cleo, design, weekend } = seeded;
const shared = shareSignedIn({ backend: { manner: 'receives' } });
let page: Page;

const expectColumns = (...ids: string[]) => expect.poll(() => shownColumns(page)).toEqual(ids);
const press = (id: string, button: string) => cellOf(page, id).getByRole('button', { name: button }).click();
const isDimmed = (id: string) => cellOf(page, id).locator('.active-indicator').isVisible();

async function open(...ids: string[]): Promise<void> {
  for (const id of ids) await Column.open(page, id);
}

/** Sidebar and columns fill the window's width, less the page's margin. */
async function expectRowToFit(width: number): Promise<void> {
  const rightEdge = () =>
    page
      .locator('app-conversation-cell')
      .last()
      .evaluate((cell) => cell.getBoundingClientRect().right);
  await expect.poll(rightEdge).toBeCloseTo(width - 4, 0);
}

beforeEach(async () => {
  page = shared.page;
  await resizeWindow(page, 1920);
  await chooseInListMenu(page, 'Change to default layout');
  await page.getByRole('button', { name: 'Switch to split view' }).click();
});

afterEach(async () => expect(await shared.desktop.pageErrors()).toEqual([]));

test('three chats stand side by side, make room in order, and keep their drafts in a narrower window', async () => {
  await open(ben);
  await write(cellOf(page, ben), 'For Ben');
  await press(ben, 'Freeze column');
  await open(cleo, design);
  await expectColumns(design, cleo, ben);
  await expectRowToFit(1920);

  await open(cleo);
  await expect.poll(() => cellOf(page, cleo).getAttribute('class')).toContain('border-transition');
  await expectColumns(design, cleo, ben);

  await open(weekend);
  await expectColumns(weekend, design, ben);
  await write(cellOf(page, weekend), 'For the weekend');

  await resizeWindow(page, 1200);
  await expectColumns(weekend, design);
  await expectRowToFit(1200);
  await resizeWindow(page, 1920);
  await open(ben);
  await expectRowToFit(1920);
  await expect.poll(() => editorOf(page).allInnerTexts()).toEqual(['For Ben', 'For the weekend', expect.stringMatching(/^\s*$/)]);
});

test('a column keeps its place while others open, close and take the whole area', async () => {
  await shared.backend.control.write({ from: ana, to: design, text: 'Point', count: 25 });
  const column = await Column.open(page, design);
  await column.row('Point 25').waitFor();
  await column.list.evaluate((list) => list.scrollBy(0, -200));
  await expect.poll(() => column.latestButton.isVisible()).toBe(true);
  const place = await column.idsOnScreen();

  await open(cleo, weekend);
  await press(weekend, 'Focus Column');
  await expectColumns(weekend);
  await page.keyboard.press('Escape');
  await expectColumns(weekend, cleo, design);
  expect(await isDimmed(weekend)).toBe(false);

  await press(weekend, 'Focus Column');
  await expectColumns(weekend);
  await page.mouse.click(20, 400);
  await expectColumns(weekend, cleo, design);

  await press(weekend, 'Close conversation column');
  await expectColumns(cleo, design);
  expect(await column.idsOnScreen()).toEqual(place);
});

test('a dimmed column counts up to "99+", and a click makes it the active one', async () => {
  await open(ben, cleo);
  const badge = page.locator(`#unread_indicator_${ben}`);
  await shared.backend.control.write({ from: ben, to: ana, count: 7 });
  await expect.poll(() => badge.innerText()).toBe('7');
  await shared.backend.control.write({ from: ben, to: ana, count: 143 });
  await expect.poll(() => badge.innerText()).toBe('99+');

  await cellOf(page, ben).click();
  await expect.poll(() => Promise.all([ben, cleo].map(isDimmed))).toEqual([false, true]);
});

test('the keyboard alone leads to the list, into a column, through a message, back and out', async () => {
  const focused = (selector: string) => page.locator(`${selector}:focus`);
  await vi.waitUntil(
    async () => {
      await page.keyboard.press('Shift+Tab');
      return (await focused('app-convo-row').count()) > 0;
    },
    { timeout: 20_000 },
  );
  await page.keyboard.press('ArrowDown');
  const id = (await focused('app-convo-row').getAttribute('id'))!.replace('convo_', '');
  await page.keyboard.press('Enter');
  await focused('[role="textbox"]').waitFor();

  await page.keyboard.press('Control+A');
  await page.keyboard.type('By keys alone');
  await page.keyboard.press('Enter');
  await new Column(page, id).row('By keys alone').waitFor();

  await page.keyboard.press('Escape');
  await focused(`#convo_${id}`).waitFor();
  expect(await isDimmed(id)).toBe(true);

  await page.keyboard.press('Enter');
  await focused('[role="textbox"]').waitFor();
  await page.keyboard.press('Control+w');
  await expectColumns();
  await focused(`#convo_${id}`).waitFor();
});

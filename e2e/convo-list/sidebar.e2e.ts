/*
 * Drives the conversation sidebar in a running page, largely by keyboard, and checks what it shows
 * against messages written through a test backend. One signed-in session serves the tests up to
 * and including the reload; the last test starts its own, with a longer list. The shared tests
 * depend on their order, because the chat begun with Dov and the call left running in Design are
 * what the reload test looks for. After each test the shared page must have reported no errors.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Locator } from 'playwright-core';
import { freePort, installStubs } from '../../tools/launcher/stubs.mjs';
import { barriersIn } from '../support/accessibility';
import { Column } from '../support/column';
import { editorOf, send } from '../support/composer';
import { Sidebar } from '../support/sidebar';
import { seeded, shareSignedIn, startSignedIn } from '../support/signed-in';

const { ana, ben, cleo, dov, design, weekend } = seeded;
/**
 * Made before the session is described, because the folder's path is handed to the program in its
 * environment. afterAll removes it.
 */
const stubs = installStubs(mkdtempSync(join(tmpdir(), 'velmora-stubs-')));
const velmoraCallPort = await freePort();
/**
 * The failure is limited to one matching request, so a later attempt to reach the calls program
 * can get through.
 */
const shared = shareSignedIn({
  program: { env: { VELMORA_RESOURCES: stubs }, deployment: { velmoraCallPort } },
  // The calls program fails to start with the page, so the first call has to start it and wait for it.
  prepare: ({ control }) => control.switch('status', 500, { match: 'api-access-key', times: 1 }),
});

let sidebar: Sidebar;
beforeEach(() => void (sidebar = new Sidebar(shared.page)));
afterEach(async () => expect(await shared.desktop.pageErrors()).toEqual([]));
afterAll(() => rmSync(stubs, { recursive: true }));

const focused = () => shared.page.locator(':focus');
const dialog = () => shared.page.getByRole('dialog');

/**
 * Each key is awaited before the next is sent, which keeps their order. What a key brings about is
 * not awaited, so callers wait for a focus or a row themselves.
 */
async function press(...keys: string[]): Promise<void> {
  for (const key of keys) await shared.page.keyboard.press(key);
}

test('the search finds people, groups and messages, and a hit opens its conversation at the message', async () => {
  const { page, backend } = shared;
  // The wanted message lies between 40 older and 80 newer ones, so a column that merely opened at
  // its end would not show it.
  await backend.control.write({ from: cleo, to: ana, count: 40 });
  const [wanted] = await backend.control.write({ from: cleo, to: ana, text: 'The **heron** is back' });
  await backend.control.write({ from: cleo, to: ana, count: 80 });
  // Batches are numbered and the row shows the latest message, so a text ending in 80 means that
  // the last batch has arrived in full.
  await sidebar.row(cleo).getByText(/ 80$/).waitFor();

  await sidebar.search('lindq');
  await expect.poll(sidebar.results).toEqual(['Group Contacts', 'Dov Lindqvist']);
  await sidebar.search('weeke');
  await expect.poll(async () => (await sidebar.results()).slice(0, 2)).toEqual(['Chats', 'Weekend']);

  await sidebar.box.fill('hero');
  await sidebar.panel.getByText('The heron is back').waitFor();
  expect(await barriersIn(page)).toEqual([]);
  await press('ArrowDown', 'Enter');
  const column = await new Column(page, cleo).landed();
  await expect.poll(column.idsOnScreen).toContain(wanted.messageId);

  // Out of the column to the hit, out of the search to the row, and up from the rows into the box.
  await editorOf(column.root).and(focused()).waitFor();
  await press('Escape');
  await sidebar.panel.getByRole('button').and(focused()).waitFor();
  await press('Escape');
  await sidebar.row(cleo).and(focused()).waitFor();
  expect(await sidebar.box.inputValue()).toBe('');
  // Ten is not a count of the rows above Cleo. Presses left over once the box is reached must
  // leave the focus there.
  await press(...Array<string>(10).fill('ArrowUp'));
  await sidebar.box.and(focused()).waitFor();
  await press('Escape');
  await sidebar.root.locator('app-convo-row:focus').waitFor();

  // Tab passes through the empty box, into the list.
  await sidebar.box.focus();
  // Attached asks for presence in the DOM, not for anything visible. Without this wait Tab could
  // come before the panel exists, and would not show that the focus gets past it.
  await sidebar.panel.waitFor({ state: 'attached' });
  await press('Tab');
  await sidebar.root.locator('#convo-list-content :focus').waitFor();
});

test('a conversation that is shown twice is marked twice, and no id is', async () => {
  const toggles = sidebar.root.locator('.vm-row__link--repeats');
  for (const toggle of await toggles.all()) await toggle.click();
  await sidebar.row(cleo).click();
  await sidebar.root.locator('app-convo-row.is-repeat.is-selected').first().waitFor();

  const ids = await sidebar.root.locator('[id]').evaluateAll((elements) => elements.map(({ id }) => id));
  // A Set drops duplicates, so the ids a, b, a would be compared with a, b and fail.
  expect(ids).toEqual([...new Set(ids)]);
  // A second click on each toggle folds the list back for the tests that follow on the same page.
  for (const toggle of await toggles.all()) await toggle.click();
});

test('by keys alone a chat is hidden, found among the hidden ones, and brought back', async () => {
  // Serves both directions: hiding takes the row out of the main list, bringing back takes it out
  // of the hidden one, so its removal is the sign of success either way. Arrows pressed before a
  // menu item has the focus would miss the menu; from the first item, two of them reach the third.
  const chooseThirdInMenu = async (...opening: string[]) => {
    await press(...opening);
    await shared.page.getByRole('menuitem').and(focused()).waitFor();
    await press('ArrowDown', 'ArrowDown', 'Enter');
    await sidebar.row(weekend).waitFor({ state: 'detached' });
  };
  await sidebar.row(weekend).focus();
  await chooseThirdInMenu('Tab', 'Enter');
  await sidebar.root.locator('app-convo-row').and(focused()).waitFor();
  const hiddenChats = sidebar.root.getByRole('button', { name: 'Hidden Chats' }).and(focused());
  // Each poll presses ArrowUp once and then looks, so the climb stops as soon as the entry has the
  // focus, however many rows lie in between.
  await expect.poll(() => press('ArrowUp').then(() => hiddenChats.count()), { interval: 10 }).toBe(1);
  await press('Enter');
  await sidebar.root.getByRole('heading', { name: 'Hidden Chats' }).waitFor();
  await sidebar.row(weekend).and(focused()).waitFor();
  await chooseThirdInMenu('Shift+F10');
  await sidebar.root.getByText('No hidden chats').waitFor();
  await press('Escape');
  await sidebar.row(weekend).and(focused()).waitFor();
});

test('Ctrl+K leads by keys alone to a contact, and to a stranger found by number, who gets a first message', async () => {
  const { page, backend } = shared;
  const field = dialog().getByRole('searchbox');
  await press('Control+k');
  await field.and(focused()).waitFor();
  const names = () => dialog().locator('.vm-row__name').allInnerTexts();
  await expect.poll(names).toEqual(['Ana Ruiz (You)', 'Cleo Marsh', 'Ben Ode']);
  // The letters follow an ArrowDown, so typing must still narrow the list after the arrows have
  // been used.
  await press('ArrowDown', 'b', 'e', 'n', 'Enter');
  await editorOf(new Column(page, ben).root).and(focused()).waitFor();

  await press('Control+k');
  await field.and(focused()).waitFor();
  await press('ArrowDown', 'ArrowDown', 'Enter');
  const number = dialog().getByLabel('Phone number');
  await number.and(focused()).waitFor();
  // Pasted into a busy page, with Enter so close behind that nothing is drawn in between.
  await number.evaluate((field) => {
    // Blocks the page's main thread for 200 ms inside the first input event, so nothing can be
    // drawn meanwhile. The listener is gone after that one event, and the second number is filled
    // in without delay.
    const beBusy = () => {
      for (const end = Date.now() + 200; Date.now() < end;);
    };
    field.addEventListener('input', beBusy, { once: true });
  });
  // Sent together, because awaiting the text first would hold Enter back until the busy loop had
  // ended.
  await Promise.all([page.keyboard.insertText('(202) 555-0199'), press('Enter')]);
  await dialog().getByText('No User Found').waitFor();
  await number.fill('(202) 555-0104');
  await press('Enter');
  // The number is shown masked: of 1 202 555 0104 the first three digits, 120, and the last three,
  // 104, remain.
  await dialog().getByText('+120 *** ** ** 104').waitFor();
  await press('ArrowDown', 'Enter');

  const column = await new Column(page, dov).landed();
  // Opening the chat adds no row yet; the row comes with the first message. count() does not wait,
  // so this check has to follow landed().
  expect(await sidebar.row(dov).count()).toBe(0);
  await send(column.root, 'Hello, stranger');
  // Read as Dov, so a match proves that the message reached the other side and is not merely drawn
  // on Ana's page.
  const history = () => backend.control.history({ person: dov, conversation: ana });
  await expect.poll(history).toContainEqual(expect.objectContaining({ msg: 'Hello, stranger' }));
  await sidebar.row(dov).getByText('Dov Lindqvist').waitFor();
});

test('a call that comes in shows in the list, is joined through the calls program, and goes when it ends', async () => {
  const { page, desktop } = shared;
  const column = await Column.open(page, ben);
  // The messages themselves steer the call: this word brings it in, and "hang up" below ends it.
  await send(column.root, 'call');
  await sidebar.root.getByRole('button', { name: '1 Call, 1 connected' }).click();
  await dialog().getByRole('button', { name: 'Open in browser' }).click();
  await desktop.opened(/\/room\/[\w-]+\?code=./);
  await dialog().getByRole('button', { name: 'Join Call' }).click();
  await dialog().getByRole('button', { name: 'Continue' }).waitFor();

  await shared.backend.control.write({ from: ana, to: ben, text: 'hang up' });
  await dialog().waitFor({ state: 'detached' });
  await expect.poll(() => page.locator('app-call-indicator').count()).toBe(0);
});

test("the header calls chosen members of a group, and the call shows on that group's row alone", async () => {
  const column = await Column.open(shared.page, design);
  await column.root.getByRole('button', { name: 'Start a Call' }).click();
  await dialog().getByRole('option', { name: 'Cleo Marsh' }).click();
  await dialog().getByRole('button', { name: 'Call 1 person' }).click();

  await sidebar.row(design).locator('app-call-indicator button').click();
  await dialog().getByRole('heading', { name: 'Design' }).waitFor();
  await dialog().getByRole('button', { name: 'Continue' }).waitFor();
  // count() reads the page at once, so a zero means something here because the call has already
  // shown on Design's row.
  expect(await sidebar.row(weekend).locator('app-call-indicator').count()).toBe(0);
});

test('the new chat and the running call are there again after a reload', async () => {
  await shared.page.reload();
  await sidebar.row(dov).getByText('Dov Lindqvist').waitFor();
  await sidebar.row(design).locator('app-call-indicator').waitFor();
});

test('of a long list only a stretch is drawn, and the arrows and the wheel reach all of it', async () => {
  const { page } = await startSignedIn({ prepare: (backend) => backend.control.fill({ conversations: 120 }) });
  const list = page.locator('#convo-list-content');
  const rows = list.locator('app-convo-row');
  // Probes the centre of the row: one at x 0, y 100, 300 wide and 66 high is tested at 150, 133.
  // Outside the window elementFromPoint gives null and contains(null) is false, so a row that is
  // drawn but scrolled away or covered does not count.
  const isInView = (row: Locator) =>
    row.evaluate((element) => {
      const { x, y, width, height } = element.getBoundingClientRect();
      return element.contains(document.elementFromPoint(x + width / 2, y + height / 2));
    });
  const scrollTo = (top: number) => list.evaluate((list, top) => list.scrollTo(0, top), top);
  // At 66 pixels a row, 120 conversations take 7920. The scroll height must exceed that with fewer
  // than 60 rows in the DOM, so the undrawn ones have to take up room as well.
  await expect.poll(() => list.evaluate(({ scrollHeight }) => scrollHeight)).toBeGreaterThan(120 * 66);
  expect(await rows.count()).toBeLessThan(60);

  // With the teams folded the last row is not the last item, so it is moved, with the focus, when its neighbours are drawn.
  const teams = list.getByRole('button', { name: /^TEAMS/ });
  // The browser cuts a target past the end to the largest possible offset. Scrolling again with
  // each poll follows the end if the height changes while rows are drawn.
  await expect.poll(() => scrollTo(200 * 66).then(() => teams.isVisible())).toBe(true);
  await teams.click();
  await expect.poll(() => teams.getAttribute('aria-expanded')).toBe('false');
  await scrollTo(0);
  await teams.waitFor({ state: 'detached' });

  // One ArrowUp must bring back the undrawn end of the list and put the focus on a row there. A
  // position beyond 100 * 66 = 6600 shows that the list moved with it.
  await page.keyboard.press('ArrowUp');
  await teams.waitFor({ state: 'attached' });
  await expect.poll(() => isInView(rows.and(page.locator(':focus')))).toBe(true);
  expect(await list.evaluate(({ scrollTop }) => scrollTop)).toBeGreaterThan(100 * 66);

  await scrollTo(60 * 66);
  await expect.poll(async () => Promise.all((await rows.all()).map(isInView))).toContain(true);

  // The list goes to the row of a chat that is opened by its name, and back to the top with it when somebody writes there.
  await scrollTo(0);
  await page.getByRole('button', { name: 'New chat' }).click();
  await page.keyboard.type('Cleo');
  await page.getByRole('dialog').getByText('Cleo Marsh').click();
  const row = new Sidebar(page).row(cleo);
  await expect.poll(() => isInView(row)).toBe(true);
  // The list must stand more than one row from the top here, so that the zero awaited after the
  // message shows a real move.
  expect(await list.evaluate(({ scrollTop }) => scrollTop)).toBeGreaterThan(66);
  await send(new Column(page, cleo).root, 'Who is in?');
  await expect.poll(() => list.evaluate(({ scrollTop }) => scrollTop)).toBe(0);
  expect(await isInView(row)).toBe(true);
});

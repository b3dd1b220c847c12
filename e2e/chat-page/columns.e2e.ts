import type { Locator, Page } from 'playwright-core';
import { projectPath } from '../../backend/project';
import { acknowledged } from '../incoming/screen';
import { barriersIn } from '../support/accessibility';
import { cellOf, chooseInListMenu, resizeWindow, shownCells, shownColumns } from '../support/chat-page';
import { Column } from '../support/column';
import { editorOf, write } from '../support/composer';
import { rememberClass } from '../support/moments';
import { Sidebar } from '../support/sidebar';
import { seeded, shareSignedIn } from '../support/signed-in';
import { Thread } from '../support/thread';

const { allHands, ana, ben, cleo, design, dov, launch, weekend } = seeded;
const shared = shareSignedIn({ backend: { manner: 'receives' } });
let page: Page;

const expectColumns = (...ids: string[]) => expect.poll(() => shownColumns(page)).toEqual(ids);
const expectCells = (...kinds: string[]) => expect.poll(() => shownCells(page)).toEqual(kinds);
const hasKeyboard = (selector: string) => page.locator(`${selector}:focus-within`).waitFor();
const press = (id: string, button: string) => cellOf(page, id).getByRole('button', { name: button }).click();
const isDimmed = (id: string) => cellOf(page, id).locator('.active-indicator').isVisible();

async function open(...ids: string[]): Promise<void> {
  for (const id of ids) await Column.open(page, id);
}

/** Sidebar and columns fill the window's width, less the page's margin. */
async function expectRowToFit(width: number): Promise<void> {
  const rightEdge = () =>
    page
      .locator('#app-grid > .app-column:visible')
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

  await rememberClass(page, 'border-transition');
  await open(cleo);
  await cellOf(page, cleo).and(page.locator('.had-border-transition')).waitFor();
  await expectColumns(design, cleo, ben);

  await open(weekend);
  await expectColumns(weekend, cleo, ben);
  await write(cellOf(page, weekend), 'For the weekend');

  await resizeWindow(page, 1200);
  await expectColumns(weekend, cleo);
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

test('a dimmed column counts up to "99+", and a click or a dropped file makes it the active one', async () => {
  await open(ben, cleo);
  const badge = page.locator(`#unread_indicator_${ben}`);
  await shared.backend.control.write({ from: ben, to: ana, count: 7 });
  await expect.poll(() => badge.innerText()).toBe('7');
  await shared.backend.control.write({ from: ben, to: ana, count: 143 });
  await expect.poll(() => badge.innerText()).toBe('99+');

  await cellOf(page, ben).click();
  await expect.poll(() => Promise.all([ben, cleo].map(isDimmed))).toEqual([false, true]);

  const [{ x, y }, browser] = [(await cellOf(page, cleo).boundingBox())!, await page.context().newCDPSession(page)];
  const drag = { x: x + 100, y: y + 300, data: { items: [], files: [projectPath('README.md')], dragOperationsMask: 1 } };
  // The first move finds the veil.
  for (const type of ['dragEnter', 'dragOver', 'dragOver', 'drop'] as const)
    await browser.send('Input.dispatchDragEvent', { type, ...drag });
  await cellOf(page, cleo).getByRole('button', { name: 'Remove', exact: true }).click();
  await expect.poll(() => Promise.all([ben, cleo].map(isDimmed))).toEqual([true, false]);
});

test('the keyboard alone leads to the list, into a column, through a message, back and out', async () => {
  const focused = (selector: string) => page.locator(`${selector}:focus`);
  await vi.waitUntil(
    async () => {
      await page.keyboard.press('Shift+Tab');
      return (await focused('app-convo-row').count()) > 0;
    },
    { timeout: 90_000 },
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

test('Tab passes through each part of a column, of whose messages it takes one, and arrow keys lead to the others', async () => {
  await shared.backend.control.write({ from: ana, to: weekend, text: 'Line', count: 3 });
  await open(weekend, cleo);
  const column = new Column(page, weekend);
  await column.row('Line 3').waitFor();
  const focused = (role: 'button' | 'article' | 'textbox', name: string) =>
    column.root.getByRole(role, { name }).and(page.locator(':focus'));
  const pressUntil = (key: string, stop: Locator) =>
    vi.waitUntil(() => page.keyboard.press(key).then(() => stop.isVisible()), { timeout: 90_000, interval: 1 });

  await editorOf(cellOf(page, cleo)).click();
  await pressUntil('Tab', focused('button', 'Menu'));
  await pressUntil('Tab', focused('article', 'You Line 3'));
  await page.keyboard.press('ArrowUp');
  await focused('article', 'You Line 2').waitFor();
  await page.keyboard.press('Tab');
  await column.root.getByRole('checkbox').and(page.locator(':focus')).waitFor();
  await pressUntil('Tab', focused('button', 'More actions'));
  await page.keyboard.press('Tab');
  await focused('textbox', 'Type a message').waitFor();
  await page.keyboard.press('Shift+Tab');
  await focused('article', 'You Line 2').waitFor();
  expect(await barriersIn(page)).toEqual([]);

  await shared.backend.control.write({ from: ana, to: weekend, text: 'More', count: 40 });
  await column.row('More 40').waitFor();
  await column.scrollTo('top');
  await editorOf(column.root).click();
  await pressUntil('Shift+Tab', column.root.getByRole('article').and(page.locator(':focus')));
  expect(await column.list.evaluate(({ scrollTop }) => scrollTop)).toBeLessThan(100);
});

test('"Send Message" takes the column that it came from, unless that is frozen', async () => {
  for (const from of [cleo, ben]) await shared.backend.control.write({ from, to: design, text: `Written by ${from}` });
  const column = await Column.open(page, design);
  const sendMessageTo = async (id: string, name: string) => {
    await column.row(`Written by ${id}`).getByText(name).click();
    await page.getByRole('menuitem', { name: 'Send Message', exact: true }).click();
  };
  await press(design, 'Freeze column');
  await sendMessageTo(ben, 'Ben Ode');
  await expectColumns(ben, design);
  await open(design);
  await press(design, 'Frozen column');
  await sendMessageTo(cleo, 'Cleo Marsh');
  await expectColumns(ben, cleo);
});

test.each(['', ', with a menu open'])(
  'a row that is pressed opens its chat, also when another row or a banner is to move it before the release%s',
  async (menu) => {
    const sidebar = new Sidebar(page);
    const write = async (to: string, text: string) => {
      await shared.backend.control.write({ from: ana, to, text });
      await sidebar.row(to).getByText(text).waitFor();
    };
    await write(design, `Moves to the top${menu}`);
    await page.context().setOffline(true);
    await page.getByText('Computer not connected').waitFor();
    if (menu) await page.locator('#convo_list_menu_button').click();
    await sidebar.row(design).hover({ force: true });
    await page.mouse.down();
    await page.context().setOffline(false);
    await write(weekend, `Would push it down${menu}`);
    await page.mouse.up();
    await expectColumns(design);
  },
);

describe('when a column closes, the keyboard', () => {
  test('goes to its neighbour if the person closed it, and that one is in use at once', async () => {
    await open(ben, design, cleo);
    await press(cleo, 'Close conversation column');
    await hasKeyboard(`chat-thread[data-conversation-id="${design}"]`);
    expect(await Promise.all([design, ben].map(isDimmed))).toEqual([false, true]);
    await page.keyboard.press('Control+w');
    await hasKeyboard(`chat-thread[data-conversation-id="${ben}"]`);
    await page.keyboard.press('Control+w');
    await expectColumns();
    await hasKeyboard('app-convo-row');
  });

  const deleteDov = () => shared.backend.control.deleteConversation({ person: ana, conversation: dov });
  const begin = (column: Locator) => write(column, 'See you ');
  const pressIn = (column: Locator, name: string | RegExp) => column.getByRole('button', { name }).first().click();
  test.each<[string, string[], () => Promise<unknown>, (column: Locator) => Promise<unknown>]>([
    ['beside another', [cleo, allHands], () => shared.backend.control.deleteGroup({ group: allHands }), begin],
    ['alone', [dov], deleteDov, begin],
    ['when it had just been opened', [cleo, dov], deleteDov, (column) => editorOf(column).and(page.locator(':focus')).waitFor()],
    ['after a click among its messages', [cleo, dov], deleteDov, (column) => column.locator('.vm-text__line').last().click()],
    ['after a press that led nowhere', [cleo, dov], deleteDov, (column) => pressIn(column, /^(Unm|M)ute conversation/)],
    ['while its menu is open', [cleo, dov], deleteDov, (column) => pressIn(column, 'Menu')],
  ])('takes the rest of a sentence nowhere if its chat was deleted, %s', async (_, ids, deleteLast, prepare) => {
    const staying = ids.slice(0, -1);
    await shared.backend.control.write({ from: dov, to: ana });
    await open(...ids);
    await prepare(cellOf(page, ids.at(-1)!));
    await deleteLast();
    await expectColumns(...staying);
    await page.keyboard.type('tomorrow');
    await page.keyboard.press('Enter');
    await page.keyboard.type('Or on Friday');

    if (staying.length > 0) {
      expect(await isDimmed(cleo)).toBe(false);
      await editorOf(page).click();
      await page.keyboard.type('Dear Cleo');
      await expect.poll(() => editorOf(page).innerText()).toBe('Dear Cleo');
      expect(await new Column(page, cleo).texts()).not.toContain('tomorrow');
      await editorOf(page).fill('');
    } else {
      await page.keyboard.press('Escape');
      await page.keyboard.press('ArrowDown');
      await hasKeyboard('app-convo-row');
      expect(await shownColumns(page)).toEqual([]);
    }
  });
});

describe('side cells', () => {
  const openInformation = (column: Column) => column.root.locator('app-column-header .subject').click();

  async function openProfile(row: Locator, name: string): Promise<void> {
    await row.getByText(name).click();
    await page.getByRole('menuitem', { name: 'Profile', exact: true }).click();
    await hasKeyboard('app-contact-info');
  }

  test('a conversation behind its panel keeps its place and its draft, and reads nothing', async () => {
    const { backend } = shared;
    await backend.control.write({ from: ana, to: launch, text: 'Step', count: 25 });
    const column = await Column.open(page, launch);
    await column.row('Step 25').waitFor();
    await write(column.root, 'Half a thought');
    await column.list.evaluate((list) => list.scrollBy(0, -200));
    await column.latestButton.waitFor();
    const place = await column.idsOnScreen();
    await openInformation(column);
    await hasKeyboard('thread-info');
    await expectCells('information');
    await page.keyboard.press('Escape');
    await hasKeyboard('app-conversation-cell');
    expect([await column.idsOnScreen(), await editorOf(column.root).innerText()]).toEqual([place, 'Half a thought']);

    await column.latestButton.click();
    await column.latestButton.waitFor({ state: 'hidden' });
    await openInformation(column);
    await hasKeyboard('thread-info');
    const [{ messageId }] = await backend.control.write({ from: ben, to: launch, text: 'Behind the panel' });
    await column.row('Behind the panel').waitFor({ state: 'attached' });
    await open(cleo);
    await expectCells('conversation', 'information (dimmed)');
    await expect.poll(() => page.locator(`[id="unread_indicator_${launch}"]`).innerText()).toBe('1');
    await page.locator('app-information-cell').click();
    await hasKeyboard('thread-info');
    expect(await acknowledged(backend, 'read')).not.toContain(messageId);
    await page.keyboard.press('Escape');
    await expect.poll(() => acknowledged(backend, 'read')).toContain(messageId);
  });

  test('they make room, follow focus mode and the keyboard, and give way to the landing with the last chat', async () => {
    const { backend } = shared;
    const [{ messageId: threadId }] = await backend.control.write({ from: ben, to: weekend, text: 'Which boat?' });
    await backend.control.write({ from: cleo, to: weekend, threadId, text: 'The red one' });
    await open(ben, weekend);
    await press(weekend, 'Thread List');
    await page.locator('app-thread-list').getByRole('button', { name: 'Reply' }).click();
    await page.getByRole('button', { name: 'Dock thread to conversation columns' }).click();
    await expectCells('docked-thread', 'thread-list (dimmed)', 'conversation (dimmed)');

    const docked = new Thread(page, 'column');
    await docked.button('Focus Column').click();
    await openProfile(docked.row('The red one'), 'Cleo Marsh');
    await expectCells('information');
    await page.keyboard.press('Escape');
    await expectCells('docked-thread (dimmed)', 'information', 'conversation (dimmed)');
    await page.keyboard.press('Escape');
    await hasKeyboard('app-conversation-cell');

    await page.locator('#all_threads_entry').press('Enter');
    await hasKeyboard('app-thread-list');
    await expectCells('thread-list', 'docked-thread (dimmed)', 'conversation (dimmed)');
    await expectColumns(weekend, weekend);
    await expectRowToFit(1920);
    await page.keyboard.press('Escape');
    await hasKeyboard('app-convo-row');
    await page.locator('#all_threads_entry').press('Enter');
    await hasKeyboard('app-thread-list');
    await page.keyboard.press('Control+w');
    await hasKeyboard('app-docked-thread-cell');
    await expectCells('docked-thread', 'conversation (dimmed)');

    await page.locator('#all_threads_entry').click();
    await expectCells('thread-list', 'docked-thread (dimmed)', 'conversation (dimmed)');
    await backend.control.deleteGroup({ group: weekend });
    await page.locator('app-landing-multi-velm').waitFor();
  });

  test('in the default layout a panel stands beside its conversation in a wide window, and goes with its subject', async () => {
    await page.getByRole('button', { name: 'Switch to default layout' }).click();
    await shared.backend.control.write({ from: cleo, to: design, text: 'It is me' });
    const column = await Column.open(page, design);
    await openProfile(column.row('It is me'), 'Cleo Marsh');
    await expectCells('information');
    await resizeWindow(page, 1400);
    await expectCells('conversation', 'information');
    await expectRowToFit(1400);
    await resizeWindow(page, 900);
    await expectCells('information');
    await expectRowToFit(900);
    await hasKeyboard('thread-info');

    await shared.backend.control.deleteConversation({ person: ana, conversation: cleo });
    await expectCells('conversation');
    await page.locator('#all_threads_entry').click();
    await expectCells('thread-list');
    await page.locator('app-thread-list').getByRole('button', { name: 'Close All Threads column' }).click();
    await page.getByRole('button', { name: 'Switch to split view' }).click();
  });
});

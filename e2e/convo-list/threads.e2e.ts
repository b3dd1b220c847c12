/*
 * Checks threads from the sidebar rows and their counts, through the thread list of one
 * conversation, to the filtered list of all threads. Messages are written as Cleo or Ben through
 * the test backend and watched on Ana's page; a task that Ana ticks off is looked up in Ben's
 * copy. The tests share one session and depend on their order: the first leaves Weekend open,
 * which the second finds again at its end, and the threads and the pin they leave behind count in
 * the third.
 */
import type { Locator } from 'playwright-core';
import { contentOf } from '@core/records';
import { dayAfter, note } from '../../backend/device/drafts';
import { clickLastNotification, notifications, watchNotifications } from '../incoming/screen';
import { chooseInListMenu, shownColumns } from '../support/chat-page';
import { Column } from '../support/column';
import { editorOf } from '../support/composer';
import { Sidebar } from '../support/sidebar';
import { seeded, shareSignedIn } from '../support/signed-in';

const { allHands, ana, ben, cleo, design, weekend } = seeded;
const shared = shareSignedIn({ program: { deployment: { featureFlags: { hideNoteEntry: false } } } });

let sidebar: Sidebar;
let list: Locator;
let floating: Locator;
beforeEach(() => {
  sidebar = new Sidebar(shared.page);
  list = shared.page.locator('app-thread-list');
  floating = shared.page.getByRole('dialog', { name: 'Thread' });
});
afterEach(async () => expect(await shared.desktop.pageErrors()).toEqual([]));

const focused = () => shared.page.locator(':focus');
const card = (title: string) => list.getByRole('article').filter({ hasText: title });
const titles = () => list.locator('.vm-card__title').allTextContents();
/**
 * Without exact a name matches as a substring, whatever its case: Pin would also find Unpin, and
 * Filter would find Clear Filters.
 */
const button = (within: Locator, name: string) => within.getByRole('button', { name, exact: true });

async function press(...keys: string[]): Promise<void> {
  for (const key of keys) await shared.page.keyboard.press(key);
}

/** Cleo begins a thread and replies in it. Gives its id. */
async function beginThread(to: string, text: string, count = 1): Promise<string> {
  // The first message's id becomes the id of the thread, and the replies carry it. They are
  // numbered, so with a count of 2 a row showing Reply 2 means that both have arrived.
  const [{ messageId: threadId }] = await shared.backend.control.write({ from: cleo, to, text });
  await shared.backend.control.write({ from: cleo, to, threadId, text: 'Reply', count });
  await sidebar.row(threadId).getByText(`Reply ${count}`).waitFor();
  return threadId;
}

/**
 * Escape goes to whatever has the focus, so it has to wait until the thread's editor holds it.
 */
async function closeThread(): Promise<void> {
  await editorOf(floating).and(focused()).waitFor();
  await press('Escape');
  await floating.waitFor({ state: 'detached' });
}

test('a thread is a row of the sidebar with its own count, and opens by keys, from a hit and from a notification', async () => {
  const { page, desktop, backend } = shared;
  const threadId = await beginThread(weekend, 'Who brings the <b>oars</b>?', 2);
  // Gives the badge texts of the group and of the thread, with an empty array where there is no
  // badge.
  const badges = () => Promise.all([weekend, threadId].map((id) => page.locator(`[id="unread_${id}"]`).allInnerTexts()));
  await sidebar.row(threadId).getByText('Who brings the <b>oars</b>?').waitFor();
  // The opening message counts for Weekend and the two replies for the thread. With threads
  // hidden, the group's row carries the sum, 1 + 2 = 3.
  await expect.poll(badges).toEqual([['1'], ['2']]);
  await chooseInListMenu(page, 'Hide threads in sidebar');
  await expect.poll(badges).toEqual([['3'], []]);
  await chooseInListMenu(page, 'Show threads in sidebar');
  await expect.poll(badges).toEqual([['1'], ['2']]);

  await page.locator('#all_threads_entry').focus();
  await press('ArrowDown', 'Enter');
  await floating.getByText('Reply 2').waitFor();
  await expect.poll(badges).toEqual([[], []]);
  await closeThread();
  await sidebar.row(threadId).and(focused()).waitFor();
  // Opened from its row, the thread floats without a conversation column. The notification at the
  // end of this test does bring Weekend's column along.
  expect(await shownColumns(page)).toEqual([]);

  await backend.control.write({ from: cleo, to: weekend, threadId, text: 'Under the boathouse' });
  await backend.control.write({ from: cleo, to: weekend, threadId, text: 'Filler', count: 25 });
  await sidebar.row(threadId).getByText('Filler 25').waitFor();
  // The searched message is also the oldest unread one. Left unread, a thread that opened at its
  // first unread message would look the same as one that opened at the hit.
  await sidebar.row(threadId).click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Mark as Read', exact: true }).click();
  await sidebar.search('boathouse');
  await sidebar.panel.getByText('Under the boathouse').click();
  const hit = floating.getByText('Under the boathouse');
  // A message scrolled off above the window has a smaller y than the window itself. While the hit
  // is not drawn its y is undefined, the comparison fails and the poll tries again.
  await expect.poll(async () => (await hit.boundingBox())?.y).toBeGreaterThan((await floating.boundingBox())!.y);
  await closeThread();
  await button(sidebar.root, 'Cancel search').click();

  // Watching has to begin before the write, or the notification could come too early to be
  // recorded.
  await watchNotifications(desktop);
  await backend.control.write({ from: cleo, to: weekend, threadId, text: 'Found them' });
  await expect.poll(() => notifications(desktop)).toContainEqual(expect.stringContaining('Found them'));
  await clickLastNotification(desktop);
  await floating.getByText('Found them').waitFor();
  await closeThread();
  expect(await shownColumns(page)).toEqual([weekend]);
});

test("a conversation's threads are listed live, pinned and muted, and lead to the thread and back", async () => {
  const { page, backend } = shared;
  const older = await beginThread(design, 'Older');
  await beginThread(design, 'Newer');
  await button(sidebar.row(design), 'View unread threads').click();
  await expect.poll(titles).toEqual(['Newer', 'Older']);

  // A new reply moves its thread to the front. Together with Reply 1 it makes the 2 awaited on the
  // badge.
  await backend.control.write({ from: ben, to: design, threadId: older, text: 'Once more' });
  await expect.poll(titles).toEqual(['Older', 'Newer']);
  await card('Older').locator('.vm-badge', { hasText: '2' }).waitFor();

  // Makes the request behind Pin fail, so that the page has to say so. The reset must come before
  // the second try, which would otherwise meet the same 500.
  await backend.control.switch('status', 500, { match: 'userpref/thread' });
  await button(card('Newer'), 'Pin').click();
  await page.getByText('Could not change the thread').waitFor();
  await backend.control.reset();
  await button(card('Newer'), 'Pin').press('Enter');
  // The focus has to stay on the button while its name changes and its card moves up, since the
  // Tab that follows starts from there.
  await button(card('Newer'), 'Unpin').and(focused()).waitFor();
  await press('Tab', 'Enter');
  await button(card('Newer'), 'Unmute').waitFor();
  // The pin puts Newer ahead in spite of the later message in Older. The zero shows that Enter on
  // a card's button does not open the thread as well.
  expect([await titles(), await floating.count()]).toEqual([['Newer', 'Older'], 0]);

  await card('Older').getByRole('heading').click();
  await floating.getByText('Once more').waitFor();
  await card('Older').locator('.vm-badge').waitFor({ state: 'detached' });
  await closeThread();
  await list.locator(':focus').waitFor();
  await press('Escape');
  const column = new Column(page, design);
  await editorOf(column.root).and(focused()).waitFor();

  // Older was read when it was opened, so what is left unread is the one reply in Newer, which
  // counts here although that thread is muted.
  await button(column.root, '1 unread in threads').click();
  await button(list, 'Back').click();
  await button(column.root, 'Thread List').click();
  await button(list, 'Close conversation column').click();
  await expect.poll(() => shownColumns(page)).toEqual([weekend]);
});

test('all threads are paged and filtered, and a task is ticked off for everybody, in its place, while one may write', async () => {
  const { page, backend } = shared;
  // Writes notes as Ben. The given content is spread after the defaults, so an empty object yields
  // a plain note titled Minutes.
  const write = (to: string, content: Partial<Parameters<typeof note>[0]>, count?: number) => {
    const fields = note({ title: 'Minutes', details: '', ...content }, { linkId: ben, fullName: 'Ben' });
    return backend.control.write({ from: ben, to, fields, count });
  };
  // A day before today makes this task overdue, which sets it apart from the other notes when the
  // Overdue filter is checked.
  await write(weekend, { title: 'Pay the mooring', noteType: 'Task', allDay: dayAfter(-1), assignedTo: cleo });
  const [task] = await write(design, { title: 'Book the boat', noteType: 'Task', assignedTo: ana, labels: ['harbour'] });
  const read = await beginThread(weekend, 'Read long ago');
  await sidebar.row(read).click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Mark as Read', exact: true }).click();
  await write(design, {}, 45);

  await page.locator('#all_threads_entry').click();
  // Each poll scrolls to the bottom, so that the next page can load, and returns the number of
  // cards so far.
  const scrollOn = async () => {
    await list.locator('.chat-thread-content').evaluate((body) => body.scrollTo(0, body.scrollHeight));
    return (await titles()).length;
  };
  // One thread from the first test, two from the second, three begun above and 45 notes: 1 + 2 + 3
  // + 45 = 51.
  await expect.poll(scrollOn).toBe(51);
  await sidebar.row(read).waitFor();

  const menu = list.getByRole('complementary', { name: 'Filters' });
  await button(list, 'Filter').click();
  await menu.getByRole('checkbox', { name: 'Overdue' }).check();
  await expect.poll(titles).toEqual(['Pay the mooring']);
  await button(menu, 'Clear Filters').click();
  await menu.getByRole('radio', { name: 'Tasks' }).check();
  await button(menu.getByRole('group', { name: 'Assigned To' }), 'Add people').click();
  for (const name of ['Ana Ruiz', 'Cleo Marsh']) await page.getByRole('option', { name }).click();
  await page.getByRole('button', { name: 'Done (2)' }).click();
  // With Ana removed the filter still holds Cleo, so the task assigned to her stays and the one
  // assigned to Ana drops out.
  await button(menu, 'Remove Ana Ruiz').click();
  await expect.poll(titles).toEqual(['Pay the mooring']);
  await button(menu, 'Remove Cleo Marsh').click();

  await button(menu, 'Add conversation').click();
  await page.getByRole('dialog').getByText('Design', { exact: true }).first().click();
  await expect.poll(titles).toEqual(['Book the boat']);
  await button(menu, 'Remove Design').click();
  const restriction = { access_preset: 'restricted' }; // only admins may write there, and Ana is none
  await backend.control.request({ person: cleo, method: 'PUT', path: `/v2/group/${allHands}`, body: restriction });
  // A conversation in which Ana may not write must still be offered as a filter.
  await button(menu, 'Add conversation').click();
  await page.getByRole('dialog').getByText('All hands', { exact: true }).click();
  await button(menu, 'Remove All hands').click();
  await button(menu, 'Add conversation').click();
  await page.getByRole('dialog').getByText('Dov Lindqvist', { exact: true }).click(); // with whom there is no chat yet
  // A person without a chat has to give an empty list, not fall back to an unfiltered one.
  await expect.poll(titles).toEqual([]);
  await button(menu, 'Remove Dov Lindqvist').click();
  await button(menu, 'Add Labels').click();
  // Four of the seven letters, in capitals, must be enough to offer the label harbour.
  await menu.getByPlaceholder('Add Label...').fill('HARB');
  await button(menu, 'harbour').click();
  // The name Overdue contains "due", so without exact this would match both checkboxes.
  await menu.getByRole('checkbox', { name: 'Due', exact: true }).check();
  await press('Escape');
  await button(list, 'Filter').and(focused()).waitFor();
  await expect.poll(titles).toEqual(['Book the boat']);

  // Once ticked off, the task no longer passes the Due filter, which is why the status goes to 0.
  await card('Book the boat').getByRole('checkbox').click();
  await list.getByRole('status').getByText('0 result').waitFor();
  // Read from Ben's history, so the change is proved beyond Ana's own page.
  const bensCopy = async () =>
    (await backend.control.history({ person: ben, conversation: design })).find(({ messageId }) => messageId === task.messageId);
  await expect.poll(async () => contentOf((await bensCopy())!).taskStatus).toBe(1);
  expect(await floating.count()).toBe(0);

  await button(list, 'Filter').click();
  await button(menu, 'Clear Filters').click();
  await press('Escape');
  const [{ messageId: threadId }] = await write(ana, { title: '1. Oil the oars', noteType: 'Task' });
  await write(design, { title: 'Mend the net', noteType: 'Task' });
  // This reply is later than Mend the net, so Oil the oars comes first although it was written
  // before it.
  await backend.control.write({ from: ben, to: ana, threadId, text: 'Both of them' });
  const newest = async () => (await titles()).slice(1, 3); // after the pinned one
  await expect.poll(newest).toEqual(['1. Oil the oars', 'Mend the net']);
  const tick = card('Oil the oars').getByRole('checkbox');
  await tick.click();
  await card('Oil the oars').locator('.is-done').waitFor();
  // Read once, without polling, after the card is marked as done: ticking a task off must not move
  // it among its neighbours.
  expect(await newest()).toEqual(['1. Oil the oars', 'Mend the net']);
  const body = { prefs: { blocked: true } };
  // Ana blocks Ben, and the task lies in the chat between the two, so its checkbox has to become
  // disabled while the page stays open.
  await backend.control.request({ person: ana, method: 'POST', path: `/v2/userpref/user/${ben}`, body });
  await expect.poll(() => tick.isDisabled()).toBe(true);
});

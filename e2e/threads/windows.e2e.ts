/*
 * Moves through thread windows as a person would: opening and closing them, going back and forth
 * between chat and threads, and docking a thread as a column. The tests share one desktop, one
 * chat with Ben, and one handle on the floating window that serves whichever thread is in it.
 * Ben's messages come through the back end, while the steps in between are keys and clicks. After
 * each step the tests check where the keyboard is and which row is pointed at, as these are easily
 * lost when a window comes or goes.
 */
import type { Locator } from 'playwright-core';
import { chatDeletion, quoting } from '../../backend/device/drafts';
import { acknowledged, clickLastNotification, notifications, watchNotifications } from '../incoming/screen';
import { shownColumns } from '../support/chat-page';
import { Column } from '../support/column';
import { editorOf, send, write } from '../support/composer';
import { storedRow } from '../support/database';
import { rememberClass } from '../support/moments';
import { Sidebar } from '../support/sidebar';
import { seeded, shareSignedIn } from '../support/signed-in';
import { Thread } from '../support/thread';

const { ana, ben } = seeded;
const shared = shareSignedIn({ backend: { manner: 'receives' } });
let chat: Column;
let float: Thread;

// The handle can be made before a thread is open, since its locators search only when used. The
// class has to be watched from the start: its highlight is brief, and isPointedAt looks for the
// trace that it leaves.
beforeAll(async () => {
  chat = await Column.open(shared.page, ben);
  float = new Thread(shared.page);
  await rememberClass(shared.page, 'selected-message');
});

afterEach(async () => expect(await shared.desktop.pageErrors()).toEqual([]));

test('a thread floats over its column, is muted and pinned as the back end agrees, and one key closes only the window', async () => {
  const { page, backend } = shared;
  await benWrites('Who has the key?');
  await Thread.openFrom(chat.row('Who has the key?'));
  await float.isAbout('Who has the key?');
  // Nobody has clicked into the editor; the opening of the window must put the keyboard there.
  await hasKeyboard(editorOf(float.root));
  await page.keyboard.type('I do');
  await page.keyboard.press('Enter');
  await float.row('I do').waitFor();

  // The first attempt to mute is refused. The button must then still say "Mute", or the second
  // attempt, after the reset, would not find it.
  await backend.control.switch('status', 500, { match: '/userpref/thread' });
  await float.button('Mute thread notifications').click();
  await page.getByText('Could not change the thread').waitFor();
  await backend.control.reset();
  await float.button('Mute thread notifications').click();
  await float.button('Pin thread').click();
  await float.button('Unpin thread').waitFor();

  // What arrives in the covered column is read only once the window has gone.
  const covered = await benWrites('Under the window');
  await chat.row('Under the window').waitFor();
  await float.row('I do').locator('.vm-bubble').click({ button: 'right' });
  await page.getByRole('menu').waitFor();
  // With a menu open over the thread, the key closes the menu alone and the keyboard returns to
  // the thread's editor.
  await page.keyboard.press('Escape');
  await page.getByRole('menu').waitFor({ state: 'detached' });
  await hasKeyboard(editorOf(float.root));
  expect(await acknowledged(backend, 'read')).not.toContain(covered.messageId);

  // Three ways to close: two keys and a click outside the window. Each round ends by opening the
  // thread again, so after the loop it is open once more and the close button gets its turn.
  const closers = [() => page.keyboard.press('Escape'), () => page.keyboard.press('Control+w'), () => page.mouse.click(5, 5)];
  for (const close of closers) {
    // The thread is still muted each time it is opened, so the change has outlasted the window.
    await float.button('Unmute thread notifications').waitFor();
    await close();
    await float.closed();
    await hasKeyboard(editorOf(chat.root));
    await chat.row('Who has the key?').getByRole('button', { name: 'Open replies: 1 reply' }).click();
  }
  await float.button('Close thread (Esc)').click();
  await float.closed();
  await chat.scrollTo('bottom');
  await expect.poll(() => acknowledged(backend, 'read')).toContain(covered.messageId);
});

test('quotes, search hits and notifications lead into threads, and the way back leads through them', async () => {
  const { page, backend, desktop } = shared;
  const { messageId: threadId } = await benWrites('Route planning');
  // Of the sixty replies, far is the first, "Waypoint 1", which lies a long way from the newest.
  const [far] = await backend.control.write({ from: ben, to: ana, threadId, text: 'Waypoint', count: 60 });
  await benWrites('', { fields: quoting(far, 'See the first one') });
  await chat.row('See the first one').locator('replied').click();
  await isPointedAt(float.row('Waypoint 1'));

  // Opens a thread on a reply, from within a thread. The way back therefore has two steps: first
  // to "Route planning", then to the chat, each time to the row that was left.
  await Thread.openFrom(float.row('Waypoint 2'));
  await float.isAbout('Waypoint 2');
  await page.keyboard.press('Alt+ArrowLeft');
  await float.isAbout('Route planning');
  await isPointedAt(float.row('Waypoint 2'));
  await float.button(/Go back to where you came from/).click();
  await float.closed();
  await isPointedAt(chat.row('See the first one'));

  const sidebar = new Sidebar(page);
  // A thread that was only looked at is not listed.
  expect(await sidebar.root.getByText('Waypoint 2', { exact: true }).count()).toBe(0);
  const { messageId } = await benWrites('Lighthouse', { threadId });
  // The search is typed only once, so the message should be in the desktop's database by then.
  await expect.poll(() => storedRow(page, 'messages', messageId)).toBeDefined();
  await sidebar.search('Lighthouse');
  await sidebar.panel.getByText('Lighthouse').click();
  await isPointedAt(float.row('Lighthouse'));
  // Leads up from the reply to the root's row in the chat, and closes the thread.
  await page.keyboard.press('Alt+ArrowUp');
  await float.closed();
  await isPointedAt(chat.row('Route planning'));
  // In a text that key moves the caret.
  await sidebar.box.press('Alt+ArrowLeft');
  // Nothing is written in the chat's editor, so there the same key does go back.
  await editorOf(chat.root).click();
  await page.keyboard.press('Alt+ArrowLeft');
  await float.isAbout('Route planning');
  await page.keyboard.press('Escape');

  // Has to be in place before the message is written, or its notification would be missed.
  await watchNotifications(desktop);
  await benWrites('Harbour', { threadId });
  await expect.poll(() => notifications(desktop)).toContainEqual(expect.stringContaining('Harbour'));
  await clickLastNotification(desktop);
  await isPointedAt(float.row('Harbour'));

  // Its replies still quote a root that is deleted. Whoever is there stays.
  await backend.control.delete({ person: ben, messageId: threadId });
  await float.isAbout('Message was deleted');
  await page.keyboard.press('Escape');
  await float.closed();
  // Ends the search, so that the sidebar shows its rows again.
  await sidebar.box.press('Escape');
  await sidebar.row(threadId).filter({ hasText: 'Message was deleted' }).first().click();
  await float.isAbout('Message was deleted');
  // The replies carry the old title along, but it must not come back into view through them.
  expect(await float.root.innerText()).not.toContain('Route planning');
  await page.keyboard.press('Escape');
});

test('a docked thread keeps its place and its text, is dimmed like any column, and takes the requests for it', async () => {
  const { page, backend } = shared;
  const docked = new Thread(page, 'column');
  const { messageId: threadId } = await benWrites('Packing list');
  const items = await backend.control.write({ from: ana, to: ben, threadId, text: 'Item', count: 22 });
  await chat.row('Packing list').getByRole('button', { name: 'Open replies: 22 replies' }).click();
  await float.root.locator('app-thread-view[aria-busy="false"]').waitFor();
  await write(float.root, 'Rope and');
  // A Mac's keys to go back mark words here.
  const setPlatform = (name: string) => page.evaluate((name) => localStorage.setItem('current_platform', name), name);
  // The platform name is switched just for this one key press. With it, the keys select a word
  // instead of leaving the thread.
  await setPlatform('darwin');
  await page.keyboard.press('Alt+Shift+ArrowLeft');
  await setPlatform('linux');
  // Drops the selection and puts the caret at the end, so that what is typed later continues the
  // text instead of replacing a word.
  await page.keyboard.press('End');
  await float.row('Item 9').evaluate((row) => row.scrollIntoView({ block: 'center' }));
  // Makes sure that the thread is away from its end, or the kept place could not be told from a
  // fresh opening at the newest reply.
  await expect.poll(() => isOnScreen(float.row('Item 22'))).toBe(false);

  await backend.control.edit({ person: ben, messageId: threadId, text: 'Packing list, short' });
  await float.isAbout('Packing list, short');

  await page.getByRole('button', { name: 'Dock thread to conversation columns' }).click();
  await float.closed();
  await hasKeyboard(editorOf(docked.root));
  // Typed right after docking: the text, the caret and the keyboard have all moved along into the
  // column.
  await page.keyboard.type(' tape');
  expect(await editorOf(docked.root).innerText()).toBe('Rope and tape');
  expect([await isOnScreen(docked.row('Item 9')), await isOnScreen(docked.row('Item 1'))]).toEqual([true, false]);
  await docked.isAbout('Packing list, short');

  await docked.button('Focus Column').click();
  // Going to the chat turns the docked thread into a card, which must still follow the root's new
  // text and show that a reply is unread.
  await docked.button(/View this in its chat/).click();
  await isPointedAt(chat.row('Packing list, short'));
  await hasKeyboard(editorOf(chat.root));

  const card = page.locator('app-docked-thread-card');
  await backend.control.edit({ person: ben, messageId: threadId, text: 'Packing list for Friday' });
  await benWrites('Matches', { threadId });
  await card.getByRole('img', { name: 'Unread replies' }).waitFor();
  await card.getByText('Packing list for Friday').waitFor();

  await benWrites('', { fields: quoting(items[0], 'Is that needed?') });
  await chat.row('Is that needed?').locator('replied').click();
  await isPointedAt(docked.row('Item 1'));
  // The quote opens the docked column again in place of its card, and no second window on the same
  // thread.
  expect([await card.count(), await float.root.count()]).toEqual([0, 0]);

  await page.keyboard.press('Control+w');
  await docked.closed();
  expect(await shownColumns(page)).toEqual([ben]);
  await page.locator('app-conversation-cell:focus-within').waitFor();
  await chat
    .row('Packing list for Friday')
    .getByRole('button', { name: /Open replies/ })
    .click();
  // The draft finds its way back from the closed column into the floating window.
  await expect.poll(() => editorOf(float.root).innerText()).toBe('Rope and tape');

  await page.keyboard.press('Escape');

  // A chat that is deleted takes its threads off the screen, and a half-written title brings nothing of it back.
  await send(chat.root, 'My own list');
  await Thread.openFrom(chat.row('My own list'));
  await float.root.getByRole('textbox', { name: 'Thread title' }).fill('Shopping');
  // The inner message is written first, as the deletion needs one to refer to. The title typed
  // above has not been confirmed and must not be saved when the window closes.
  await benWrites('', { fields: chatDeletion(await benWrites('Never mind')) });
  await float.closed();
  await Column.open(page, ben);
  await send(chat.root, 'A new beginning');
  // The function itself is passed, so the rows are read anew on each attempt. A list of one shows
  // that nothing from before the deletion is left.
  await expect.poll(chat.texts).toEqual(['A new beginning']);
});

/**
 * The extra fields come last and so win over sender, receiver and text. Only the first message is
 * returned, even if a count asks for more.
 */
async function benWrites(text: string, more: Partial<Parameters<typeof shared.backend.control.write>[0]> = {}) {
  const [message] = await shared.backend.control.write({ from: ben, to: ana, text, ...more });
  return message;
}

/**
 * Waits for an element that is both the given one and the focused one, so it also covers a focus
 * that arrives late.
 */
function hasKeyboard(element: Locator): Promise<void> {
  return element.and(shared.page.locator(':focus')).waitFor();
}

/** Highlighted for a moment, and where the person sees it. */
async function isPointedAt(row: Locator): Promise<void> {
  await row.locator('.had-selected-message').waitFor();
  // The view may still be scrolling towards the row when the highlight has already been seen.
  await expect.poll(() => isOnScreen(row)).toBe(true);
}

/** Neither scrolled away nor covered. */
function isOnScreen(row: Locator): Promise<boolean> {
  // Asks the browser what lies at the bubble's centre: at 100, 200 with a size of 80 by 40, that
  // is the point 140, 220. Something drawn on top gives another element, and a point outside the
  // window gives null; in both cases the answer is false.
  return row.locator('.vm-bubble').evaluate((bubble) => {
    const { x, y, width, height } = bubble.getBoundingClientRect();
    return bubble.contains(document.elementFromPoint(x + width / 2, y + height / 2));
  });
}

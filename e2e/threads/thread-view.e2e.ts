/*
 * Follows replies through a thread's floating window and on to the other side: writing, quoting,
 * editing and deleting, what counts as read, how a long thread pages, and a thread whose root is
 * unknown here. The tests share one signed-in desktop but work in different chats or on different
 * roots, and each leaves its window for the hook below to close. What the page shows is compared
 * with what the back end has received or acknowledged, mostly by polling, since both lag behind
 * the action. The helpers at the end read rows, texts and positions from the page.
 */
import type { Locator } from 'playwright-core';
import { MessageLayout, quoteOf, type RelayJson } from '@core/records';
import { acknowledged, unreadCount } from '../incoming/screen';
import { barriersIn } from '../support/accessibility';
import { resizeWindow } from '../support/chat-page';
import { Column } from '../support/column';
import { editorOf, send, write } from '../support/composer';
import { seeded, shareSignedIn } from '../support/signed-in';
import { Thread } from '../support/thread';

const shared = shareSignedIn({ backend: { manner: 'receives' } });
const { ana, ben, cleo, design, weekend } = seeded;
/**
 * Fields that turn a reply into an attachment of the thread.
 */
const attached = { layout: MessageLayout.note };
/**
 * Long enough that the thread shows its root folded, behind "Expand message details".
 */
const LONG_TEXT = Array.from({ length: 14 }, (_, index) => `Line ${index + 1} of the plan`).join('\n');

// The next test looks for the same floating window, so this one's must be gone first. The wait
// ends at once where no thread is open.
afterEach(async () => {
  await shared.page.keyboard.press('Escape');
  await new Thread(shared.page).closed();
  expect(await shared.desktop.pageErrors()).toEqual([]);
});

test('replies are written, quoted, edited and deleted; the root follows its changes, and takes its attachments along', async () => {
  const { page, backend } = shared;
  const { control } = backend;
  // The last match counts where several entries fit, and the result is undefined until one has
  // arrived.
  const atBen = async (matches: (message: RelayJson) => boolean) => (await control.received({ person: ben })).findLast(matches);
  const column = await Column.open(page, ben);
  await send(column.root, 'Who has the key?');
  // The message was typed in the page, so its id is learned from what Ben received. The wait goes
  // on while the result is undefined, for at most 90 seconds.
  const { messageId: threadId } = await vi.waitUntil(() => atBen(({ msg }) => msg === 'Who has the key?'), 90_000);
  // A draft left in the column on purpose: nothing written in the thread may touch it, which is
  // checked after the window has closed.
  await write(column.root, 'For the main line');

  let thread = await Thread.openFrom(column.row('Who has the key?'));
  await thread.isAbout('Who has the key?');
  await send(thread.root, 'Not I');
  await expect.poll(() => atBen(({ msg }) => msg === 'Not I')).toMatchObject({ threadId, threadTitle: 'Who has the key?' });
  await control.read({ person: ben, conversation: ana });
  await expect.poll(() => thread.row('Not I').locator('.vm-meta').getAttribute('data-status')).toBe('seen');

  const [answer] = await control.write({ from: ben, to: ana, threadId, text: 'The office' });
  await expect.poll(() => acknowledged(backend, 'read')).toContain(answer.messageId);
  await thread.row('The office').locator('.vm-bubble').hover();
  await thread.row('The office').getByRole('button', { name: 'Reply', exact: true }).click();
  await send(thread.root, 'Which one?');
  // The empty object stands in until the reply arrives, so that the poll goes on instead of
  // failing.
  await expect
    .poll(async () => quoteOf((await atBen(({ msg }) => msg === 'Which one?')) ?? {}))
    .toMatchObject({ sourceMessageId: answer.messageId, threadId });

  // Editing puts the old text into the editor and what is sent is typed behind it, which gives
  // "Not I, sorry".
  await choose(thread.row('Not I'), 'Edit');
  await send(thread.root, ', sorry');
  await thread.row('Not I, sorry').waitFor();
  await choose(thread.row('Who has the key?'), 'Edit');
  await send(thread.root, ' Anyone?');
  await thread.isAbout('Who has the key? Anyone?');
  await control.react({ person: ben, messageId: threadId, emoji: '👀' });
  await thread.hero.getByRole('button', { name: '👀 1' }).waitFor();
  await control.delete({ person: ben, messageId: answer.messageId });
  await expect.poll(() => replyTexts(thread)).toEqual(['Not I, sorry', 'Which one?']);
  // Three replies were written and one of them is deleted, which leaves 2.
  await expect.poll(() => thread.root.getByRole('group', { name: 'Thread replies' }).innerText()).toMatch(/Replies\s+2/);

  // What was meant for a reply that one's phone deletes goes into no other one.
  await choose(thread.row('Which one?'), 'Edit');
  // The deletion comes from Ana's own phone while the desktop has the reply open for editing.
  await control.delete({ person: ana, messageId: (await atBen(({ msg }) => msg === 'Which one?'))!.messageId });
  await expect.poll(() => replyTexts(thread)).toEqual(['Not I, sorry']);
  // Typed without a click into the editor first, as by someone who has not noticed the deletion.
  // The editor must end up with neither the old text nor this one.
  await page.keyboard.type(' And when?');
  expect(await editorOf(thread.root).textContent()).toBe('');

  // A title and a draft outlast a window that closes on them.
  await write(thread.root, 'For the thread');
  await thread.root.getByRole('textbox', { name: 'Thread title' }).fill('Keys');
  // The title field still has the keyboard and nothing has confirmed the title, so the closing
  // itself must save it.
  await page.keyboard.press('Escape');
  await thread.closed();
  await expect.poll(async () => (await atBen(({ messageId }) => messageId === threadId))?.rootThreadTitle).toBe('Keys');
  expect(await editorOf(column.root).innerText()).toBe('For the main line');
  expect(await column.row('Which one?').count()).toBe(0);
  // Found by id, because the root now reads "Who has the key? Anyone?" and a row's text has to
  // match exactly.
  thread = await Thread.openFrom(rowOf(column.root, threadId));
  await expect.poll(() => editorOf(thread.root).innerText()).toBe('For the thread');

  const [picture] = await control.write({ from: ben, to: ana, threadId, attach: 'picture', fields: attached });
  // The switch is there only while the thread has an attachment, so its disappearance below shows
  // that the picture went with the root.
  await inlineSwitch(thread).waitFor();
  await choose(rowOf(thread.root, threadId), 'Delete');
  await page.getByRole('checkbox', { name: 'Include attachments?', checked: true }).waitFor();
  await page.getByRole('button', { name: 'Yes' }).click();
  await thread.closed();
  await rowOf(column.root, threadId)
    .getByRole('button', { name: /Open replies/ })
    .click();
  await thread.isAbout('Message was deleted');
  await inlineSwitch(thread).waitFor({ state: 'detached' });
  // A deletion shows up as a quote of type "Deleted" on the message that it removes.
  await expect.poll(async () => quoteOf((await atBen((m) => m.messageId === picture.messageId)) ?? {}).quoteType).toBe('Deleted');
});

test('a thread opens at its first unread reply, and only what was on screen is read, in thread, column and list', async () => {
  const { page, backend, desktop } = shared;
  const { control } = backend;
  await resizeWindow(page, 1100, 1000);
  const column = await Column.open(page, weekend);
  const [{ messageId: threadId }] = await control.write({ from: ben, to: weekend, text: LONG_TEXT });
  const files = await control.write({
    from: ben,
    to: weekend,
    threadId,
    text: 'Map',
    count: 2,
    attach: 'file',
    fields: attached,
  });
  const replies = await control.write({ from: ben, to: weekend, threadId, text: 'Reply', count: 40 });
  // Gives the texts in the order of the messages passed in, not in that of their receipts, so that
  // the result can be compared with the rows from top to bottom.
  const readOf = async (messages: RelayJson[]) => {
    const read = await acknowledged(backend, 'read');
    return messages.filter(({ messageId }) => read.includes(messageId)).map(({ msg }) => msg);
  };
  // Two files and forty replies. The root is not among them.
  await column.root.getByText('42 unread in threads').waitFor();
  await expect.poll(() => unreadCount(desktop, threadId)).toBe(42);

  const thread = await Thread.openFrom(rowOf(column.root, threadId));
  await thread.row('Reply 1').getByText('New Messages').waitFor();
  await thread.button('Expand message details').waitFor();
  await thread.button('9+ New messages').waitFor();
  // Both lists are fetched anew on each attempt, as either may still change. Compared as joined
  // texts, they agree once exactly the replies on screen have been acknowledged.
  await expect.poll(async () => (await readOf(replies)).join() === (await textsOnScreen(thread)).join()).toBe(true);
  const seen = await readOf(replies);
  expect(seen[0]).toBe('Reply 1');
  // With 8 replies on screen, for example, 42 - 8 leaves 34.
  await expect.poll(() => unreadCount(desktop, threadId)).toBe(42 - seen.length);

  // On a busy machine the page may draw only some of many steps, and what it has not drawn stays unread.
  const readOn = async () => {
    const read = await readOf(replies);
    // Scrolls on only when all that is on screen has been acknowledged, so that no reply is passed
    // over unread. The value returned dates from before the scroll, and the next attempt picks up
    // the rest.
    if ((await textsOnScreen(thread)).every((text) => read.includes(text))) await scrollBy(thread, 250);
    return read;
  };
  await expect.poll(readOn).toHaveLength(40);
  // All forty replies are read, and the two files still are not: the thread has been scrolled
  // through without showing them among the replies.
  await expect.poll(() => unreadCount(desktop, threadId)).toBe(2);
  expect(await readOf(files)).toEqual([]);
  await thread.root.getByText('2 unread attachments').waitFor();
  await column.root.getByText('2 unread in threads').waitFor({ state: 'attached' });

  await inlineSwitch(thread).click();
  await expect.poll(() => readOf(files)).toEqual(['Map 1', 'Map 2']);
  // The files were written before the replies and so stand ahead of them. Being on screen now,
  // they are read as well, which brings the count to 0.
  expect((await textsOnScreen(thread)).slice(0, 3)).toEqual(['Map 1', 'Map 2', 'Reply 1']);
  await expect.poll(() => unreadCount(desktop, threadId)).toBe(0);
  await thread.button('Latest messages').click();
  await expect.poll(() => textsOnScreen(thread)).toContain('Reply 40');

  // Whoever writes in it goes on when its first message is deleted.
  await write(thread.root, 'Half a');
  await control.delete({ person: ben, messageId: threadId });
  await thread.isAbout('Message was deleted');
  // No click into the editor: the keyboard and the half-written text must both have survived the
  // change of the root.
  await page.keyboard.type(' sentence');
  await page.keyboard.press('Enter');
  await expect.poll(() => textsOnScreen(thread)).toContain('Half a sentence');
  await page.locator('convo-list, chat-thread').getByText('Line 1 of the plan').waitFor({ state: 'detached' });
});

test('a long thread pins its folded root and pages by itself; unfolded or in a low window it scrolls as one', async () => {
  const { page, backend } = shared;
  const { control } = backend;
  const column = await Column.open(page, design);
  const [root] = await control.write({
    from: cleo,
    to: design,
    text: 'The lake',
    attach: 'picture',
    fields: { rootThreadTitle: 'Outing' },
  });
  const threadId = root.messageId;
  const [first] = await control.write({ from: ana, to: design, threadId, text: 'Step', count: 110 });
  await rowOf(column.root, threadId).getByText('110 replies').waitFor();
  // The class is on the thread's viewport while the folded root stays in place above the scrolling
  // replies.
  const isPinned = async () => (await thread.root.locator('.thread-viewport--overflow').count()) > 0;

  await resizeWindow(page, 1100, 1000);
  const thread = await Thread.openFrom(rowOf(column.root, threadId));
  const summary = thread.button('Expand message details');
  await summary.locator('img[src^="blob:"]').first().waitFor();
  // Title, sender and kind of content, in this order; [^] also matches the line breaks between
  // them.
  expect(await summary.innerText()).toMatch(/Outing[^]*Cleo[^]*Photo/);
  expect(await barriersIn(page)).toEqual([]);
  await expect.poll(() => textsOnScreen(thread)).toContain('Step 110');
  // Each attempt scrolls up by up to 2000 pixels, and older replies are loaded on the way without
  // a button, until the first one shows.
  await expect.poll(() => scrollBy(thread, -2000).then(() => textsOnScreen(thread))).toContain('Step 1');
  // The newest replies are dropped again while the older ones load, so the way back has to fetch
  // them.
  expect(await replyTexts(thread)).not.toContain('Step 110');

  // An own reply leads back to the newest, and its quote to a reply that has left the window.
  await rowOf(thread.root, first.messageId).locator('.vm-bubble').hover();
  await rowOf(thread.root, first.messageId).getByRole('button', { name: 'Reply', exact: true }).click();
  await send(thread.root, 'About the first');
  await expect.poll(() => textsOnScreen(thread)).toContain('About the first');
  await thread.row('About the first').locator('replied').click();
  await expect.poll(() => textsOnScreen(thread)).toContain('Step 1');
  await thread.button('Latest messages').click();
  await expect.poll(() => textsOnScreen(thread)).toContain('About the first');

  await resizeWindow(page, 800, 560);
  await expect.poll(isPinned).toBe(false);
  // Losing the pinned root changes the height of what scrolls, and yet the newest reply must stay
  // in view.
  await expect.poll(() => textsOnScreen(thread)).toContain('About the first');
  await resizeWindow(page, 1100, 1000);
  await expect.poll(isPinned).toBe(true);

  await summary.click();
  await thread.hero.getByRole('heading', { name: 'Outing' }).waitFor();
  // A scroll by nothing just reads the position: unfolding leads to the very top.
  await expect.poll(() => scrollBy(thread, 0)).toBe(0);
  expect(await isPinned()).toBe(false);
  // Each of these replies is a single line, so counting lines counts replies. One press of the
  // button then adds a page of 25: from 50 to 75, for example.
  const { length: loaded } = await replyTexts(thread);
  await thread.button('Get older messages...').click();
  await expect.poll(() => replyTexts(thread)).toHaveLength(loaded + 25);
});

test('a thread whose root is not on this device shows its title, and takes replies', async () => {
  const { page, backend } = shared;
  // A fresh id that belongs to no message, so the title sent along is all that the desktop can
  // know about the root.
  const fields = { threadId: crypto.randomUUID(), threadTitle: 'An old plan' };
  await backend.control.write({ from: ben, to: ana, text: 'Still on?', fields });
  await page.locator('app-convo-row').getByText('An old plan').first().click();
  const thread = new Thread(page);
  await thread.isAbout('An old plan');
  await send(thread.root, 'It is');
  // The answer has to carry the same id and title on, although there is no root to take them from.
  await expect
    .poll(() => backend.control.received({ person: ben }))
    .toContainEqual(expect.objectContaining({ msg: 'It is', ...fields }));
  await expect.poll(() => thread.root.getByRole('group', { name: 'Thread replies' }).innerText()).toMatch(/Replies\s+2/);
});

/**
 * An id still finds a row after its text has been edited or deleted, which Thread.row cannot do.
 */
function rowOf(within: Locator, messageId: string): Locator {
  return within.locator(`app-message-list-row[data-message-id="${messageId}"]`);
}

function inlineSwitch(thread: Thread): Locator {
  return thread.root.getByRole('switch', { name: 'Show attachments inside replies' });
}

/**
 * One entry for each line of text, so a reply of three lines would give three.
 */
function replyTexts(thread: Thread): Promise<string[]> {
  return thread.root.locator('app-thread-replies .vm-text__line').allInnerTexts();
}

/** The replies that show below the head, by their text. */
function textsOnScreen(thread: Thread): Promise<string[]> {
  return thread.root.locator('app-thread-view').evaluate((view) => {
    const area = view.getBoundingClientRect();
    // A pinned head covers the upper part of the view, so the visible area starts at whichever is
    // lower, the view's top edge or the head's bottom edge.
    const top = Math.max(area.top, view.querySelector('.thread-header')!.getBoundingClientRect().bottom);
    return [...view.querySelectorAll('app-thread-replies app-message-list-row')].flatMap((row) => {
      const box = row.querySelector('.vm-bubble')!.getBoundingClientRect();
      // At least 10 pixels of the bubble must show. With an area from 180 to 700, a bubble from
      // 150 to 195 shows 15 and counts, while one from 150 to 185 shows 5 and does not.
      const shows = Math.min(box.bottom, area.bottom) - Math.max(box.top, top) >= 10;
      // The empty list drops a hidden row from the result; a visible one without a line of text
      // stays in as an empty string.
      return shows ? (row.querySelector('.vm-text__line')?.textContent.trim() ?? '') : [];
    });
  });
}

/** Gives the position reached. */
function scrollBy(thread: Thread, pixels: number): Promise<number> {
  // The function runs in the page and cannot see this one's variables, so the distance is handed
  // over as an argument. The browser stops at either end: 500 pixels down, a scroll by -2000 gives
  // 0.
  return thread.root.locator('app-thread-view').evaluate((view, pixels) => {
    view.scrollBy(0, pixels);
    return view.scrollTop;
  }, pixels);
}

async function choose(row: Locator, name: string): Promise<void> {
  await row.locator('.vm-bubble').click({ button: 'right' });
  // The menu is looked for in the whole page, since it need not lie within the row that it belongs
  // to.
  await row.page().getByRole('menuitem', { name, exact: true }).click();
}

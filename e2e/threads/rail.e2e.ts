/*
 * Drives the strip of attachments in a thread's floating window, from both sides: what Ana
 * attaches to her own message and what Ben attaches to his. The tests share one signed-in desktop
 * and one open column with Ben, and each writes a root message of its own, so that the rows they
 * look for do not collide. Ana acts through the page, Ben through the back end's controls. The
 * unread count on the button above the strip serves as the measure of what has been seen.
 */
import { MessageLayout } from '@core/records';
import type { AttachmentKind } from '../../backend/device/attachments';
import { projectPath } from '../../backend/project';
import { barriersIn } from '../support/accessibility';
import { resizeWindow } from '../support/chat-page';
import { Column } from '../support/column';
import { send } from '../support/composer';
import { seeded, shareSignedIn } from '../support/signed-in';
import { Thread } from '../support/thread';

const shared = shareSignedIn({ backend: { manner: 'receives' } });
let column: Column;

// Runs after the hook that shareSignedIn has registered, which fills the shared fields; before
// that shared.page is undefined.
beforeAll(async () => void (column = await Column.open(shared.page, seeded.ben)));

/**
 * The name matches as a part of the label, so "Bring the keys" still finds the tile once its text
 * is "Bring the keys!".
 */
const tileOf = (thread: Thread, name: string) => thread.root.locator('app-rail-tile').getByRole('button', { name });

test('a text and a picture are attached to an own message; what follows, or is cancelled, is a reply', async () => {
  const { page } = shared;
  await send(column.root, 'The plan for Friday');
  const thread = await Thread.openFrom(column.row('The plan for Friday'));
  // Hovering over the button opens its menu, while a click on it goes straight to the file
  // chooser. The wait for "Attach Message" makes sure that the next text is sent as an attachment
  // and not as a reply.
  const writeInline = async () => {
    await thread.button('Add attachment').hover();
    await thread.root.getByRole('menuitem', { name: 'Inline composer', exact: true }).click();
    await thread.root.getByText('Attach Message').waitFor();
  };
  await thread.root.getByText('No attachments yet').waitFor();

  await writeInline();
  await send(thread.root, 'Bring the keys');
  await tileOf(thread, 'Bring the keys').waitFor();
  // The wait for the chooser has to begin before the click, or the event could pass unheard.
  const [chooser] = await Promise.all([page.waitForEvent('filechooser'), thread.button('Add attachment').click()]);
  await chooser.setFiles(projectPath('backend/samples/lake.jpg'));
  await thread.root.locator('app-file-tile').waitFor();
  // The picture is chosen but not yet sent. It has to outlast the closing of the window, so that
  // "Send" after the reopening still finds it. The old thread object keeps working, because its
  // locators are looked up anew at each use.
  await thread.button(/^Close thread/).click();
  await thread.closed();
  await Thread.openFrom(column.row('The plan for Friday'));
  await thread.button(/^Send$/).click();
  await tileOf(thread, 'Photo').locator('img').waitFor();

  await writeInline();
  await thread.button('Cancel').click();
  await send(thread.root, 'Only a reply');
  await thread.row('Only a reply').waitFor();
  await tileOf(thread, 'Bring the keys').click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Edit', exact: true }).click();
  await thread.root.getByText('Edit Message').waitFor();
  // The editor already holds the text being edited, so this adds to it: "Bring the keys" becomes
  // "Bring the keys!".
  await send(thread.root, '!');
  const tiles = thread.root.locator('app-rail-tile');
  // The newest comes first. The picture's tile has a label but no text, hence the empty string,
  // and a list of exactly two shows that "Only a reply" has not become a tile.
  await expect.poll(() => tiles.allInnerTexts()).toEqual(['', expect.stringContaining('Bring the keys!')]);

  await thread.button('Stop upload').waitFor({ state: 'detached' });
  await tileOf(thread, 'Photo').click();
  await page.locator('app-image-modal img.still').waitFor();
  await page.keyboard.press('Escape');
  await tileOf(thread, 'Bring the keys!').click();
  await thread.isAbout('Bring the keys');
  await thread.button(/^Close thread/).click();
  await thread.closed();
});

test('a thread with nothing new but an attachment opens where that is seen, and its button leads back there', async () => {
  const { page, backend } = shared;
  await resizeWindow(page, 1366, 728);
  const [{ messageId: threadId }] = await backend.control.write({ from: seeded.ben, to: seeded.ana, text: 'Sea charts' });
  // Her own replies are read.
  await backend.control.write({ from: seeded.ana, to: seeded.ben, threadId, text: 'Noted', count: 30 });
  // The layout is what makes a message in a thread an attachment instead of a reply.
  const attachment = { attach: 'file', fields: { layout: MessageLayout.note } } as const;
  await backend.control.write({ from: seeded.ben, to: seeded.ana, threadId, text: 'The harbour', ...attachment });
  await column.root.getByText('1 unread in threads').waitFor();
  const thread = await Thread.openFrom(column.row('Sea charts'));
  const view = thread.root.locator('app-thread-view[aria-busy="false"]');
  const unread = thread.button('Jump to first unread attachment');
  // True while the button's top edge is below that of the scrolling view. Scrolled past, it lies
  // higher: with the view at 120, a button at 300 is seen and one at -400 is not.
  const isSeen = async () => (await unread.boundingBox())!.y > (await view.boundingBox())!.y;
  await unread.getByText('1 unread attachment').waitFor();
  await expect.poll(isSeen).toBe(true);
  await thread.button('Latest messages').waitFor();

  await view.evaluate((view) => view.scrollTo(0, view.scrollHeight / 2));
  await expect.poll(isSeen).toBe(false);
  // No reply is new, so the count of 1 is the attachment, and the button leads up to the strip
  // instead of down to the last reply.
  await thread.button('1 New message').click();
  await expect.poll(isSeen).toBe(true);
  await thread.button(/^Close thread/).click();
  await thread.closed();
});

test("a peer's attachments are unread until previewed or opened, page through the strip, and have their actions", async () => {
  const { page, backend, desktop } = shared;
  const chat = { from: seeded.ben, to: seeded.ana };
  const [root] = await backend.control.write({ ...chat, text: 'Survey papers' });
  // Without a kind the attachment is a plain text.
  const attach = (text: string, attach?: AttachmentKind, count?: number) =>
    backend.control.write({ ...chat, threadId: root.messageId, text, attach, count, fields: { layout: MessageLayout.note } });
  const thread = await Thread.openFrom(column.row('Survey papers'));
  // The thread is open and loaded before the first attachment arrives, and still all of them count
  // as unread: one file and five texts make 6.
  await thread.root.locator('app-thread-view[aria-busy="false"]').waitFor();
  await attach('Power and fuses', 'file');
  const texts = await attach('A remark that takes up a whole tile of the rail', undefined, 5);
  const pill = thread.button('Jump to first unread attachment');
  await pill.getByText('6 unread attachments').waitFor();
  expect(await barriersIn(page)).toEqual([]);
  // The root is Ben's; on her own message, in the first test, Ana is offered this button.
  expect(await thread.button('Add attachment').count()).toBe(0);

  const newest = tileOf(thread, texts[4].msg);
  await newest.hover();
  await page.locator('app-rail-preview').getByText(texts[4].msg).waitFor();
  await pill.getByText('5 unread attachments').waitFor();
  await tileOf(thread, texts[3].msg).hover();
  await page.locator('app-rail-preview').getByText(texts[3].msg).waitFor();
  await pill.getByText('4 unread attachments').waitFor();
  // Both previews have been counted, 6 to 5 to 4. The pointer returns to the newest tile, which is
  // the first of the strip, and its "Reply" is pressed there.
  await newest.hover();
  await thread.root.locator('app-rail-tile').first().getByRole('button', { name: 'Reply', exact: true }).click();
  await thread.root.getByText(/^Replying to /).waitFor();
  await backend.control.delete({ person: seeded.ben, messageId: texts[4].messageId });
  await newest.waitFor({ state: 'detached' });

  // The file was attached first and so is the oldest. The strip pages to its far end, where
  // nothing is left to page on to.
  await pill.click();
  await thread.button('Next attachments').waitFor({ state: 'detached' });
  await tileOf(thread, 'launch-plan.pdf').click();
  await page
    .getByRole('dialog')
    .filter({ hasText: 'Download this file to open it' })
    .getByRole('button', { name: 'Download' })
    .click();
  await page.locator('.vm-toast--file').waitFor();
  // The download counts as opening: the file and three texts were unread, now the three texts are.
  // A second click opens the file itself.
  await pill.getByText('3 unread attachments').waitFor();
  await tileOf(thread, 'launch-plan.pdf').click();
  await desktop.opened(/launch-plan\.pdf$/);
  await thread.button('Previous attachments').click();
  await thread.button('Next attachments').waitFor();

  // Quotes the newest attachment that is left, since the one after it has been deleted. The button
  // first takes the strip away to the older ones, so that the click on the quote has to bring it
  // back to the start.
  const quoteJson = JSON.stringify({ quoteType: 'Replied', sourceMessageId: texts[3].messageId, sourceMessage: 'A remark' });
  await backend.control.write({ ...chat, threadId: root.messageId, text: 'About that', fields: { quoteJson } });
  await pill.click();
  await thread.button('Previous attachments').waitFor();
  await thread.row('About that').locator('replied').click();
  await thread.button('Previous attachments').waitFor({ state: 'detached' });
  expect(await desktop.pageErrors()).toEqual([]);
});

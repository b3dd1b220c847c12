/*
 * Forwards, attaches, replies and deletes through the forward dialog and by dragging, and compares
 * what the desktop shows with what other people's phones received. The tests share one signed-in
 * desktop, Ana's, and one backend, so each starts with the messages and the layout that earlier
 * ones left. The usual path is that messages are written through the backend, chosen or picked up
 * in their row, confirmed in the dialog or a prompt, and then looked up by copiesAt, which tells
 * copies by the source id in their quote.
 */
import type { Locator, Page } from 'playwright-core';
import { contentOf, isTombstone, MessageLayout, quoteOf, type RelayJson } from '@core/records';
import { projectPath } from '../../backend/project';
import { cellOf, chooseInListMenu, resizeWindow, shownColumns } from '../support/chat-page';
import { Column } from '../support/column';
import { editorOf } from '../support/composer';
import { fillDisk } from '../support/database';
import { drag, moveTo, pickUp, tick } from '../support/dragging';
import { rememberClass, rememberToasts, toastShown } from '../support/moments';
import { Sidebar } from '../support/sidebar';
import { seeded, shareSignedIn } from '../support/signed-in';
import { Thread } from '../support/thread';

const { allHands, ana, ben, cleo, design, dov, weekend } = seeded;
const shared = shareSignedIn({
  backend: { manner: 'receives' },
  // All hands starts out restricted, which is why the dialog lists it as disabled and a drop on
  // its row is refused.
  prepare: ({ control }) =>
    control.request({ person: cleo, method: 'PUT', path: `/v2/group/${allHands}`, body: { access_preset: 'restricted' } }),
});
let page: Page;
let sidebar: Sidebar;

// The default layout is where tests begin; one that switches to the split view and has others
// after it must switch back.
beforeAll(async () => {
  page = shared.page;
  sidebar = new Sidebar(page);
  await rememberToasts(page);
  await resizeWindow(page, 1500, 1000);
  await chooseInListMenu(page, 'Change to default layout');
});
afterEach(async () => expect(await shared.desktop.pageErrors()).toEqual([]));

const dialog = () => page.locator('forward-modal');
const prompt = () => page.getByRole('alertdialog');
const preview = () => page.locator('app-drag-preview');
const bubble = (row: Locator) => row.locator('.vm-bubble');
const rowOf = (within: Page | Locator, { messageId }: RelayJson) =>
  within.locator(`app-message-list-row[data-message-id="${messageId}"]`);

async function write(from: string, to: string, text: string, more: object = {}): Promise<RelayJson> {
  return (await shared.backend.control.write({ from, to, text, ...more }))[0];
}

/** The copies of these messages that a person's phone has deciphered, in their order, once there are that many. */
async function copiesAt(person: string, sources: RelayJson[], count = sources.length): Promise<RelayJson[]> {
  const isCopy = (message: RelayJson) => sources.some(({ messageId }) => messageId === quoteOf(message).forwardedSourceMessageId);
  const copies = async () => (await shared.backend.control.received({ person })).filter(isCopy);
  // The number has to match exactly, not merely be reached. A count of 0 is met by the first empty
  // answer, so callers wait for some visible outcome before they ask for it.
  await expect.poll(copies).toHaveLength(count);
  // Sorted by sequenceId so that callers can destructure by position or compare with the order of
  // the sources.
  return (await copies()).sort((a, b) => a.sequenceId - b.sequenceId);
}

async function choose(row: Locator, entry: string): Promise<void> {
  await bubble(row).click({ button: 'right' });
  await page.getByRole('menuitem', { name: entry, exact: true }).click();
}

async function answer(question: string, button: string): Promise<void> {
  await prompt().getByText(question, { exact: true }).waitFor();
  await prompt().getByRole('button', { name: button, exact: true }).click();
}

test('the dialog forwards a picture with its attachments to somebody new, and the copy leads back to its original', async () => {
  await Column.open(page, design);
  const picture = await write(ben, design, 'The lake', { attach: 'picture' });
  // The threadId alone makes a reply; together with the note layout it makes an attachment. The
  // forward takes the second kind along and leaves the first behind.
  const asAttachment = { threadId: picture.messageId, fields: { layout: MessageLayout.note } };
  const file = await write(ben, design, 'The plan', { ...asAttachment, attach: 'file' });
  const reply = await write(ben, design, 'Just a reply', { threadId: picture.messageId });
  const remark = await write(ben, design, 'A remark', asAttachment);
  await rowOf(page, await write(ben, design, 'That is all')).waitFor();

  await choose(rowOf(page, picture), 'Forward');
  await dialog().getByRole('button', { name: 'Only Owner/Admins can send messages', disabled: true }).waitFor();
  // Typed without a click: the search field must have the focus as soon as the dialog is open.
  await page.keyboard.type('nobody');
  await dialog().getByText('No contact found!').waitFor();
  await dialog().getByRole('searchbox').fill('DOV');
  await expect.poll(() => dialog().locator('h3').allInnerTexts()).toEqual(['All Chats']);
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Enter');

  // Four sources but three copies: the picture, the file and the remark. The reply gets none, and
  // the sorting puts the picture's copy first.
  const [copy, ...attachments] = await copiesAt(dov, [picture, file, reply, remark], 3);
  const { attachmentKey, attachmentIV, contentUrls } = picture;
  // Key, IV and addresses equal those of the original, so the copy refers to the same stored file;
  // the sender is now Ana.
  expect(copy).toMatchObject({
    msg: 'The lake',
    fromLinkId: ana,
    senderName: 'Ana Ruiz',
    attachmentKey,
    attachmentIV,
    contentUrls,
  });
  // Both must be falsy: the copy stands on its own in a chat with one person, outside any group or
  // thread.
  expect(copy.groupId || copy.threadId).toBeFalsy();
  const inItsThread = { threadId: copy.messageId, layout: MessageLayout.note };
  expect(attachments).toMatchObject([
    { ...inItsThread, msg: 'The plan', contentUrls: file.contentUrls },
    { ...inItsThread, msg: 'A remark' },
  ]);

  await expect.poll(() => shownColumns(page)).toEqual([dov]);
  await rowOf(page, copy).getByText('Forwarded').waitFor();
  const image = bubble(rowOf(page, copy)).locator('img').first();
  // An img element exists before its picture does; naturalWidth stays 0 until the image data has
  // been loaded.
  await expect.poll(() => image.evaluate((element: HTMLImageElement) => element.naturalWidth)).toBeGreaterThan(0);
  // Has to run before the jump, because the check below looks for the trace of a highlight that
  // may already be gone.
  await rememberClass(page, 'selected-message');
  await choose(rowOf(page, copy), 'View original');
  await rowOf(page, picture).locator('.had-selected-message').waitFor();
});

test('no row of the dialog moves under the pointer while others write', async () => {
  await Column.open(page, ben);
  await choose(rowOf(page, await write(ben, ana, 'For one of them')), 'Forward');
  await dialog().locator('.vm-row').nth(2).hover();
  const names = () => dialog().locator('.vm-row__name').allInnerTexts();
  const before = await names();
  const last = await write(dov, ana, 'It is me');
  // The sidebar row shows that the desktop has the news; before that, unchanged names in the
  // dialog would prove nothing.
  await sidebar.row(dov).getByText('It is me').waitFor();
  expect(last.msg).toBe('It is me');
  expect(await names()).toEqual(before);
  await page.keyboard.press('Escape');
});

test('a forward that cannot be stored says so, and the dialog serves another try', async () => {
  await Column.open(page, ben);
  const message = await write(ben, ana, 'Pass it on');
  await choose(rowOf(page, message), 'Forward');
  const target = dialog().getByRole('button', { name: 'Weekend' });

  const freeSpace = await fillDisk(page, 'messages');
  await target.click();
  await toastShown(page, 'Forward failed');
  await freeSpace();
  await page.keyboard.type('week');
  await page.keyboard.press('Enter');
  expect(await copiesAt(cleo, [message])).toMatchObject([{ msg: 'Pass it on', groupId: weekend }]);
  await expect.poll(() => shownColumns(page)).toEqual([weekend]);
});

test('the dialog sends nothing into a group that was restricted, nor a message that was deleted, since it opened', async () => {
  const { control } = shared.backend;
  const restrict = (access_preset: string) =>
    control.request({ person: cleo, method: 'PUT', path: `/v2/group/${allHands}`, body: { access_preset } });
  await Column.open(page, ben);
  const message = await write(ben, ana, 'Regretted');
  await choose(rowOf(page, message), 'Forward');
  // The dialog stays open across both changes and has to follow them, first without a search and
  // then with its results filtered.
  await restrict('');
  await dialog().getByRole('button', { name: 'All hands', disabled: false }).waitFor();
  await dialog().getByRole('searchbox').fill('all hands');
  // Leaves the group restricted again, as the drag test further down expects it.
  await restrict('restricted');
  await dialog().getByRole('button', { name: 'All hands', disabled: true }).waitFor();

  await control.delete({ person: ben, messageId: message.messageId });
  // The desktop must have learned of the deletion before a target is chosen, while the dialog
  // opened for that message is still there.
  await rowOf(page, message).getByText('Regretted').waitFor({ state: 'detached' });
  await dialog().getByRole('searchbox').fill('cleo');
  await dialog().getByRole('button', { name: 'Cleo Marsh' }).click();
  await toastShown(page, 'Message is no longer available');
  await dialog().waitFor({ state: 'detached' });
  await copiesAt(cleo, [message], 0);
});

test('a picture that is forwarded without a connection shows at once, and arrives later', async () => {
  const { control } = shared.backend;
  const column = await Column.open(page, ben);
  const picture = await write(ben, ana, 'For later', { attach: 'picture' });
  // The picture has to be loaded before the connection goes, since the copy is then shown from
  // what the desktop already has.
  await bubble(rowOf(page, picture)).locator('img').waitFor();
  await control.switch('offline', 'all');
  await choose(rowOf(page, picture), 'Forward');
  await dialog().getByRole('button', { name: 'Weekend' }).click();
  await column.root.waitFor({ state: 'hidden' });
  await bubble(new Column(page, weekend).row('For later')).locator('img').waitFor();
  await control.reset();
  await copiesAt(cleo, [picture]);
});

test('ticked messages are dragged to a row of the list in their order, and a row that takes none says so', async () => {
  const column = await Column.open(page, ben);
  const lines = await shared.backend.control.write({ from: ben, to: ana, text: 'Line', count: 5 });
  await tick(rowOf(page, lines[4]));
  await tick(rowOf(page, lines[0]));
  await tick(rowOf(page, lines[2]), { asRange: true });
  // Neither the shortcut nor the right-click may change the selection or open a menu.
  await page.keyboard.press('Control+u');
  await bubble(rowOf(page, lines[4])).click({ button: 'right' });
  await column.root.getByText('Selected 4 messages').waitFor();
  expect(await page.getByRole('menu').count()).toBe(0);
  await pickUp(rowOf(page, lines[4]));
  await preview().getByText('4 messages selected').waitFor();
  expect(await page.locator('.drag-forward-delete-zone').count()).toBe(0);
  await moveTo(sidebar.row(design));
  await preview().getByText('Forward to Design').waitFor();
  await page.mouse.up();
  await prompt().getByRole('button', { name: 'Cancel' }).click();
  await column.root.getByText('Selected 4 messages').waitFor();
  await drag(rowOf(page, lines[4]), sidebar.row(design));
  await answer('Forward to Design?', 'Forward');
  expect((await copiesAt(cleo, lines, 4)).map(({ msg }) => msg)).toEqual(['Line 1', 'Line 2', 'Line 3', 'Line 5']);
  expect(await page.locator('app-drag-layer').count()).toBe(0);

  await sidebar.root.getByRole('button', { name: '+ Show more' }).click();
  // The hint belongs to the drag and may be gone once it ends, so it is awaited while the drag
  // runs.
  await Promise.all([page.getByText('Forwarding not allowed').waitFor(), drag(rowOf(page, lines[3]), sidebar.row(allHands))]);
  await toastShown(page, 'You cannot forward to this conversation');
  expect(await prompt().count()).toBe(0);
});

test('every kind of file arrives with all that it takes to open it', async () => {
  const column = await Column.open(page, weekend);
  const files: RelayJson[] = [];
  for (const attach of ['video', 'gif', 'voice', 'audio', 'file', 'contact'])
    files.push(await write(dov, weekend, '', { attach }));
  const last = rowOf(column.root, files.at(-1)!);
  await last.waitFor();
  await tick(rowOf(column.root, files[0]));
  await tick(last, { asRange: true });
  await drag(last, sidebar.row(cleo));
  await answer('Forward to Cleo Marsh?', 'Forward');

  // Reduces a message to what opening its file takes. Ids, sender and conversation differ between
  // source and copy and are left out; the fields of contentOf come last and would replace one of
  // the same name.
  const fileOf = (message: RelayJson) => {
    const { contentType, attachmentKey, attachmentIV, contentUrls, contentRemoteFileIds, thumbUrls } = message;
    return { contentType, attachmentKey, attachmentIV, contentUrls, contentRemoteFileIds, thumbUrls, ...contentOf(message) };
  };
  expect((await copiesAt(cleo, files)).map(fileOf)).toEqual(files.map(fileOf));
});

// The endings are functions because page is still undefined when this table is built, before
// beforeAll has run.
test.each<[string, () => Promise<unknown>]>([
  ['Escape', () => page.keyboard.press('Escape')],
  ['a lost window', () => page.evaluate(() => dispatchEvent(new Event('blur')))],
  ['a lost pointer', () => page.evaluate(() => dispatchEvent(new PointerEvent('pointercancel', { pointerId: 1 })))],
])('%s ends a drag and does nothing else', async (name, end) => {
  const column = await Column.open(page, ben);
  await pickUp(rowOf(page, await write(ben, ana, name)));
  await moveTo(sidebar.row(design));
  await end();
  await preview().waitFor({ state: 'detached' });
  // The button was still held down; letting go over Design must not count as a drop.
  await page.mouse.up();

  await expect.poll(() => editorOf(column.root).evaluate((editor) => editor.matches(':focus'))).toBe(true);
  expect(await page.locator('.drag-forward-active, .is-drop, app-drag-cancel-mark, app-drag-prompt, .disabled-ct').count()).toBe(
    0,
  );
  expect(await shownColumns(page)).toEqual([ben]);
});

test('a drop on a message attaches or replies, and the zone deletes with the attachments', async () => {
  await Column.open(page, ben);
  const theirs = await write(ben, ana, 'Any news?');
  const own = await write(ana, ben, 'My list');
  const item = await write(ben, ana, 'Socks');

  // The target decides the offer: on Ana's own message it is to attach, on Ben's, below, to reply.
  await drag(rowOf(page, item), bubble(rowOf(page, own)));
  await answer("Attach to Ana Ruiz's message in Ben Ode?", 'Attach');
  expect(await copiesAt(ben, [item])).toMatchObject([{ threadId: own.messageId, layout: MessageLayout.note }]);
  const [attachment] = await copiesAt(ben, [item]);

  await drag(rowOf(page, own), bubble(rowOf(page, theirs)));
  await prompt().getByRole('checkbox', { name: 'Include attachments' }).uncheck();
  await answer("Reply to Ben Ode's message in Ben Ode?", 'Reply');
  const [reply] = await copiesAt(ben, [own]);
  // A reply has the thread of its target, the target's text as title, and no layout; an attachment
  // would have the note layout.
  expect([reply.threadId, reply.threadTitle, reply.layout]).toEqual([theirs.messageId, 'Any news?', undefined]);

  await drag(rowOf(page, theirs), bubble(rowOf(page, own)));
  await prompt().getByRole('button', { name: 'Choose a different quick action' }).click();
  await page.getByRole('menuitem', { name: 'Reply instead', exact: true }).click();
  const [instead] = await copiesAt(ben, [theirs]);
  expect([instead.threadId, instead.layout]).toEqual([own.messageId, undefined]);
  // Asked once a later forward has arrived: by then an attachment sent along with the first reply,
  // where the box was unticked, would have come too.
  await copiesAt(ben, [attachment], 0);

  await drag(rowOf(page, own), page.getByRole('button', { name: 'Drop to delete' }));
  await answer('Delete this message?', 'Delete');
  const deletedIds = async () =>
    (await shared.backend.control.received({ person: ben })).filter(isTombstone).map(({ messageId }) => messageId);
  // The list holds all tombstones Ben has received, not just this test's, so an earlier test that
  // deletes one of Ana's messages to him would change it. The message comes before its attachment.
  await expect.poll(deletedIds).toEqual([own.messageId, attachment.messageId]);
});

test('whoever writes on after a drop answers nothing, and stays where they were', async () => {
  await chooseInListMenu(page, 'Change to split view');
  await Column.open(page, weekend);
  const column = await Column.open(page, ben);
  const own = await write(ana, ben, 'Keep this');
  await drag(rowOf(page, own), page.getByRole('button', { name: 'Drop to delete' }));
  // The focus is on the prompt itself, not on a button, so the typed words and Enter answer
  // nothing.
  await prompt().and(page.locator(':focus')).waitFor();
  await page.keyboard.type('oh no');
  await page.keyboard.press('Enter');
  await page.keyboard.press('Escape');
  await prompt().waitFor({ state: 'detached' });

  const zone = page.getByRole('button', { name: 'Drop to forward in this chat' });
  await drag(rowOf(page, own), cellOf(page, weekend).locator('app-column-header'), zone);
  await prompt().getByText('Forward to Weekend?').waitFor();
  await page.keyboard.press('Escape');
  await prompt().waitFor({ state: 'detached' });
  // Typed without a click: the focus must be back in Ben's column although the drag went to
  // Weekend's.
  await page.keyboard.type('Only for Ben');
  await expect.poll(() => editorOf(column.root).innerText()).toBe('Only for Ben');
  // Empties the draft, which would otherwise stay in the shared desktop for later tests.
  await page.keyboard.press('Control+A');
  await page.keyboard.press('Delete');
  await rowOf(page, own).getByText('Keep this').waitFor();
  await copiesAt(cleo, [own], 0);
  await chooseInListMenu(page, 'Change to default layout');
});

test('the zone takes along an attachment whose file is still going up', async () => {
  const { control } = shared.backend;
  await Column.open(page, ben);
  const own = await write(ana, ben, 'Second thoughts');
  const thread = await Thread.openFrom(rowOf(page, own));
  // Stalls the upload so that the attachment is still under way when its message is deleted.
  await control.switch('file', 'stalled-upload');
  // Registered at once, so that the backend is reset even if a later step fails.
  onTestFinished(async () => void (await control.reset()));
  const [chooser] = await Promise.all([page.waitForEvent('filechooser'), thread.button('Add attachment').click()]);
  await chooser.setFiles(projectPath('backend/samples/lake-small.jpg'));
  await thread.root.locator('app-file-tile').waitFor();
  await thread.button(/^Send$/).click();
  await thread.button('Stop upload').waitFor();
  await thread.button(/^Close thread/).click();
  await thread.closed();

  await drag(rowOf(page, own), page.getByRole('button', { name: 'Drop to delete' }));
  await prompt().getByRole('checkbox', { name: 'Include attachments', checked: true }).waitFor();
  await answer('Delete this message?', 'Delete');
  await rowOf(page, own).getByText('Second thoughts').waitFor({ state: 'detached' });
});

test('in the split view a dimmed column, a docked thread and its tiles take drops, and a floating thread keeps its drag', async () => {
  await chooseInListMenu(page, 'Change to split view');
  await Column.open(page, design);
  const root = await write(cleo, design, 'Ideas');
  const idea = await write(cleo, design, 'A first idea', { threadId: root.messageId });
  const short = await write(cleo, design, 'Or', { threadId: root.messageId });
  await rowOf(page, root).getByRole('button', { name: '2 replies' }).click();
  const floating = page.locator('thread-view-float-shell');
  await floating.locator('app-thread-view[aria-busy="false"]').waitFor();
  await pickUp(rowOf(floating, idea));
  // Leaving the floating thread ends the drag, even with the button still down; a drag within it,
  // like the next one, leads to a prompt.
  await page.mouse.move(5, 5);
  await preview().waitFor({ state: 'detached' });
  await page.mouse.up();
  await drag(rowOf(floating, idea), bubble(rowOf(floating, short)));
  await prompt().waitFor();
  const leftOf = async (box: Locator) => (await box.boundingBox())!.x;
  expect(await leftOf(prompt())).toBeGreaterThan(await leftOf(floating.locator('.thread-float-shell')));
  await page.keyboard.press('Escape');
  await floating.getByRole('button', { name: 'Dock thread to conversation columns' }).click();
  const docked = page.locator('.app-column chat-thread:has(app-thread-view)');
  const zone = page.getByRole('button', { name: 'Drop to forward in this chat' });

  // From the thread into the conversation's own column: the copy is a message of its own, with
  // neither threadId nor title.
  await drag(rowOf(docked, idea), cellOf(page, design).locator('app-column-header'), zone);
  await answer('Forward to Design?', 'Forward');
  const [copy] = await copiesAt(ben, [idea]);
  expect(copy.threadId || copy.threadTitle).toBeFalsy();
  await cellOf(page, design).locator('.active-indicator').waitFor({ state: 'detached' });

  // The way back: dropped on the thread's header, the copy joins the thread under root.
  await drag(rowOf(page, copy), docked.locator('app-thread-header'), zone);
  await answer('Forward to Design?', 'Forward');
  expect(await copiesAt(ben, [copy])).toMatchObject([{ threadId: root.messageId }]);

  const asAttachment = { threadId: root.messageId, fields: { layout: MessageLayout.note } };
  const [sketch, plan] = [await write(ana, design, 'Sketch', asAttachment), await write(ana, design, 'Plan', asAttachment)];
  const tile = ({ messageId }: RelayJson) => docked.locator(`app-rail-tile:has([data-message-id="${messageId}"])`);
  await tile(plan).waitFor();
  await drag(tile(sketch), tile(plan));
  // The prompt has the focus first, Tab moves on to a button and Enter presses it, so attaching
  // needs no mouse after the drop.
  await prompt().and(page.locator(':focus')).waitFor();
  await page.keyboard.press('Tab');
  await page.keyboard.press('Enter');
  // The thread is that of the tile dropped on, plan, and not root, to which both tiles are
  // attached.
  expect(await copiesAt(ben, [sketch])).toMatchObject([{ threadId: plan.messageId, layout: MessageLayout.note }]);
});

/*
 * Drives the composer of a running desktop program and checks what each kind of file, link preview
 * or edit becomes once it has been sent. Input goes through the page. The outcome is read from
 * what the test backend recorded for the receiving person, and attachments are fetched and
 * decrypted before their bytes or pixels are compared. A second desktop on the same backend shows
 * how the messages look elsewhere. The tests share one signed-in program, the open column and a
 * count of messages already looked at, so a test has to account for what it sends and leave the
 * column where the next one can use it. Faults such as stalled uploads are switched on in the
 * backend and reset after each test.
 */
import { createDecipheriv, randomBytes } from 'node:crypto';
import { readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Locator } from 'playwright-core';
import sharp from 'sharp';
import { contentOf, MessageLayout, quoteOf, type RelayJson } from '@core/records';
import { ARTICLE } from '../../backend/pages/preview-pages';
import { projectPath, sample } from '../../backend/project';
import { Column } from '../support/column';
import { attach, attachAs, editorOf, send, write } from '../support/composer';
import { storedRow } from '../support/database';
import { drag, tick } from '../support/dragging';
import type { Program } from '../support/program';
import { seeded, shareSignedIn, startSignedIn } from '../support/signed-in';

const { allHands, ana, ben, cleo } = seeded;
const shared = shareSignedIn({ backend: { manner: 'receives' } });
/**
 * The column that the helpers below act on. A test that opens another chat or restarts the program
 * has to assign it anew, because the helpers read it at the moment they are called.
 */
let column: Column;
/** Ana's second desktop. */
let there: Program;
/**
 * How many of Ben's received messages earlier checks have used up. It is an index into a list that
 * keeps growing.
 */
let seenCount = 0;

// Both programs open Ben's chat, but only the column of the shared desktop is kept. The second
// program's clean-ups are collected while it starts, and the returned function runs them when the
// tests are over.
beforeAll(async () => {
  const cleanUps: (() => Promise<void>)[] = [];
  there = (await startSignedIn({ backend: shared.backend }, (cleanUp) => cleanUps.push(cleanUp))).desktop;
  [column] = await Promise.all([shared.desktop, there].map(({ page }) => Column.open(page, ben)));
  return () => Promise.all(cleanUps.map((cleanUp) => cleanUp()));
});

// Takes a new starting point, so that messages an earlier test left uncounted are not taken for
// those of the next.
beforeEach(async () => void (seenCount = (await shared.backend.control.received({ person: ben })).length));

// The reset comes before the check, so a page error that fails one test does not leave its faults
// switched on for the next.
afterEach(async () => {
  await shared.backend.control.reset();
  expect(await shared.desktop.pageErrors()).toEqual([]);
});

test('files of every kind arrive in their order and whole, though their column has moved on', async () => {
  const { page, tempFolder } = shared.desktop;
  // Noise compresses badly, which makes the photo large enough for a smaller version to be worth
  // sending.
  const noise = { type: 'gaussian', mean: 128, sigma: 30 } as const;
  const photo = await sharp({ create: { width: 2000, height: 1500, channels: 3, background: 'grey', noise } })
    .jpeg()
    .toBuffer();
  // Four colours in a palette keep this PNG small, and it is expected to arrive byte for byte.
  const few = { create: { width: 600, height: 600, channels: 3, background: 'white', noise } } as const;
  const drawing = await sharp(few).png({ palette: true, colours: 4, effort: 10 }).toBuffer();
  // Small and already strongly compressed, but with a position in its Exif data and a rotation
  // flag. The position has to go while the flag has to stay, or the picture would be shown lying
  // on its side.
  const mailed = await sharp({ create: { width: 400, height: 300, channels: 3, background: 'grey', noise } })
    .withExif({ IFD3: { GPSLatitudeRef: 'N', GPSLatitude: '52/1 31/1 12/1' } })
    .withMetadata({ orientation: 6 })
    .jpeg({ quality: 20 })
    .toBuffer();
  // Stored as 400x300 with a flag for a quarter turn, so it is seen as 300x400.
  const turned = sharp({ create: { width: 400, height: 300, channels: 3, background: 'grey' } }).withMetadata({ orientation: 6 });
  // Two pictures joined as pages give a TIFF of several pages and a moving WebP from the same
  // source. Flattening either to its first page would lose content.
  const pages = sharp([drawing, sample('lake.jpg')], { join: { animated: true } });
  const [scan, moving] = [await pages.tiff().toBuffer(), await pages.webp().toBuffer()];
  const logo = await sharp({ create: { width: 60, height: 40, channels: 4, background: 'transparent' } })
    .avif()
    .toBuffer();
  const archive = randomBytes(9_000_001);
  const gone = onDisk('gone.bin', 'soon deleted');
  const samples = ['lake.gif', 'lake.mp4', 'voice.m4a', 'launch-plan.pdf'];
  await attach(
    column.root,
    onDisk('photo.JPEG', photo),
    gone,
    onDisk('drawing.png', drawing),
    onDisk('mailed.jpg', mailed),
    onDisk('scan.tif', scan),
    onDisk('moving.webp', moving),
    ...samples.map(samplePath),
    onDisk('archive.bin', archive),
    onDisk('lake.mkv', sample('lake.mp4')),
    onDisk('empty.txt', ''),
    onDisk('turned.webp', await turned.webp().toBuffer()),
    onDisk('logo.avif', logo),
    onDisk('saved-again.txt', 'First draft'),
  );
  // Name and type claim a picture here, but the bytes are text. The pasted one is the reverse: a
  // JPEG with neither type nor ending. The first is to arrive as a plain file, the second as an
  // image named pasted.jpg.
  await hand('drop', 'broken.png', 'image/png', Buffer.from('no picture'));
  await hand('paste', 'pasted', '', sample('lake.jpg'));
  await write(column.root, 'From the lake');
  // Leaving the chat and coming back must lose neither text nor files. Sixteen were attached by
  // path and two handed over, which makes the 18 tiles.
  await Column.open(page, cleo);
  column = await Column.open(page, ben);
  await expect.poll(() => column.root.locator('app-file-tile').count()).toBe(18);
  // Both files change after they were attached but before they are sent. The deleted one has to
  // fail by name without holding up the other 17, and the rewritten one has to arrive with its
  // last content.
  rmSync(gone);
  onDisk('saved-again.txt', 'Last corrections');
  await send(column.root, '');
  await confirmAlert("Couldn't upload file gone.bin. Please try again.");
  await discard('gone.bin');
  // The uploads now have to finish without their column on the screen.
  await Column.open(page, cleo);

  const messages = await arrived(17);
  // The caption goes with the first file only. The type follows from what can be shown: a moving
  // WebP counts as an animation, while the TIFF and the film named .mkv go as files. Names change
  // where the format or ending does, as from logo.avif to logo.webp.
  expect(messages.map((it) => [it.contentType, contentOf(it).name, it.msg, it.thumbUrls?.length])).toEqual([
    ['Image', 'photo.jpg', 'From the lake', 1],
    ['Image', 'drawing.png', '', 1],
    ['Image', 'mailed.jpg', '', 1],
    ['File', 'scan.tif', '', 0],
    ['Giphy', 'moving.webp', '', 1],
    ['Giphy', 'lake.gif', '', 1],
    ['Video', 'lake.mp4', '', 1],
    ['Audio', 'voice.m4a', '', 0],
    ['File', 'launch-plan.pdf', '', 1],
    ['File', 'archive.bin', '', 0],
    ['File', 'lake.mkv', '', 0],
    ['File', 'empty.txt', '', 0],
    ['Image', 'turned.webp', '', 1],
    ['Image', 'logo.webp', '', 1],
    ['File', 'saved-again.txt', '', 1],
    ['File', 'broken.png', '', 0],
    ['Image', 'pasted.jpg', '', 1],
  ]);
  // The gaps skip lake.mp4 and empty.txt. The name film therefore stands for lake.mkv, whose bytes
  // are those of the MP4 sample.
  const [picture, small, bare, scanned, animation, gif, , audio, pdf, large, film, , upright, clear, text] = messages;
  // 2000x1500 is scaled by 0.72 to 1440x1080. The thumbnail is 350 wide, and 350 x 0.75 = 262.5
  // becomes 262.
  expect([await pixelsOf(picture, picture.contentUrls), await pixelsOf(picture, picture.thumbUrls)]).toEqual([
    '1440x1080',
    '350x262',
  ]);
  expect((await open(picture, picture.contentUrls?.[0])).length).toBeLessThan(photo.length);
  await expectContent(small, drawing);
  await expectContent(scanned, scan);
  await expectContent(animation, moving);
  // The quarter turn is now in the pixels themselves, and a picture this small is not enlarged. In
  // the thumbnail it is the height that is 350.
  expect([await pixelsOf(upright, upright.contentUrls), await pixelsOf(upright, upright.thumbUrls)]).toEqual([
    '300x400',
    '262x350',
  ]);
  // Changing the format must not fill the transparent background.
  expect((await sharp(await open(clear, clear.contentUrls?.[0])).stats()).isOpaque).toBe(false);
  const { orientation, exif } = await sharp(await open(bare, bare.contentUrls?.[0])).metadata();
  // 32 bytes are just enough for the rotation: 6 for the Exif mark, 8 for the TIFF header, 2 for
  // the number of entries, 12 for one entry and 4 for the link to the next directory. Nothing is
  // left for a position.
  expect([orientation, exif?.length]).toEqual([6, 32]);
  const bareFilm = await open(film, film.contentUrls?.[0]);
  // The user data box has to disappear without a change in length. An MP4 refers to its samples by
  // their distance from the start of the file, so cutting bytes out could make those references
  // point to the wrong place.
  expect([bareFilm.length, bareFilm.includes('udta')]).toEqual([sample('lake.mp4').length, false]);
  for (const message of [gif, audio, pdf]) await expectContent(message, sample(contentOf(message).name!));
  await expectContent(large, archive);
  await expectContent(text, Buffer.from('Last corrections'));
  // Every message has a key of its own, even when many files are sent at once.
  expect(new Set(messages.map(({ attachmentKey }) => attachmentKey)).size).toBe(17);
  expect(JSON.stringify(messages)).not.toContain(tempFolder);
  // Whatever was written while converting has to be cleared away once the files are sent.
  expect(readdirSync(join(shared.desktop.dataFolder, 'conversions'))).toEqual([]);

  // 350 is the width of the thumbnail, so the bubble on the other desktop shows that and not the
  // picture of 1440.
  await expect.poll(() => widthShown(rowOf(picture, there))).toBe(350);
  await button(rowOf(large, there), 'Download').click();
  await there.page.locator('.vm-toast--file').waitFor();
  expect(readFileSync(join(there.downloadsFolder, 'archive.bin')).equals(archive)).toBe(true);
  // The page still shows Cleo's chat, and the next test expects Ben's.
  column = await Column.open(page, ben);
});

test('at its actual size a photo or film keeps every pixel and tells nothing else; as a document it is the very file', async () => {
  const taken = { IFD0: { Artist: 'Ana' }, IFD3: { GPSLatitudeRef: 'N', GPSLatitude: '52/1 31/1 12/1' } };
  const picture = sharp({ create: { width: 1600, height: 1200, channels: 3, background: 'grey' } }).withExif(taken);
  const photo = onDisk('photo.jpg', await picture.jpeg().toBuffer());
  // The added word makes sure that the source contains the mark of Exif data. As a document the
  // file has to keep it, as a picture it is converted to a JPEG without any.
  const phones = Buffer.concat([readFileSync(projectPath('e2e/shell/red-and-blue.heic')), Buffer.from('Exif')]);
  const pictures = [photo, onDisk('screen.png', await picture.png().toBuffer()), onDisk('phone.heic', phones)];
  const files = [...pictures, samplePath('lake.mp4')];
  await attach(column.root, ...files);
  await column.root.getByLabel('Actual size').check();
  await send(column.root, '');
  const sent = await arrived(4);
  expect(sent.map(({ contentType }) => contentType)).toEqual(['Image', 'Image', 'Image', 'Video']);
  // A rest element can only stand last, so the list is reversed to split off the film, and the
  // pictures are reversed once more below to match the order of the expected rows.
  const [film, ...bare] = (await Promise.all(sent.map((message) => open(message, message.contentUrls?.[0])))).reverse();
  const facts = await Promise.all(bare.reverse().map((bytes) => sharp(bytes).metadata()));
  expect(facts.map(({ format, width, exif }) => [format, width, exif])).toEqual([
    ['jpeg', 1600, undefined],
    ['png', 1600, undefined],
    ['jpeg', 128, undefined],
  ]);
  expect(film.includes('udta')).toBe(false);

  // The same files again, now as documents: there is no choice of size, and what arrives has to
  // equal the file on the disk, including the Exif data that was removed above.
  await attachAs('Document', column.root, ...files);
  expect(await column.root.getByLabel('Actual size').count()).toBe(0);
  await send(column.root, '');
  const documents = await arrived(4);
  expect(documents.map(({ contentType, thumbUrls }) => [contentType, thumbUrls?.length])).toEqual(files.map(() => ['File', 1]));
  for (const [index, path] of files.entries()) await expectContent(documents[index], readFileSync(path));
});

test('a file answers a picture, is replaced and taken away in edits, and goes into a thread', async () => {
  const { page } = shared.desktop;
  const [question] = await shared.backend.control.write({ from: ben, to: ana, text: 'And yours?', attach: 'picture' });
  // The width is 0 until the picture has loaded, and the reply is to quote it with its thumbnail.
  await expect.poll(() => widthShown(rowOf(question))).toBeGreaterThan(0);
  await quickAction(question, 'Reply');
  // The added box brings the film to more than nine million bytes without changing what is played.
  const film = Buffer.concat([sample('lake.mp4'), unplayedBox(9_000_000)]);
  await attach(column.root, samplePath('lake.jpg'), samplePath('voice.m4a'), onDisk('large.mp4', film));
  await column.root.getByLabel('Actual size').check();
  // Taking the quote away and choosing it again must leave the attached files alone. Of the three
  // messages only the first then carries the quote.
  await button(column.root, 'Remove quote').click();
  await column.root.locator('replying').waitFor({ state: 'detached' });
  await quickAction(question, 'Reply');
  await send(column.root, 'Mine');
  const [reply, second, large] = await arrived(3);
  expect([quoteOf(reply).sourceMessageId, quoteOf(second)]).toEqual([question.messageId, {}]);
  await expectContent(reply, sample('lake.jpg'));
  expect((await open(large, large.contentUrls?.[0])).length).toBe(film.length);
  await button(rowOf(large, there), 'Play video').click();
  const player = there.page.locator('video');
  // Anything above 0 means that the player has at least read the film's metadata, so the file was
  // fetched and decrypted far enough to be played.
  await expect.poll(() => player.evaluate(({ readyState }: HTMLVideoElement) => readyState)).toBeGreaterThan(0);
  await there.page.keyboard.press('Escape');
  await player.waitFor({ state: 'detached' });
  // It is opened with the reply's own key, so the quoted picture has to be encrypted anew for the
  // reply and cannot just point to the question's file.
  expect((await open(reply, reply.quoteThumbUrl)).equals(sample('lake-small.jpg'))).toBe(true);

  await beginEdit(reply);
  // An edit holds one attachment. Of the two offered here the first stays and the second is turned
  // down with an alert.
  await attach(column.root, samplePath('launch-plan.pdf'), samplePath('lake.gif'));
  await confirmAlert('one attachment at a time');
  await send(column.root, '');
  const [edit] = await arrived(1);
  const { messageId, sequenceId, createAt } = reply;
  // An edit keeps the identity, place and time of the message. Its text stays too, since nothing
  // was typed.
  expect(edit).toMatchObject({ messageId, sequenceId, createAt, contentType: 'File', msg: 'Mine' });
  expect(edit.attachmentKey).not.toBe(reply.attachmentKey);
  await expectContent(edit, sample('launch-plan.pdf'));
  // The file has a new key now, so the quoted thumbnail has to be encrypted under it as well, or
  // it could no longer be opened.
  expect((await open(edit, edit.quoteThumbUrl)).equals(sample('lake-small.jpg'))).toBe(true);
  for (const desktop of [shared.desktop, there]) await rowOf(reply, desktop).getByText('launch-plan.pdf').waitFor();

  await leaveUnchanged(reply);
  await beginEdit(reply);
  await send(column.root, ', the plan');
  // Typing goes on at the end of the old text. The same addresses show that the file was not
  // uploaded a second time.
  expect(await arrived(1)).toMatchObject([{ msg: 'Mine, the plan', contentUrls: edit.contentUrls }]);
  await beginEdit(reply);
  await button(column.root, 'Remove').click();
  await send(column.root, '');
  expect(await arrived(1)).toMatchObject([{ messageId, contentType: 'Text', contentUrls: [], attachmentKey: '' }]);

  await quickAction(question, 'Reply in thread');
  const thread = page.locator('chat-thread').filter({ has: page.locator('app-thread-view') });
  await editorOf(thread).focus();
  // The wait is set up before the keys that open the chooser and is awaited only afterwards. Begun
  // later, it could miss the event.
  const chooser = page.waitForEvent('filechooser');
  await page.keyboard.press('Control+u');
  await page.getByRole('menuitem', { name: 'Photo', exact: true }).press('Enter');
  await (await chooser).setFiles(samplePath('lake.gif'));
  await thread.locator('app-file-tile').waitFor();
  await send(thread, '');
  expect(await arrived(1)).toMatchObject([{ threadId: question.messageId, contentType: 'Giphy' }]);
  await page.keyboard.press('Control+w');
  await thread.waitFor({ state: 'detached' });
});

test('a typed link gets its card, is tried again after a failure, and is edited under a new key', async () => {
  const { control, deployment } = shared.backend;
  const addresses = [ARTICLE.path, '/preview/redirect', '/preview/slow'].map((path) => new URL(path, deployment.apiBaseUrl).href);
  const [article, other, slow] = addresses;
  const card = column.root.locator('app-composer-link');
  await write(column.root, `See ${article}`);
  await card.getByText(ARTICLE.title).waitFor();
  // One request for an upload address fails, which stops the link with its preview picture. The
  // plain text sent after it must not wait for it.
  await control.switch('status', 500, { match: 'file-signed-url', times: 1 });
  await send(column.root, '', 'Meanwhile');
  expect(await arrived(1)).toMatchObject([{ contentType: 'Text', msg: 'Meanwhile' }]);
  await button(column.root, 'Not sent. Try again').click();
  const [link] = await arrived(1);
  expect(contentOf(link)).toMatchObject({ url: article, name: ARTICLE.title, description: ARTICLE.description });
  for (const desktop of [shared.desktop, there]) await expect.poll(() => widthShown(rowOf(link, desktop))).toBe(350);
  // After the retry the link stands last, below the text that overtook it.
  await expect.poll(async () => (await column.messageIds()).at(-1)).toBe(link.messageId);

  await write(column.root, article);
  await card.getByText(ARTICLE.title).waitFor();
  // Typing over everything removes the link, so its card must not go along with the new text.
  await shared.desktop.page.keyboard.press('Control+a');
  await shared.desktop.page.keyboard.type('See you tomorrow!\n');
  expect(await arrived(1), 'after all was written anew').toMatchObject([{ contentType: 'Text', msg: 'See you tomorrow!' }]);

  await write(column.root, article);
  await card.getByText(ARTICLE.title).waitFor();
  // The card on display belongs to the former link. The new one has none yet, so the message goes
  // as plain text instead of waiting or taking the wrong card.
  await editorOf(column.root).fill(slow);
  await send(column.root, '');
  expect(await arrived(1)).toMatchObject([{ contentType: 'Text', msg: slow }]);

  await leaveUnchanged(link);
  await beginEdit(link);
  await card.locator('img').waitFor();
  await send(column.root, ' today');
  // The link itself is the same, so its preview picture is kept and not uploaded again.
  expect(await arrived(1)).toMatchObject([{ msg: `See ${article} today`, thumbUrls: link.thumbUrls }]);

  await beginEdit(link);
  await editorOf(column.root).fill(other);
  // Waits for the card of the new address, as the card of the old one may still be there right
  // after the text changes.
  await card.locator(`[data-url="${other}"]`).waitFor();
  await send(column.root, '');
  const [edit] = await arrived(1);
  expect([edit.messageId, contentOf(edit).url, edit.attachmentKey === link.attachmentKey]).toEqual([
    link.messageId,
    other,
    false,
  ]);
  expect(await pixelsOf(edit, edit.thumbUrls)).toMatch(/^350x/);

  const { messageId } = link;
  // What must be left once a card is gone: a text message under the same id, without preview data,
  // pictures or key.
  const bare = { messageId, contentType: 'Text', contentJson: '', thumbUrls: [], attachmentKey: '' };
  await beginEdit(edit);
  await editorOf(column.root).fill(slow);
  await send(column.root, '');
  expect(await arrived(1), 'before there is a card for the new link').toMatchObject([{ ...bare, msg: slow }]);
  // Gives the message a card again and returns with a new edit already open, so that the caller
  // can go straight on to remove the card or the link.
  const addCard = async (text: string) => {
    await beginEdit(edit);
    await editorOf(column.root).fill(text);
    await card.getByText(ARTICLE.title).waitFor();
    await send(column.root, '');
    expect(await arrived(1)).toMatchObject([{ messageId, contentType: 'WebLink' }]);
    await beginEdit(edit);
  };
  await addCard(`${article} again`);
  await button(card, 'Remove link preview').click();
  await send(column.root, '');
  expect(await arrived(1), 'without the preview').toMatchObject([{ ...bare, msg: `${article} again` }]);
  await addCard(`${article} once more`);
  await editorOf(column.root).fill('Never mind');
  await send(column.root, '');
  expect(await arrived(1), 'without the link').toMatchObject([{ ...bare, msg: 'Never mind' }]);
  for (const desktop of [shared.desktop, there]) {
    await rowOf(edit, desktop).locator('web-link-preview').waitFor({ state: 'detached' });
  }
});

test('an edit whose file is stopped or fails leaves the message as it was, and the next one begins with its text', async () => {
  const { control } = shared.backend;
  await attach(column.root, samplePath('lake.jpg'));
  await send(column.root, 'The lake');
  const [sent] = await arrived(1);
  const width = await widthShown(rowOf(sent));
  const replace = async (path: string) => {
    await beginEdit(sent);
    await attach(column.root, path);
    await send(column.root, ' plan');
  };
  // The bubble shows the new file while it is uploading. After a stop or a failure its picture,
  // its text and the missing edit mark all have to be as before.
  const expectFormer = async () => {
    await expect.poll(() => widthShown(rowOf(sent))).toBe(width);
    await expect.poll(() => rowOf(sent).locator('.vm-text').textContent()).toBe('The lake');
    expect(await rowOf(sent).getByText('Edited').count()).toBe(0);
  };

  await control.switch('file', 'stalled-upload');
  await replace(samplePath('launch-plan.pdf'));
  await rowOf(sent).getByText('launch-plan.pdf').waitFor();
  await button(rowOf(sent), 'Stop upload').click();
  await expectFormer();
  await control.reset();
  await control.switch('file', 'broken-upload');
  const small = sharp({ create: { width: 60, height: 40, channels: 3, background: 'grey' } });
  await replace(onDisk('small.jpg', await small.jpeg().toBuffer()));
  await confirmAlert("Couldn't upload file small.jpg");
  await expectFormer();
  expect(await arrived(0)).toEqual([]);
  await beginEdit(sent);
  await send(column.root, '!');
  // Each failed edit leaves its text for the next: "The lake" became "The lake plan", then "The
  // lake plan plan", and now gets its "!". The file is still the first one, as neither replacement
  // was uploaded.
  expect(await arrived(1)).toMatchObject([{ msg: 'The lake plan plan!', contentUrls: sent.contentUrls }]);
});

test('the bubble of a photo has its final shape from the start', async () => {
  const tall = sharp({ create: { width: 300, height: 900, channels: 3, background: 'grey' } });
  await attach(column.root, onDisk('tall.jpg', await tall.jpeg().toBuffer()));
  await column.root.locator('app-file-tile img').waitFor();
  // The set stays in the page and is reached through a handle, so it can be read after the message
  // has been sent.
  const shapes = await column.list.evaluateHandle((list) => {
    // This collection is live. With the number of boxes taken before sending, the box at that
    // index is the new one as soon as it exists, and each later change to the list notes its shape
    // again. A bubble that changed its proportions would leave two entries.
    const boxes = list.getElementsByTagName('app-media-box') as HTMLCollectionOf<HTMLElement>;
    const [shapes, count] = [new Set<string>(), boxes.length];
    const note = () => boxes.length > count && shapes.add(boxes[count].style.aspectRatio);
    new MutationObserver(note).observe(list, { subtree: true, childList: true, attributes: true });
    return shapes;
  });
  await send(column.root, '');
  const [{ messageId }] = await arrived(1);
  await expect.poll(column.messageIds).toContain(messageId);
  expect(await shapes.evaluate((shapes) => shapes.size)).toBe(1);
});

test('files keep their places between the lines, and go as they were sent when there is a connection again', async () => {
  const { control } = shared.backend;
  await control.switch('offline', 'all');
  await send(column.root, 'Look');
  await attach(column.root, samplePath('lake.mp4'), onDisk('plan.bin', 'As it was sent'));
  await send(column.root, '', 'What do you think?');
  await column.root.getByText('What do you think?').waitFor();
  const planId = await column.rows.filter({ hasText: 'plan.bin' }).getAttribute('data-message-id');
  const plan = () => storedRow(shared.desktop.page, 'messages', planId!);
  // Waits until the stored message is no longer being prepared. If the file were overwritten
  // sooner, it would be open which of the two contents was picked up.
  await expect.poll(plan).not.toHaveProperty('preparation', 'smaller');
  onDisk('plan.bin', 'And as it was written on');
  await control.reset();
  // Sorted by the order the backend gave them, which has to match both the order of sending and
  // the last four rows of the column.
  const messages = (await arrived(4)).sort((a, b) => a.sequenceId - b.sequenceId);
  expect(messages.map((it) => [it.contentType, it.msg])).toEqual([
    ['Text', 'Look'],
    ['Video', ''],
    ['File', ''],
    ['Text', 'What do you think?'],
  ]);
  await expectContent(messages[2], Buffer.from('As it was sent'));
  expect((await column.messageIds()).slice(-4)).toEqual(messages.map(({ messageId }) => messageId));
});

test('an upload goes on after a restart; one that was stopped or failed waits, and arrives with the time of its retry', async () => {
  const { backend, desktop } = shared;
  const [large, small] = [randomBytes(34_000_000), randomBytes(100)];
  const row = (name: string) => column.rows.filter({ hasText: name });
  await backend.control.switch('file', 'stalled-upload');
  await attach(column.root, onDisk('large.bin', large), onDisk('deleted.bin', small), onDisk('cut.bin', small));
  await send(column.root, '');
  // A ring that no longer spins marks the upload as under way, so what follows interrupts it and
  // does not merely remove it from a queue.
  await row('large.bin').locator('.vm-ring:not(.vm-ring--spin)').waitFor();
  await discard('deleted.bin');
  await button(row('large.bin'), 'Stop upload').click();
  await button(row('large.bin'), 'Not sent. Try again').waitFor();
  // This one is neither stopped nor deleted. The restart cuts it off, and it alone has to go on by
  // itself.
  await row('cut.bin').locator('.vm-ring:not(.vm-ring--spin)').waitFor();

  // The fault has to be gone before the restart, or the upload would stall again when it is
  // resumed.
  await backend.control.reset();
  await desktop.restart();
  column = await Column.open(desktop.page, ben);
  // Exactly one may arrive: the file that was stopped by hand waits for its retry, and the deleted
  // one is gone for good.
  const [cut] = await arrived(1);
  await expectContent(cut, small);

  await backend.control.switch('file', 'broken-upload');
  await attach(column.root, onDisk('one.bin', small), onDisk('two.bin', small));
  await send(column.root, '');
  await confirmAlert("Couldn't upload files one.bin, two.bin. Please try again.");
  await backend.control.reset();
  // Retried in another order than they were sent in, so that the order of arrival shows which of
  // the two counts.
  for (const name of ['two.bin', 'one.bin', 'large.bin']) await button(row(name), 'Not sent. Try again').click();
  const messages = await arrived(3);
  expect(messages.map((message) => contentOf(message).name)).toEqual(['two.bin', 'one.bin', 'large.bin']);
  await expectContent(messages[2], large);
  await expect.poll(() => column.root.locator('app-upload-progress-status-ui').count()).toBe(0);
  expect((await column.messageIds()).slice(-3)).toEqual(messages.map(({ messageId }) => messageId));
  expect(await row('deleted.bin').count()).toBe(0);
});

test('where a thread is the one way to answer, it is offered under what the others have got', async () => {
  const { control } = shared.backend;
  // Cleo changes the group's access, so the rule reaches the open column from outside. The last
  // call puts the empty preset back.
  const setAccess = (access_preset: string) =>
    control.request({ person: cleo, method: 'PUT', path: `/v2/group/${allHands}`, body: { access_preset } });
  column = await Column.open(shared.desktop.page, allHands);
  await send(column.root, 'My part');
  await control.switch('file', 'stalled-upload');
  await attach(column.root, onDisk('part.bin', 'mine'));
  await send(column.root, '');
  const file = column.rows.filter({ hasText: 'part.bin' });
  await button(file, 'Stop upload').waitFor();

  await setAccess('restricted');
  const answer = { name: 'Open replies: Reply' };
  // Once the button stands under the message that was delivered, the new access is in force. Only
  // then does its absence under the unsent file mean anything.
  await column.row('My part').getByRole('button', answer).waitFor();
  expect(await file.getByRole('button', answer).count()).toBe(0);
  await button(file, 'Stop upload').click();
  await button(file, 'Not sent. Try again').waitFor();
  expect(await file.getByRole('button', answer).count()).toBe(0);
  await discard('part.bin');
  await setAccess('');
});

test.each(['quits', 'is killed'])(
  'ten photos with a caption, and ten forwarded messages, arrive once and in order though the program %s at once',
  async (end) => {
    const { backend, desktop } = shared;
    const lines = await backend.control.write({ from: ben, to: ana, text: end, count: 10 });
    // Puts the file into the thread of the first line as a note, which is shown in the row of that
    // line and is forwarded together with it.
    const inItsThread = { threadId: lines[0].messageId, fields: { layout: MessageLayout.note } };
    const [plan] = await backend.control.write({ from: ben, to: ana, text: 'The plan', attach: 'file', ...inItsThread });
    column = await Column.open(desktop.page, ben);
    await attach(column.root, ...Array.from({ length: 10 }, (_, index) => onDisk(`${end} ${index}.jpg`, sample('lake.jpg'))));
    await write(column.root, `It ${end}`);
    await Column.open(there.page, ben);
    const target = there.page.locator(`[id="convo_${cleo}"]`).first();
    await rowOf(lines[0], there).getByText('launch-plan.pdf').waitFor();
    await tick(rowOf(lines[0], there));
    // Ticks everything from the first line to the tenth, after which dragging one ticked row takes
    // them all along.
    await tick(rowOf(lines[9], there), { asRange: true });
    await target.scrollIntoViewIfNeeded();
    await drag(rowOf(lines[9], there), target);
    // Forwarding on one desktop and sending on the other start together, so both programs are
    // interrupted in the middle of their work.
    await Promise.all([
      there.page.getByRole('alertdialog').getByRole('button', { name: 'Forward', exact: true }).click(),
      editorOf(column.root).press('Enter'),
    ]);
    if (end === 'quits') await Promise.all([desktop.stop(), there.stop()]);
    else {
      // As long as nothing of it shows, nothing claims to be sent.
      await Promise.all([column.row(`It ${end}`).waitFor(), target.filter({ hasText: `${end} 10` }).waitFor()]);
      await Promise.all([desktop.kill(), there.kill()]);
    }
    await Promise.all([desktop.start(), there.start()]);

    // What was under way when the program was killed comes once more, and everybody takes it for the same message.
    const arrivedAt = async (person: string) => {
      const received = await backend.control.received({ person });
      // A map keeps the place of the first arrival when an id comes again, so repeats vanish
      // without disturbing the order that is checked.
      return [...new Map(received.map((message) => [message.messageId, message])).values()];
    };
    const photos = async () => (await arrivedAt(ben)).filter((it) => contentOf(it).name?.startsWith(end));
    await expect
      .poll(async () => (await photos()).map((it) => [contentOf(it).name, it.msg]))
      .toEqual(Array.from({ length: 10 }, (_, index) => [`${end} ${index}.jpg`, index === 0 ? `It ${end}` : '']));
    // Eleven ids for ten ticked lines, as the note follows directly after the line it belongs to.
    const sources = [lines[0], plan, ...lines.slice(1)].map(({ messageId }) => messageId);
    const forwarded = async () => (await arrivedAt(cleo)).map((it) => quoteOf(it).forwardedSourceMessageId ?? '');
    // Cleo also has what the other round of this test forwarded, so only ids from this round are
    // compared. The photos are told apart by the beginning of their names.
    await expect.poll(async () => (await forwarded()).filter((id) => sources.includes(id))).toEqual(sources);
    column = await Column.open(desktop.page, ben);
    // The caption was sent, so it must not come back as a draft after the restart.
    expect((await editorOf(column.root).innerText()).trim()).toBe('');
  },
);

test('an upload keeps nothing from others and ends with its chat, and none goes to somebody blocked', async () => {
  const { backend, desktop } = shared;
  const other = await Column.open(desktop.page, cleo);
  await backend.control.switch('file', 'stalled-upload', { times: 4 });
  await attach(other.root, ...[1, 2, 3, 4, 5].map((number) => onDisk(`orphan ${number}.bin`, 'with its chat')));
  await send(other.root, '');
  // Counted from 0, so this is the fourth ring. All four stalls are then taken, and the next
  // upload can show that it is not held up by them.
  await other.root.locator('.vm-ring:not(.vm-ring--spin)').nth(3).waitFor();

  column = await Column.open(desktop.page, ben);
  await attach(column.root, onDisk('meanwhile.bin', 'for somebody else'));
  await send(column.root, '');
  await arrived(1);
  // One more stall, for stopped.bin. The file after it is still unsent when Ben gets blocked.
  await backend.control.switch('file', 'stalled-upload', { times: 1 });
  const sendOne = async (name: string) => {
    await attach(column.root, onDisk(name, 'takes long'));
    await send(column.root, '');
    return column.rows.filter({ hasText: name });
  };
  const stopped = await sendOne('stopped.bin');
  await stopped.locator('.vm-ring:not(.vm-ring--spin)').waitFor();
  await (await sendOne('blocked.bin')).locator('.vm-ring').waitFor();
  const setBlocked = (blocked: boolean) =>
    backend.control.request({ person: ana, method: 'POST', path: `/v2/userpref/user/${ben}`, body: { prefs: { blocked } } });
  await setBlocked(true);
  // The block has to be known to the program before the stalled upload is released, or blocked.bin
  // might still go out.
  await column.root.getByText('Contact blocked').waitFor();

  await Column.open(desktop.page, cleo);
  await other.root
    .getByRole('button', { name: /more|menu|options/i })
    .first()
    .click();
  await desktop.page.getByRole('menuitem', { name: 'Delete chat', exact: true }).click();
  await desktop.page.getByRole('button', { name: 'Yes' }).click();
  await Column.open(desktop.page, ben);
  // Stopping the first makes way for the second, which then has to fail with an alert and not
  // reach Ben.
  await button(stopped, 'Stop upload').click();
  await confirmAlert("Couldn't upload file blocked.bin");
  const namesAtCleo = (await backend.control.received({ person: cleo })).map((message) => contentOf(message).name);
  expect(namesAtCleo.filter((name) => name?.startsWith('orphan'))).toEqual([]);
  await arrived(0);
  await setBlocked(false);
});

/** By way of its menu, before others have got it. */
async function discard(name: string): Promise<void> {
  const row = column.rows.filter({ hasText: name });
  await row.locator('.vm-bubble').click({ button: 'right' });
  await shared.desktop.page.getByRole('menuitem', { name: 'Delete', exact: true }).click();
  // Waits until the row is gone, so that callers can count rows right afterwards.
  await row.waitFor({ state: 'detached' });
}

/** What Ben's phone has got since this was last asked. */
async function arrived(count: number): Promise<RelayJson[]> {
  // Asks for the whole list each time and cuts off what was seen before. The number has to match
  // exactly, so one message too many fails just as one too few does.
  const news = async () => (await shared.backend.control.received({ person: ben })).slice(seenCount);
  await expect.poll(async () => (await news()).length).toBe(count);
  const messages = await news();
  // Moves the mark on, so a message is returned once only. One that comes late, after a call that
  // expected none, makes the next call fail.
  seenCount += messages.length;
  return messages;
}

/** Fetches and decrypts one of the message's files, as any peer would. */
async function open({ attachmentKey = '', attachmentIV = '' }: RelayJson, address = ''): Promise<Buffer> {
  const body = Buffer.from(await (await fetch(address)).arrayBuffer());
  const decipher = createDecipheriv('aes-256-gcm', Buffer.from(attachmentKey, 'base64'), Buffer.from(attachmentIV, 'base64'));
  // The last 16 bytes are the tag of AES-GCM and not content, so a file of 1,000 bytes is fetched
  // as 1,016. The tag has to be set before the end, where decryption throws if key, vector or
  // bytes do not belong together.
  decipher.setAuthTag(body.subarray(-16));
  return Buffer.concat([decipher.update(body.subarray(0, -16)), decipher.final()]);
}

async function expectContent(message: RelayJson, bytes: Buffer): Promise<void> {
  // Compares to a plain true or false, so a failure names the file instead of printing megabytes
  // of bytes.
  expect((await open(message, message.contentUrls?.[0])).equals(bytes), contentOf(message).name).toBe(true);
}

async function pixelsOf(message: RelayJson, addresses: string[] = []): Promise<string> {
  // These are the stored dimensions, without regard to a rotation flag. A picture counts as
  // upright here only if its pixels were really turned.
  const { width, height } = await sharp(await open(message, addresses[0])).metadata();
  return `${width}x${height}`;
}

/** Drops or pastes a file that lies nowhere on the disk. */
async function hand(how: 'drop' | 'paste', name: string, type: string, content: Buffer): Promise<void> {
  // The code runs inside the page, where a Node buffer does not exist, so the bytes cross over as
  // a list of numbers and become a file there.
  await editorOf(column.root).evaluate(
    (editor, { how, name, type, bytes }) => {
      const data = new DataTransfer();
      data.items.add(new File([new Uint8Array(bytes)], name, { type }));
      // One set of options serves both events: a drag event takes dataTransfer, a clipboard event
      // takes clipboardData, and each ignores the other.
      const init = { bubbles: true, cancelable: true, dataTransfer: data, clipboardData: data };
      editor.dispatchEvent(how === 'drop' ? new DragEvent(how, init) : new ClipboardEvent(how, init));
    },
    { how, name, type, bytes: [...content] },
  );
}

/**
 * Writing to a name again replaces the content under the same path, which is how tests change a
 * file after it was attached.
 */
function onDisk(name: string, content: Buffer | string): string {
  const path = join(shared.desktop.tempFolder, name);
  writeFileSync(path, content);
  return path;
}

/** An MP4 may end with a box of any size that no player reads. */
function unplayedBox(length: number): Buffer {
  const box = Buffer.alloc(length);
  // A box begins with its full length in four bytes, header included, followed by four letters for
  // its type. For 9,000,000 that is 00 89 54 40 and then "free". The rest stays zero, and the
  // length must be at least 8.
  box.writeUInt32BE(length);
  box.write('free', 4);
  return box;
}

function samplePath(name: string): string {
  return projectPath(`backend/samples/${name}`);
}

function rowOf({ messageId }: RelayJson, { page } = shared.desktop): Locator {
  // An edit keeps the message's id, so the row of the original message also finds its edited form.
  return page.locator(`app-message-list-row[data-message-id="${messageId}"]`);
}

function button(within: Locator, name: string): Locator {
  // Exact names matter: "Remove" would otherwise match "Remove quote" and "Remove link preview" as
  // well.
  return within.getByRole('button', { name, exact: true });
}

function widthShown(row: Locator): Promise<number> {
  // The width of the loaded image itself, not of its box on the screen. It is 0 while nothing has
  // loaded, which is why most callers poll it.
  return row.locator('.vm-bubble img').evaluate((image: HTMLImageElement) => image.naturalWidth);
}

async function confirmAlert(text: string): Promise<void> {
  const alert = shared.desktop.page.locator('app-alert').filter({ hasText: text });
  await alert.waitFor();
  // It comes by itself, so a blank that was meant for a text does not confirm it.
  await shared.desktop.page.keyboard.press('Space');
  // The button must still be there after the blank was pressed. If the blank had closed the alert,
  // this click would find nothing and fail.
  await button(alert, 'OK').click();
}

async function quickAction(message: RelayJson, name: string): Promise<void> {
  // The buttons stand beside the bubble's upper edge, which may be out of sight when its text is not.
  await rowOf(message)
    .locator('.vm-bubble')
    .hover({ position: { x: 30, y: 2 } });
  await button(rowOf(message), name).click();
}

async function beginEdit(message: RelayJson): Promise<void> {
  await rowOf(message).locator('.vm-meta').click({ button: 'right' });
  await shared.desktop.page.getByRole('menuitem', { name: 'Edit', exact: true }).click();
  // Waits for the edit mode to show, since text typed sooner could end up in a new message.
  await column.root.getByText('Edit Message').waitFor();
}

/** The next thing to arrive shows that nothing was sent. */
async function leaveUnchanged(message: RelayJson): Promise<void> {
  await beginEdit(message);
  await send(column.root, '');
  await column.root.getByText('Edit Message').waitFor({ state: 'detached' });
}

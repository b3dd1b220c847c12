/*
 * Works the media viewer from a chat: pictures, the thread beside them, videos and YouTube links.
 * Most tests call `receive` for a fresh message, click the button on its media and go on in
 * `viewer`, a locator that is looked up anew at each use and so serves every opening. Desktop and
 * chat are shared, so each test leaves the viewer closed for the next and undoes the switches it
 * has set in the back end. For YouTube, `FAKE_PLAYER` writes each command into its own page, where
 * the test reads it.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Locator } from 'playwright-core';
import type { AttachmentKind } from '../../backend/device/attachments';
import { sample } from '../../backend/project';
import { resizeWindow } from '../support/chat-page';
import { Column } from '../support/column';
import { editorOf, send, write } from '../support/composer';
import { deleteStoredRow, storedRow } from '../support/database';
import { seeded, shareSignedIn } from '../support/signed-in';

/** Takes the place of YouTube's script: a player that writes what it is told into its page. */
const FAKE_PLAYER = `
  window.YT = { Player: function (id, { events }) {
    let state = -1;
    const note = (text) => (document.getElementById(id).textContent += text + ';');
    const turn = (next) => { if (state !== next) { state = next; note('state ' + next); events.onStateChange({ data: next }); } };
    Object.assign(this, {
      getPlayerState: () => state, getCurrentTime: () => 30, getDuration: () => 60, getVolume: () => 50, isMuted: () => false,
      playVideo: () => turn(1), pauseVideo: () => turn(2), seekTo: (time) => note('seek ' + time),
    });
    setTimeout(events.onReady);
  } };
  onYouTubeIframeAPIReady();`;

const shared = shareSignedIn({ backend: { manner: 'receives' } });
let column: Column;
let viewer: Locator;

beforeAll(async () => {
  column = await Column.open(shared.page, seeded.ben);
  viewer = shared.page.locator('app-image-modal');
});

/**
 * Without `exact` a name also matches as part of a longer one: 'Close' would find 'Close thread'
 * too.
 */
const button = (within: Locator, name: string) => within.getByRole('button', { name, exact: true });
const closed = () => viewer.waitFor({ state: 'detached' });

/**
 * Returns once the row shows its picture, which a video has as well. The row is found by its
 * message id, so the locator still points to it when newer messages follow.
 */
async function receive(attach: AttachmentKind, fields = {}): Promise<Locator> {
  const [{ messageId }] = await shared.backend.control.write({ from: seeded.ben, to: seeded.ana, text: '', attach, fields });
  const row = column.root.locator(`app-message-list-row[data-message-id="${messageId}"]`);
  await row.locator('.vm-media img').waitFor();
  return row;
}

test('a picture opens, is saved, zooms and pans; each Escape closes one thing, and its deletion the viewer', async () => {
  const { page, backend, desktop } = shared;
  const row = await receive('picture');
  const face = button(row, 'Photo');
  await face.click();
  await viewer.getByText(/^Today at /).waitFor();
  await button(viewer, 'Download').click();
  await page.locator('.vm-toast--file').waitFor();
  // The toast is awaited first, so that the file is on the disk before its bytes are compared with
  // the sample.
  expect(readFileSync(join(desktop.downloadsFolder, 'lake.jpg')).equals(sample('lake.jpg'))).toBe(true);

  await button(viewer, 'lake.jpg').click();
  const zoomed = page.locator('app-image-zoom-modal img');
  await zoomed.waitFor();
  // The zoomed picture follows the pointer. With the pointer 5 pixels from the corner, the
  // picture's left edge has to come to rest at the window's, at 0.
  await page.mouse.move(5, 5);
  await expect.poll(async () => Math.round((await zoomed.boundingBox())!.x)).toBe(0);
  await page.keyboard.press('Escape');
  await zoomed.waitFor({ state: 'detached' });
  // `count` does not wait, so it is asked after the zoomed picture has gone: the first Escape must
  // have left the viewer standing.
  expect(await viewer.count()).toBe(1);
  await page.keyboard.press('Escape');
  await closed();

  await face.click();
  // Four pixels from the corner is beside the picture, where a click closes the viewer.
  await viewer.locator('.stage').click({ position: { x: 4, y: 4 } });
  await closed();

  await face.click();
  // Without this wait `closed` could succeed before the viewer had even opened, and the deletion
  // would prove nothing.
  await viewer.waitFor();
  await backend.control.delete({ person: seeded.ben, messageId: (await row.getAttribute('data-message-id'))! });
  await closed();
});

test('the thread beside a picture takes replies, keeps its text while hidden, and leads to other threads and back', async () => {
  const { page } = shared;
  const row = await receive('picture');
  await button(row, 'Photo').click();
  await button(viewer, 'Show chat').click();
  const thread = viewer.locator('app-preview-thread');
  await send(thread, 'A fine view');
  // Written but not sent, so that there is a draft to find again after the thread has been hidden
  // and shown.
  await write(thread, 'Half a thought');
  await button(viewer, 'Hide chat').click();
  await thread.waitFor({ state: 'hidden' });
  await button(viewer, 'Show chat').click();
  await editorOf(thread).getByText('Half a thought').waitFor();

  // The handle is dragged to the left edge of the window, further than the thread may grow: it
  // stops at 640 pixels. In a window of 500 it has to shrink to 500.
  await thread.locator('.resize-handle').hover();
  await page.mouse.down();
  await page.mouse.move(0, 300);
  await page.mouse.up();
  const width = async () => (await thread.boundingBox())!.width;
  await expect.poll(width).toBe(640);
  await resizeWindow(page, 500);
  await expect.poll(width).toBe(500);
  await button(thread, 'Close thread').click();
  await resizeWindow(page, 1200);
  await button(viewer, 'Show chat').click();

  const reply = thread.locator('app-thread-replies app-message-list-row');
  await reply.getByText('A fine view').hover();
  await button(reply, 'Reply in thread').click();
  await thread.locator('app-thread-hero').getByText('A fine view').waitFor();
  await button(thread, 'Back to media thread').click();
  await button(thread, 'Photo').click();
  await thread.getByRole('button', { name: 'View this in its chat' }).click();
  await closed();
  // One reply was sent; the draft must not be counted.
  await row.getByText('1 Reply').waitFor();
});

test('a video plays and Space pauses it; one that cannot be had or shown says so', async () => {
  const { page } = shared;
  await button(await receive('unreadable video'), 'Play video').click();
  await viewer.getByText('This file cannot be shown here').waitFor();
  await button(viewer, 'Close').click();
  await closed();

  // Both lists are emptied, which leaves the desktop no place to fetch the video from. The message
  // about it is looked for in the page, not in the viewer.
  await button(await receive('video', { contentUrls: [], contentRemoteFileIds: [] }), 'Play video').click();
  await page.getByRole('button', { name: 'Ok', exact: true }).click();
  await closed();

  await button(await receive('video'), 'Play video').click();
  const video = viewer.locator('video');
  // A video that reaches its end counts as paused. In a loop it never does, so a pause can only
  // come from the Space key.
  await video.evaluate((it: HTMLVideoElement) => (it.loop = true));
  const isPaused = () => video.evaluate((it: HTMLVideoElement) => it.paused);
  await expect.poll(isPaused).toBe(false);
  await page.keyboard.press('Space');
  await expect.poll(isPaused).toBe(true);
  await button(viewer, 'Close').click();
  await closed();
});

test('a video that has yet to be fetched shows its picture, and how much has come, until it plays', async () => {
  const { page, backend } = shared;
  const row = await receive('video');
  const content = `C_${await row.getAttribute('data-message-id')}`;
  // The video is first awaited in the store and then deleted there; a copy that came in after the
  // deletion would leave the viewer nothing to fetch.
  await expect.poll(() => storedRow(page, 'medias', content)).toBeTruthy();
  await deleteStoredRow(page, 'medias', content);
  await backend.control.switch('file', 'slow');
  await button(row, 'Play video').click();
  // Matches a line such as '40% of 512.5 KB'. The slow switch keeps it on the screen long enough
  // to be seen, along with the picture checked next.
  await viewer.getByText(/^\d+% of [\d.]+ KB$/).waitFor();
  expect(await viewer.locator('.stage img').count()).toBe(1);
  await viewer.locator('video').waitFor();
  await backend.control.reset();
  await button(viewer, 'Close').click();
});

test('a YouTube link plays by the keys, tells when it cannot, and can be left to the browser for good', async () => {
  const { page, backend, desktop } = shared;
  let isOnline = true;
  // The route reads `isOnline` at each request, so setting it to false further down cuts YouTube
  // off without a second route.
  await page.route('https://www.youtube.com/**', (route) => (isOnline ? route.fulfill({ body: FAKE_PLAYER }) : route.abort()));
  // Ben answers just long enough to send back the card with the link, then only receives again.
  await backend.control.behave({ person: seeded.ben, manner: 'answers' });
  await send(column.root, 'youtube');
  const card = column.root.locator('web-link-preview').last();
  await card.getByText('A short film').click();
  await backend.control.behave({ person: seeded.ben, manner: 'receives' });

  const player = viewer.frameLocator('iframe');
  // The click lands inside the frame, which would then keep the keys for itself; the next line
  // expects the focus to return to the stage.
  await player.getByText('state 1;').click();
  await expect.poll(() => page.evaluate(() => document.activeElement?.className)).toContain('stage');
  await page.keyboard.press('l');
  await page.keyboard.press('k');
  // The fake player is always at 30 seconds, so 'l', ten seconds forward, is noted as 'seek 40'.
  // Then 'k' turns playing, state 1, into paused, state 2. The text is matched in one piece, so
  // nothing else may have been noted in between.
  await player.getByText('state 1;seek 40;state 2;').waitFor();
  await page.keyboard.press('Escape');
  await closed();

  isOnline = false;
  await card.click();
  await player.getByText('Failed to load YouTube player.').waitFor();
  await page.getByText("This YouTube video can't be played here. Use Open in browser.").waitFor();
  await button(viewer, 'YouTube preview settings').click();
  await page.getByRole('checkbox', { name: 'Always open in browser' }).click();
  await page.getByRole('checkbox', { checked: true }).waitFor();
  // Escape closes the settings alone, hence the click on Close after it.
  await page.keyboard.press('Escape');
  await button(viewer, 'Close').click();
  await card.click();
  await desktop.opened(/youtube\.com\/watch/);
  // Asked once the browser has been given the link, when the viewer would have had its chance to
  // open. The setting stays on, so a test added below this one would start with it.
  expect(await viewer.count()).toBe(0);
});

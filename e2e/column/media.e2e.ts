import { execFileSync } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Locator } from 'playwright-core';
import type { AttachmentKind } from '../../backend/device/attachments';
import { projectPath, sample } from '../../backend/project';
import { Column } from '../support/column';
import { attach, send } from '../support/composer';
import { seeded, shareSignedIn } from '../support/signed-in';

const shared = shareSignedIn({
  backend: { manner: 'receives' },
  program: { env: { VELMORA_FFMPEG: projectPath('e2e/shell/programs/endless.sh') } },
});
let column: Column;

beforeAll(async () => void (column = await Column.open(shared.page, seeded.ben)));
afterEach(() => shared.backend.control.reset());

/** Ben sends a file; the answer is its row. */
async function receive(attach: AttachmentKind, text = ''): Promise<Locator> {
  const [{ messageId }] = await shared.backend.control.write({ from: seeded.ben, to: seeded.ana, text, attach });
  const row = column.root.locator(`app-message-list-row[data-message-id="${messageId}"]`);
  await row.scrollIntoViewIfNeeded();
  return row;
}

async function receiveLink(): Promise<Locator> {
  const { control } = shared.backend;
  const links = column.rows.filter({ has: shared.page.locator('web-link-preview') });
  const count = await links.count();
  await control.behave({ person: seeded.ben, manner: 'answers' });
  await send(column.root, 'link');
  await links.nth(count).waitFor();
  await control.behave({ person: seeded.ben, manner: 'receives' });
  return links.nth(count);
}

async function choose(row: Locator, entry: string | RegExp): Promise<void> {
  await row.locator('.vm-bubble').click({ button: 'right' });
  await shared.page.getByRole('menuitem', { name: entry, exact: true }).click();
}

const mark = (row: Locator) => button(row, 'Could not load. Try again');
const button = (within: Locator, name: string) => within.getByRole('button', { name, exact: true });
const pictureWidth = (row: Locator) => row.locator('.vm-bubble img').evaluate((image: HTMLImageElement) => image.naturalWidth);
const toastOf = (name: string) => shared.page.locator('.vm-toast--file').filter({ hasText: name });
const savedFile = (name: string) => join(shared.desktop.downloadsFolder, name);
const renewals = async () => (await shared.backend.control.requests('regenerate-file-readonly-url')).length;

async function expectSaved(name: string, original: string): Promise<void> {
  await toastOf(name).waitFor();
  expect(readFileSync(savedFile(name)).equals(sample(original))).toBe(true);
}

test('each kind that Ben sends shows or plays', async () => {
  const picture = await receive('picture', 'The lake this morning');
  await expect.poll(() => pictureWidth(picture)).toBeGreaterThan(0);
  const gif = await receive('gif');
  await expect.poll(() => pictureWidth(gif)).toBe(180);
  await (await receive('contact')).getByText('+12025550177').waitFor();

  await button(await receive('voice'), 'Play').waitFor();
  await button(await receive('video'), 'Play video').waitFor();

  const link = await receiveLink();
  await expect.poll(() => pictureWidth(link)).toBeGreaterThan(0);
  await link.locator('web-link-preview').click();
  await shared.desktop.opened(new RegExp(await link.locator('.vm-text a').innerText()));

  await choose(picture, 'Download');
  await expectSaved('lake.jpg', 'lake.jpg');
  expect(await shared.desktop.pageErrors()).toEqual([]);
});

test('a sound goes on while one reads elsewhere, and can be paused from there, or by a film', async () => {
  const { page, desktop } = shared;
  const song = join(desktop.tempFolder, 'song.m4a');
  execFileSync('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', 'sine=duration=900', song]);
  await attach(column.root, song);
  await send(column.root, '');
  const row = column.rows.filter({ hasText: 'song.m4a' });
  const [heard, toast] = [row.getByLabel('Position'), page.locator('.vm-toast').filter({ hasText: 'song.m4a' })];
  await button(row, 'Play').click();
  await expect.poll(async () => Number(await heard.inputValue())).toBeGreaterThan(0);
  expect(await toast.count()).toBe(0);

  await Column.open(page, seeded.cleo);
  await toast.waitFor();
  column = await Column.open(page, seeded.ben);
  await toast.waitFor({ state: 'detached' });
  await button(row, 'Pause').waitFor();
  await Column.open(page, seeded.cleo);
  await button(toast, 'Pause').click();
  column = await Column.open(page, seeded.ben);
  expect(Number(await heard.inputValue())).toBeGreaterThan(0);

  await button(row, 'Play').click();
  await button(row, 'Pause').waitFor();
  await button(await receive('video'), 'Play video').click();
  const film = page.locator('app-image-modal video');
  await expect.poll(() => film.evaluate(({ played }: HTMLVideoElement) => played.length)).toBeGreaterThan(0);
  await page.keyboard.press('Escape');
  await button(row, 'Play').waitFor();
});

test('a changed byte gives the error mark, a retry brings the file, and no bubble changes its size', async () => {
  await shared.backend.control.switch('file', 'changed-byte');
  const [picture, voice, contact] = [await receive('picture'), await receive('voice'), await receive('contact')];
  const rows = [picture, voice, contact];
  const sizes = () =>
    Promise.all(rows.map((row) => row.locator('.vm-bubble').evaluate((it) => [it.clientWidth, it.clientHeight])));
  for (const row of rows) await mark(row).waitFor();
  const before = await sizes();

  await shared.backend.control.reset();
  for (const row of rows) await mark(row).click();
  await expect.poll(() => pictureWidth(picture)).toBeGreaterThan(0);
  await button(voice, 'Play').waitFor();
  await contact.getByText('Harbour Boat Hire').waitFor();
  await expect.poll(() => column.root.locator('app-media-mark').count()).toBe(0);
  expect(await sizes()).toEqual(before);
});

test('a picture and a link that came while the storage was away show as soon as the connection is back', async () => {
  const { control } = shared.backend;
  await control.switch('offline', 'storage');
  const link = await receiveLink();
  const picture = await receive('picture');
  await mark(picture).waitFor();
  expect(await link.locator('img').count()).toBe(0);
  await control.reset();
  await control.switch('cut', 'broker');
  for (const row of [picture, link]) await expect.poll(() => pictureWidth(row)).toBeGreaterThan(0);
  expect(await mark(picture).count()).toBe(0);
});

test('an expired address is renewed, and a file saved twice is the same file twice', async () => {
  const { backend, desktop, page } = shared;
  await backend.control.clearLog();
  await backend.control.switch('file', 'forbidden-once', { times: 1 });
  await button(await receive('voice'), 'Play').waitFor();
  expect(await renewals()).toBe(1);

  const file = await receive('file');
  await backend.control.switch('file', 'forbidden-once', { times: 1 });
  await button(file, 'Download').click();
  await expectSaved('launch-plan.pdf', 'launch-plan.pdf');
  expect(await renewals()).toBe(2);

  await choose(file, 'Download again');
  await expectSaved('launch-plan (1).pdf', 'launch-plan.pdf');
  await button(toastOf('launch-plan (1).pdf'), 'Show list').click();
  const list = page.getByRole('dialog', { name: 'Downloads' });
  await list.getByText('launch-plan.pdf').click();
  await button(list, 'Clear all').click();
  await list.getByText('No downloads').waitFor();
  await button(list, 'Close').click();

  await page.reload();
  await Column.open(page, seeded.ben);
  await choose(file, /^Show in/);
  await expect
    .poll(async () => (await desktop.state()).shownInFolder)
    .toEqual(['launch-plan.pdf', 'launch-plan (1).pdf'].map(savedFile));
});

test('a document for somebody else is there while films are still made smaller', async () => {
  const { page, backend } = shared;
  const samplePath = (name: string) => projectPath(`backend/samples/${name}`);
  await attach(column.root, samplePath('lake.mp4'), samplePath('lake.mp4'));
  await send(column.root, '');
  const { root } = await Column.open(page, seeded.cleo);
  await attach(root, samplePath('launch-plan.pdf'));
  await send(root, '');
  await expect.poll(() => backend.control.received({ person: seeded.cleo })).toMatchObject([{ contentType: 'File' }]);
});

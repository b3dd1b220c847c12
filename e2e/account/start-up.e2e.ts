/*
 * Starts the program under bad conditions, such as no back end, no network, a silent or outdated
 * phone, a long absence or a due update, and checks that it gets to the conversations. Switches of
 * the test back end make each trouble and a reset ends it, so the order of switch, start and reset
 * decides what a test shows. The tests inside the describe block share one session and its
 * messages, while the first and last tests have a desktop of their own.
 */
import type { Page } from 'playwright-core';
import { note } from '../../backend/device/drafts';
import { Column } from '../support/column';
import { send, write } from '../support/composer';
import { deleteStoredRow, holdings, storedRow } from '../support/database';
import {
  chatPageOpen,
  confirmProfile,
  seeded,
  shareSignedIn,
  signInLink,
  startDesktop,
  startTestBackend,
} from '../support/signed-in';
import { button, row, welcomeShown } from './screens';

const noConnection = (page: Page) => page.getByText('Computer not connected');

test('a first start outlasts a back end that is down, a network lost midway and a phone that comes late', async () => {
  const backend = await startTestBackend();
  const { control } = backend;
  // Three hindrances that are lifted one after the other: first the back end returns, then the
  // group list, and last the phone.
  await control.switch('phone', 'silent');
  await control.switch('status', 0, { match: 'group-list' });
  await control.switch('offline', 'all');
  const desktop = await startDesktop(backend);
  const { page } = desktop;
  // Not awaited here, because the sign-in page cannot be had while everything is offline. It is
  // awaited after "Retry".
  const link = signInLink(desktop);
  await noConnection(page).waitFor();
  await control.reset('offline');
  await button(page, 'Retry').click();
  await desktop.secondStart(await link);

  // The very same dialog stands through failed tries and the loss of the network.
  const dialog = await noConnection(page).elementHandle();
  const triesSoFar = (await control.requests('group-list')).length;
  // The number grows without anyone pressing "Retry", so the program tries again by itself.
  await expect.poll(async () => (await control.requests('group-list')).length).toBeGreaterThan(triesSoFar);
  await page.context().setOffline(true);
  await page.waitForFunction(() => !navigator.onLine);
  // The group list would now be answered, but the network is off. The dialog therefore has to
  // stand until the network is back as well.
  await control.reset('status');
  expect([await noConnection(page).count(), await dialog?.isVisible()]).toEqual([1, true]);
  await page.context().setOffline(false);
  await confirmProfile(page);
  expect(await noConnection(page).count()).toBe(0);

  await row(page, 'Design').waitFor();
  // Groups come from the back end and are listed already; the conversation with Ben has to wait
  // for the phone.
  expect(await row(page, 'Ben Ode').count()).toBe(0);
  await control.reset('phone');
  await row(page, 'Ben Ode').waitFor();

  await control.switch('offline', 'all');
  await noConnection(await desktop.restart()).waitFor();
  // Without a name it lifts all switches, and the program has to notice by itself, as nothing is
  // pressed.
  await control.reset();
  await row(desktop.page, 'Ben Ode').waitFor();
  expect(await noConnection(desktop.page).count()).toBe(0);
});

describe('a signed-in start', () => {
  const shared = shareSignedIn();
  // A test that fails halfway would otherwise leave its switches on for the next one.
  afterEach(() => shared.backend.control.reset());

  test('tries a refused request again by itself, and at once when "Retry" is pressed', async () => {
    const { backend, page } = shared;
    const { control } = backend;
    // The back end refuses until that has been seen: after the next good answer the alert closes by itself.
    await control.switch('status', 429, { match: '/auth/refresh' });
    await page.reload();
    await page.getByText('Oops, Something went wrong.').waitFor();
    await control.reset('status');
    await row(page, 'Ben Ode').waitFor();
    expect(await page.getByRole('dialog').count()).toBe(0);

    await control.switch('status', 500, { match: '/auth/refresh' });
    await page.reload();
    await page.getByText('Could not connect to server. Try again.').waitFor();
    await button(page, 'Retry').click();
    await control.reset('status');
    await row(page, 'Ben Ode').waitFor();
  });

  test('reads out what arrives without moving the page, before any dialog has been open', async () => {
    const { backend, page } = shared;
    // A fresh page, since dialogs of the test before would have been open in the old one.
    await page.reload();
    await row(page, 'Ben Ode').click();
    await new Column(page, seeded.ben).landed();
    await backend.control.write({ from: seeded.ben, to: seeded.ana, text: 'Good morning' });
    // The live region is meant for screen readers and need not be visible, so being attached is
    // enough.
    await page.locator('[aria-live]').getByText('Ben Ode: Good morning').waitFor({ state: 'attached' });
    // The document must be no higher than the window. Any overflow caused by the announcement
    // would show here as its number of pixels.
    expect(await page.evaluate(() => document.documentElement.scrollHeight - innerHeight)).toBe(0);
  });

  test('asks after a long absence whether to fetch everything from the phone, and does it, whatever was begun and killed', async () => {
    const { backend, desktop } = shared;
    const { ana, ben, cleo, design } = seeded;
    // What has to survive is prepared first: a task in a group, a reply to Ben that quotes his
    // message, and an edit of a message to Cleo. The last two are left unsent as drafts.
    const task = note({ title: 'Book a boat', details: '', noteType: 'Task' }, { linkId: ana, fullName: 'Ana Ruiz' });
    await backend.control.write({ from: ben, to: design, text: '', fields: task });
    await backend.control.write({ from: ben, to: ana, text: 'Shall we?' });
    const bens = await Column.open(desktop.page, ben);
    await bens.row('Shall we?').locator('.vm-bubble').hover();
    await bens.row('Shall we?').getByRole('button', { name: 'Reply', exact: true }).click();
    await write(bens.root, 'If it stays dry');
    const cleos = await Column.open(desktop.page, cleo);
    await send(cleos.root, 'At nine');
    await cleos.row('At nine').getByText('At nine').click({ button: 'right' });
    await desktop.page.getByRole('menuitem', { name: 'Edit', exact: true }).click();
    await desktop.page.getByText('Edit Message').waitFor();
    await write(cleos.root, ' sharp');
    // The page is soon reloaded, so the edit has to be in the database before the test goes on.
    await expect.poll(async () => JSON.stringify(await storedRow(desktop.page, 'drafts', cleo))).toContain('sharp');

    // This row and the value set next have to be changed before the reload, since it is the start
    // that decides whether to ask.
    await deleteStoredRow(desktop.page, 'versions', 'heldSince');
    await desktop.page.evaluate(() => localStorage.setItem('lastOffline', '1'));
    await desktop.page.reload();
    await desktop.page.getByText('Some data failed to be processed last time').waitFor();
    // Arrives while the question stands open, and has to be there still after everything was
    // fetched and the program was killed.
    await backend.control.write({ from: ben, to: ana, text: 'Nobody has answered yet' });
    await row(desktop.page, 'Ben Ode').getByText('Nobody has answered yet').waitFor();
    await button(desktop.page, 'Yes').click();
    // Reading the holdings can fail while the data is being fetched anew. The failure becomes
    // undefined, which is not false, so the poll goes on.
    await expect.poll(async () => (await holdings(desktop.page).catch(() => undefined))?.hasMissedMessages).toBe(false);
    // Killed, not stopped, so there is no orderly end in which something could still be saved. The
    // next start must not ask again.
    await desktop.kill();
    const page = await desktop.start();
    await row(page, 'Ben Ode').getByText('Nobody has answered yet').waitFor();
    expect(await page.getByRole('dialog').count()).toBe(0);

    // One character completes each draft. "At nine" with the draft " sharp" becomes "At nine
    // sharp!", which shows that the edit was still an edit and its text was kept.
    for (const person of [cleo, ben]) await send((await Column.open(page, person)).root, '!');
    const heldBy = (person: string) => backend.control.history({ person, conversation: ana });
    await expect.poll(async () => (await heldBy(cleo)).map(({ msg }) => msg)).toContain('At nine sharp!');
    // The quote has to arrive with the reply; the text alone would not show that the draft still
    // knew what it answered.
    const answer = async () => (await heldBy(ben)).find(({ msg }) => msg === 'If it stays dry!')?.quoteJson;
    await expect.poll(answer).toContain('Shall we?');

    const designs = await Column.open(page, design);
    await designs.fetchFromPhone();
    await designs.root.getByRole('button', { name: 'Book a boat' }).click();
    await page.locator('app-note-hero').getByRole('textbox', { name: 'Title' }).fill('Book a ferry');
    await page.keyboard.press('Escape');
    await designs.root.getByRole('button', { name: 'Book a ferry' }).waitFor();
    // The new title is in the column already; the restart shows that it was stored and was not
    // just on the page.
    await desktop.restart();
    await (await Column.open(desktop.page, design)).root.getByRole('button', { name: 'Book a ferry' }).click();
    await expect
      .poll(() => desktop.page.locator('app-note-hero').getByRole('textbox', { name: 'Title' }).inputValue())
      .toBe('Book a ferry');
  });

  test('offers a newer version, which can be skipped, and a mandatory one, which cannot', async () => {
    const { backend, desktop } = shared;
    const { page } = desktop;
    await backend.control.switch('update', 'newer');
    await page.reload();
    await page.getByText('Velmora needs an update').waitFor();
    // The notice does not hold up the start: the chat page is open before anything is skipped.
    await chatPageOpen(page);
    await button(page, 'SKIP').click();

    // The lowest version allowed equals the newest one, which makes the update mandatory for an
    // older program.
    await backend.control.switch('update', {
      version_name: '9.0.0',
      minversion_code: '9.0.0',
      store: 'https://download.test/new',
    });
    await page.reload();
    await button(page, 'DOWNLOAD').click();
    await desktop.opened(/download\.test\/new/);
    // Pressing "DOWNLOAD" opens the address but leaves the dialog as it was, with no way to skip.
    expect([await button(page, 'SKIP').count(), await button(page, 'DOWNLOAD').count()]).toEqual([0, 1]);
    await page.mouse.click(5, 5);
    await page.getByRole('dialog').waitFor({ state: 'detached' });
  });
});

test('a phone that is too old is named; "Retry" goes on once it is updated, and "Log out" leads to the welcome screen', async () => {
  const backend = await startTestBackend();
  const desktop = await startDesktop(backend);
  const { page } = desktop;
  const dialog = page.locator('app-version-compatibility');

  // A second answer that was still on its way would bring the dialog back after "Retry".
  await backend.control.switch('phone', 'pong-only');
  // Added to the switch before it, not put in its place. The reset further down clears both, which
  // is why "pong-only" is set again there.
  await backend.control.switch('phone', 'no-version');
  await desktop.secondStart(await signInLink(desktop));
  // As the phone names no version, the dialog can just list what is needed on Android and iOS.
  // Once an old version is known, it speaks of that one and the phone's system.
  await expect.poll(() => dialog.innerText()).toMatch(/app versions\s+Android: [\d.]+\s+iOS: [\d.]+\s+Please update/);
  await backend.control.reset('phone');
  await backend.control.switch('phone', 'pong-only');
  await backend.control.switch('phone', 'old-version');
  await button(page, 'Retry').click();
  await expect
    .poll(() => dialog.innerText())
    .toMatch(/Velmora Android app version [\d.]+\s+You are currently on version [\d.]+,/);
  await button(page, 'Log out').click();
  await button(page, 'Yes').click();
  await welcomeShown(page);

  // The phone is still too old, so the same dialog meets the new sign-in. This time "Retry" finds
  // a phone that answers as it should.
  await desktop.secondStart(await signInLink(desktop));
  await dialog.waitFor();
  await backend.control.reset('phone');
  await button(page, 'Retry').click();
  await confirmProfile(page);
  await row(page, 'Ben Ode').waitFor();
  expect(await dialog.count()).toBe(0);
});

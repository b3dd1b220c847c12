import type { Page } from 'playwright-core';
import { cellOf, chooseInListMenu, resizeWindow, shownColumns } from '../support/chat-page';
import { Column } from '../support/column';
import { chatPageOpen, seeded, shareSignedIn, startSignedIn } from '../support/signed-in';

const { ana, ben, cleo, design, dov } = seeded;
const shared = shareSignedIn({ backend: { manner: 'receives' } });

const profileTexts = (page: Page) => page.locator('app-editable-text .text').allInnerTexts();

async function edit(page: Page, field: 'name' | 'announcement', text: string): Promise<void> {
  await page.getByRole('button', { name: `Edit ${field}` }).click();
  await page.locator('user-profile').getByRole('textbox', { name: field }).fill(text);
  await page.getByRole('button', { name: `Save ${field}` }).click();
}

async function choosePhoto(page: Page): Promise<void> {
  await page.locator('#fileUpload').setInputFiles('backend/samples/lake-small.jpg');
  await page.getByRole('button', { name: 'Done' }).click();
}

async function restart(): Promise<Page> {
  const page = await shared.desktop.restart();
  await chatPageOpen(page);
  return page;
}

test('a changed profile reaches the others and outlasts a restart; a refused change is taken back', async () => {
  const { backend, page } = shared;
  // Dov has no name of his own for Ana, so he sees the one that she gives herself.
  const dovs = (await startSignedIn({ backend, person: dov })).page;
  await backend.control.write({ from: ana, to: dov });
  await Column.open(dovs, ana);
  const seenByDov = cellOf(dovs, ana);

  await chooseInListMenu(page, 'Profile');
  await edit(page, 'name', ' Ana Sol ');
  // What is written last counts, however long the one before takes. The next edit begins with that, also after the page was closed.
  await backend.control.switch('delay', 2000, { match: 'update-profile', times: 1 });
  await edit(page, 'announcement', 'Back on Sunday');
  await page.keyboard.press('Escape');
  await page.locator('user-profile').waitFor({ state: 'detached' });
  await chooseInListMenu(page, 'Profile');
  expect((await profileTexts(page)).at(-1)).toBe('Back on Sunday');
  await edit(page, 'announcement', 'Back on Monday');
  await choosePhoto(page);
  await seenByDov.locator('app-column-header').getByText('Ana Sol').waitFor();
  await seenByDov.getByText('Back on Monday').first().waitFor();
  const photo = seenByDov.locator('app-column-header app-avatar img');
  await expect.poll(() => photo.evaluate((image: HTMLImageElement) => image.naturalWidth / image.naturalHeight)).toBe(1);

  await backend.control.switch('status', 500, { match: '/user/' });
  await edit(page, 'name', 'Refused');
  await page.getByText('Could not change your name').waitFor();
  await edit(page, 'announcement', 'Refused');
  await page.getByText('Could not change your announcement').waitFor();
  await expect.poll(() => profileTexts(page)).toEqual(['Ana Sol', 'Back on Monday']);
  await choosePhoto(page);
  await page.getByText('User photo setting failed.').waitFor();
  await backend.control.reset();

  const restarted = await restart();
  await chooseInListMenu(restarted, 'Profile');
  await expect.poll(() => profileTexts(restarted)).toEqual(['Ana Sol', 'Back on Monday']);
  expect(await restarted.locator('user-profile img').getAttribute('src')).toBe(await photo.getAttribute('src'));
  await restarted.keyboard.press('Escape');
  await restarted.locator('user-profile').waitFor({ state: 'detached' });
});

test('theme and column limit show at once and outlast a restart', async () => {
  let { page } = shared.desktop;
  const theme = () => page.locator('body').getAttribute('data-theme');
  const background = () => page.evaluate(() => getComputedStyle(document.body).backgroundImage);

  await resizeWindow(page, 1920);
  await page.getByRole('button', { name: 'Auto' }).click();
  await page.getByRole('option', { name: '2 columns' }).click();
  await page.emulateMedia({ colorScheme: 'dark' });
  await expect.poll(theme).toBe('dark');
  await resizeWindow(page, 1920, 300); // as low as large letters make it
  await chooseInListMenu(page, 'Edit theme color');
  // The system's colour picker is out of a test's reach; this is what it does.
  await page.getByLabel('Top color picker').evaluate((picker: HTMLInputElement) => {
    picker.value = '#c0c0c0';
    picker.dispatchEvent(new Event('input'));
  });
  const darkenedForItsText = 'rgb(110, 110, 110)';
  await expect.poll(background).toContain(darkenedForItsText);

  await page.getByRole('button', { name: 'Dark', exact: true }).click();

  page = await restart();
  await page.emulateMedia({ colorScheme: 'light' });
  await expect.poll(background).toContain(darkenedForItsText);
  await chooseInListMenu(page, 'Edit theme color');
  await page.getByRole('button', { name: 'Reset to defaults' }).click();
  await page.keyboard.press('Escape');
  await expect.poll(background).toContain('rgb(238, 242, 247)');

  await resizeWindow(page, 1920);
  for (const id of [ben, cleo, design]) await Column.open(page, id);
  expect(await shownColumns(page)).toEqual([design, cleo]);
});

test("a phone's old app is named; the banner leads to the stores, and a chat leads away from them", async () => {
  const { backend, desktop, page } = await startSignedIn();
  const retry = page.getByRole('button', { name: 'Retry' });
  const notice = page.locator('app-mobile-app-version');
  const column = await Column.open(page, design);
  await backend.control.switch('phone', 'old-version');
  await column.phoneButton.click();
  await retry.waitFor();

  // The dialog comes back with each answer of the old app, so the banner is within reach only while the phone says nothing.
  await backend.control.switch('phone', 'silent');
  await retry.click();
  await page.getByRole('button', { name: 'Install Latest Velmora App on Your Mobile' }).click();
  await notice.getByRole('button', { name: 'Google Play' }).click();
  await desktop.opened(/play\.google\.com/);
  expect(await shownColumns(page)).toEqual([]);

  await Column.open(page, ben);
  await page.keyboard.press('Control+w');
  await page.getByText('Select a chat to start messaging').waitFor();
});

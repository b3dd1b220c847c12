/*
 * Finds and works the parts of the page that the account tests share, and looks for an account's
 * secrets in the session and on disk. The secrets are read through the running page, so they have
 * to be collected before a logout or a stop; the search of the files needs just the data folder
 * and works on a stopped desktop.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import type { Program } from '../support/program';

export const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });
export const row = (page: Page, name: string) =>
  page.locator('app-convo-row', { has: page.getByText(name, { exact: true }) }).first();
export const welcomeShown = (page: Page) => button(page, 'Agree and Continue').waitFor();

/** For a session that has ended without the person's wish. */
export async function timeoutTold(page: Page): Promise<void> {
  await page.getByText('Your session timed out.').waitFor();
  await button(page, 'Ok').click();
  await welcomeShown(page);
}

export async function askToLogOut(page: Page): Promise<void> {
  await page.locator('#convo_list_menu_button').click();
  await page.getByRole('menuitem', { name: 'Logout', exact: true }).click();
}

export async function logOut(page: Page, scope: 'This Device' | 'All Devices'): Promise<void> {
  await askToLogOut(page);
  await button(page, scope).click();
}

/** The tokens, the passwords and the key of the encryption's store. */
export async function secretsOf({ page }: Program): Promise<string[]> {
  const session = await page.evaluate(() => bridge.protectedStorage?.read() ?? {});
  // A key that the session lacks adds nothing, so a session without any of them gives an empty
  // list.
  return ['access_token', 'refresh_token', 'mqtt_c', 'ws_t', 'signal_store_key'].flatMap((key) => session[key] ?? []);
}

/** Which of the texts stand readable in which of the desktop's files, as "file: text". */
export function readableOnDisk({ dataFolder }: Program, texts: string[]): string[] {
  const files = readdirSync(dataFolder, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  return files.flatMap(({ parentPath, name }) => {
    const bytes = readFileSync(join(parentPath, name));
    // Text may be stored with two bytes to a character, where "Ben" is 42 00 65 00 6E 00 and a
    // search for its UTF-8 bytes finds nothing. An empty text would be found in every file.
    const found = texts.filter((text) => bytes.includes(text) || bytes.includes(text, 0, 'utf16le'));
    return found.map((text) => `${join(parentPath, name).slice(dataFolder.length)}: ${text}`);
  });
}

/** Writing in a column with real key presses. `within` is the page, or one column when several are open. */
import type { Locator, Page } from 'playwright-core';

export function editorOf(within: Page | Locator): Locator {
  return within.getByRole('textbox', { name: 'Type a message' });
}

/** Types at the caret; a line break in the text is Shift+Enter. */
export async function write(within: Page | Locator, text: string): Promise<void> {
  const editor = editorOf(within);
  await editor.waitFor();
  await editor.focus();
  const { keyboard } = editor.page();
  for (const [index, line] of text.split('\n').entries()) {
    if (index > 0) await keyboard.press('Shift+Enter');
    await keyboard.type(line);
  }
}

/** Types each text and presses Enter after it, as fast as the keys go. Waits for no bubble. */
export async function send(within: Page | Locator, ...texts: string[]): Promise<void> {
  for (const text of texts) {
    await write(within, text);
    await editorOf(within).page().keyboard.press('Enter');
  }
}

/** Chooses files from the disk by way of the composer's attach button. They may be of any kind: only the system's dialog sorts them. */
export function attach(within: Page | Locator, ...paths: string[]): Promise<void> {
  return attachAs('Photo', within, ...paths);
}

export async function attachAs(entry: string, within: Page | Locator, ...paths: string[]): Promise<void> {
  const page = editorOf(within).page();
  await within.getByRole('button', { name: 'Attach file' }).click();
  const chooser = page.waitForEvent('filechooser');
  await page.getByRole('menuitem', { name: entry, exact: true }).click();
  await (await chooser).setFiles(paths);
  await within.locator('app-file-tile').first().waitFor();
}

import { chromium, type Page } from 'playwright-core';
import { findBrowser } from '../../electron-stand-in/browser/installed-browser.mjs';

/** Opens an address as the user's own browser would, for as long as `use` takes. */
export async function inWebBrowser<Result>(address: string, use: (page: Page) => Promise<Result>): Promise<Result> {
  const browser = await chromium.launch({ executablePath: findBrowser() });
  try {
    const page = await browser.newPage();
    await page.goto(address);
    return await use(page);
  } finally {
    await browser.close();
  }
}

/** For what shows only for a moment, which a busy test can miss. */
import type { Page } from 'playwright-core';

declare global {
  /** The texts of the toasts that nobody has awaited yet. */
  var shownToasts: string[];
}

/** From now on, whatever has had the class keeps `had-` with its name. */
export function rememberClass(page: Page, name: string): Promise<void> {
  return page.evaluate((name) => {
    const mark = () => {
      for (const { classList } of document.querySelectorAll(`.${name}:not(.had-${name})`)) classList.add(`had-${name}`);
    };
    new MutationObserver(mark).observe(document.body, { subtree: true, childList: true, attributeFilter: ['class'] });
  }, name);
}

/** For `toastShown`, from now until the page is loaded again. */
export function rememberToasts(page: Page): Promise<void> {
  return page.evaluate(() => {
    const known = new Set<Element>();
    globalThis.shownToasts = [];
    new MutationObserver(() => {
      for (const toast of document.querySelectorAll('app-toasts .vm-toast')) {
        if (!known.has(toast) && toast.checkVisibility()) shownToasts.push(toast.textContent.trim());
        known.add(toast);
      }
    }).observe(document, { childList: true, subtree: true });
  });
}

/** Each toast counts once, and ends the wait for those before it. */
export async function toastShown(page: Page, text: string): Promise<void> {
  await page.waitForFunction((text) => {
    const place = shownToasts.indexOf(text);
    return place >= 0 && shownToasts.splice(0, place + 1);
  }, text);
}

import type { Page } from 'playwright-core';

/** A busy test can miss what shows only for a moment. From now on, whatever has had the class keeps `had-` with its name. */
export function rememberClass(page: Page, name: string): Promise<void> {
  return page.evaluate((name) => {
    const mark = () => {
      for (const { classList } of document.querySelectorAll(`.${name}:not(.had-${name})`)) classList.add(`had-${name}`);
    };
    new MutationObserver(mark).observe(document.body, { subtree: true, childList: true, attributeFilter: ['class'] });
  }, name);
}

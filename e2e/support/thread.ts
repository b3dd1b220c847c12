import type { Locator, Page } from 'playwright-core';

/** A thread's view, as a person sees it: in the floating window, or docked among the columns. */
export class Thread {
  readonly root: Locator;
  /** The message that the thread is about. */
  readonly hero: Locator;

  constructor(page: Page, shell: 'float' | 'column' = 'float') {
    this.root = page.locator(`thread-view-host[data-thread-shell="${shell}"]`);
    this.hero = this.root.locator('app-thread-hero');
  }

  /** Presses "Reply in thread" on a message's row. */
  static async openFrom(row: Locator): Promise<Thread> {
    await row.locator('.vm-bubble').hover();
    await row.getByRole('button', { name: 'Reply in thread' }).click();
    return new Thread(row.page());
  }

  row(text: string): Locator {
    return this.root
      .locator('app-message-list-row')
      .filter({ has: this.root.page().locator('.vm-text').getByText(text, { exact: true }) });
  }

  button(name: string | RegExp): Locator {
    return this.root.getByRole('button', { name });
  }

  async isAbout(text: string): Promise<void> {
    await this.hero.getByText(text).first().waitFor();
  }

  async closed(): Promise<void> {
    await this.root.waitFor({ state: 'detached' });
  }
}

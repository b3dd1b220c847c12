import type { Locator, Page } from 'playwright-core';

/** The conversation list and its search, as a person sees them. */
export class Sidebar {
  readonly root: Locator;
  readonly box: Locator;
  readonly panel: Locator;

  constructor(page: Page) {
    this.root = page.locator('convo-list');
    this.box = this.root.getByRole('searchbox');
    this.panel = this.root.locator('app-search-results');
  }

  row(conversationId: string): Locator {
    return this.root.locator(`[id="convo_${conversationId}"]`);
  }

  async search(text: string): Promise<void> {
    await this.box.fill(text);
    await this.box.press('Enter');
  }

  /** The headings and the names in the rows, from the top. */
  results = (): Promise<string[]> => this.panel.locator('h3, .vm-row__name').allInnerTexts();
}

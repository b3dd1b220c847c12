import type { Locator, Page } from 'playwright-core';

/** A conversation's column, as a person sees it. */
export class Column {
  readonly root: Locator;
  readonly list: Locator;
  readonly rows: Locator;
  readonly latestButton: Locator;
  readonly phoneButton: Locator;

  constructor(page: Page, conversationId: string) {
    this.root = page.locator(`app-conversation-cell chat-thread[data-conversation-id="${conversationId}"]`);
    this.list = this.root.locator('app-message-list');
    this.rows = this.root.locator('app-message-list-row');
    this.latestButton = this.root.locator('.latest-messages-button');
    this.phoneButton = this.root.getByRole('button', { name: 'Get older messages from your phone...' });
  }

  /** Clicks the conversation in the list, and waits until its column has landed. */
  static async open(page: Page, conversationId: string): Promise<Column> {
    await page.locator(`[id="convo_${conversationId}"]`).first().click();
    return new Column(page, conversationId).landed();
  }

  async landed(): Promise<this> {
    await this.root.locator('app-message-list[aria-busy="false"]').waitFor();
    return this;
  }

  /** The first line of each bubble in the window, oldest first. */
  texts = (): Promise<string[]> =>
    this.rows.evaluateAll((rows) => rows.map((row) => row.querySelector('.vm-text__line')?.textContent.trim() ?? ''));

  messageIds = (): Promise<string[]> => this.rows.evaluateAll((rows) => rows.map((row) => row.dataset['messageId'] ?? ''));

  /** The ids of the rows of whose bubble at least a line's worth shows. */
  idsOnScreen = (): Promise<string[]> =>
    this.list.evaluate((list) => {
      const area = list.getBoundingClientRect();
      return [...list.querySelectorAll<HTMLElement>('app-message-list-row')].flatMap((row) => {
        const box = (row.querySelector('.vm-bubble') ?? row).getBoundingClientRect();
        return Math.min(box.bottom, area.bottom) - Math.max(box.top, area.top) >= 10 ? (row.dataset['messageId'] ?? '') : [];
      });
    });

  row(text: string): Locator {
    return this.rows.filter({ has: this.root.page().getByText(text, { exact: true }) });
  }

  /** "pending", "sent", "delivered", "seen" … */
  statusOf(text: string): Promise<string | null> {
    return this.row(text).locator('.vm-meta').getAttribute('data-status');
  }

  scrollTo(end: 'top' | 'bottom'): Promise<void> {
    return this.list.evaluate((list, end) => list.scrollTo(0, end === 'top' ? 0 : list.scrollHeight), end);
  }

  /** Asks the phone for one more page, and waits until the column has more at its top or the phone has no more. */
  async fetchFromPhone(): Promise<void> {
    const [oldest] = await this.messageIds();
    await this.phoneButton.click();
    await this.root.getByText('Connecting to your phone...').waitFor({ state: 'detached' });
    await vi.waitUntil(async () => (await this.messageIds())[0] !== oldest || (await this.hasReachedBeginning()), {
      timeout: 90_000,
      interval: 10,
    });
  }

  /** Scrolls to the beginning, with the phone's help, and gives all messages that were passed on the way, oldest first. */
  async idsFromBeginning(): Promise<string[]> {
    let ids = await this.messageIds();
    for (let isWhole = false; !isWhole;) {
      isWhole = await this.hasReachedBeginning();
      const shown = await this.messageIds();
      ids = [...shown.filter((id) => !ids.includes(id)), ...ids];
      await this.scrollTo('top');
      if (await this.phoneButton.isVisible()) await this.fetchFromPhone();
    }
    return ids;
  }

  async hasReachedBeginning(): Promise<boolean> {
    return (await this.root.locator('app-paging-sentinel').count()) === 0;
  }
}

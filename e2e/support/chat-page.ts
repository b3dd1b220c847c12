/** What a person does and sees on the chat page, around the columns. */
import type { Locator, Page } from 'playwright-core';

/** The place of a conversation's column, with its veil and card. */
export function cellOf(page: Page, conversationId: string): Locator {
  return page.locator(`app-conversation-cell:has([data-conversation-id="${conversationId}"])`);
}

/** The conversations of the columns on screen, from left to right. */
export function shownColumns(page: Page): Promise<(string | undefined)[]> {
  return page.locator('chat-thread:visible').evaluateAll((columns) => columns.map((column) => column.dataset['conversationId']));
}

/** The kinds of the cells on screen, from left to right: "conversation", "information (dimmed)" … */
export function shownCells(page: Page): Promise<string[]> {
  return page
    .locator('#app-grid > .border-permanent:visible')
    .evaluateAll((cells) =>
      cells.map(
        (cell) => cell.localName.replace(/^app-|-cell$/g, '') + (cell.querySelector('.active-indicator') ? ' (dimmed)' : ''),
      ),
    );
}

export async function chooseInListMenu(page: Page, label: string): Promise<void> {
  await page.locator('#convo_list_menu_button').click();
  await page.getByRole('menuitem', { name: label, exact: true }).click();
}

/** Done when the page has drawn itself at the new width. */
export async function resizeWindow(page: Page, width: number, height = 900): Promise<void> {
  await page.setViewportSize({ width, height });
  await page.waitForFunction((width) => innerWidth === width, width);
  await page.evaluate(async () => {
    for (let frame = 0; frame < 3; frame++) await new Promise(requestAnimationFrame);
  });
}

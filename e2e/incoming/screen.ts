/** What a desktop shows of the messages that reach it, and what it tells the others. */
import type { Locator } from 'playwright-core';
import type { AckPayload } from '@core/records';
import type { Backend } from '../../backend/server';
import { Column } from '../support/column';
import type { Program } from '../support/program';

declare global {
  var shownNotifications: Notification[] | undefined;
}

export function row({ page }: Program, conversationId: string): Locator {
  return page.locator(`[id="convo_${conversationId}"]`);
}

export function column({ page }: Program, conversationId: string): Locator {
  return new Column(page, conversationId).root;
}

export function bubble({ page }: Program, messageId: string): Locator {
  return page.locator(`[data-message-id="${messageId}"]`);
}

export function open({ page }: Program, conversationId: string): Promise<Column> {
  return Column.open(page, conversationId);
}

/** The number on the conversation's row. */
export async function unreadCount({ page }: Program, conversationId: string): Promise<number> {
  const [count = 0] = await page.locator(`[id="unread_${conversationId}"]`).allTextContents();
  return Number(count);
}

export async function badge(desktop: Program): Promise<number> {
  return (await desktop.state()).badge;
}

export async function tick(desktop: Program, messageId: string): Promise<string | null> {
  return bubble(desktop, messageId).locator('[data-status]').getAttribute('data-status');
}

/** From now on until the page ends. The notifications are the browser's own; they are only looked at. */
export async function watchNotifications({ page }: Program): Promise<void> {
  await page.evaluate(() => {
    const shown: Notification[] = (globalThis.shownNotifications = []);
    window.Notification = new Proxy(Notification, {
      construct: (Real, [title, options]: [string, NotificationOptions]) => shown[shown.push(new Real(title, options)) - 1],
    });
  });
}

export function notifications({ page }: Program): Promise<string[]> {
  return page.evaluate(() => shownNotifications!.map(({ title, body }) => `${title} | ${body}`));
}

export async function clickLastNotification({ page }: Program): Promise<void> {
  await page.evaluate(() => shownNotifications!.at(-1)!.dispatchEvent(new Event('click')));
}

/** The messages for which a signed-in desktop has published that receipt, in order. */
export async function acknowledged({ control }: Backend, kind: 'read' | 'delivered'): Promise<string[]> {
  const receipts = (await control.publications(`/${kind}`)).filter(({ scripted }) => !scripted);
  return [...new Set(receipts.map(({ payload }) => (JSON.parse(payload) as AckPayload).messageId))];
}

import type { BrowserWindow } from 'electron';

/**
 * On Windows a window that is hidden keeps the focus, and its page would go on reading messages. It has to give the focus
 * up first: a hidden one no longer can.
 */
export function hideWindow(window: BrowserWindow): void {
  window.blur();
  window.hide();
}

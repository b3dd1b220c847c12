import type { BrowserWindow } from 'electron';

/** Brings it to the front, whatever was done to it before: `show` alone leaves a minimised window as it is on some systems. */
export function showWindow(window: BrowserWindow): void {
  if (window.isMinimized()) window.restore();
  if (!window.isVisible()) window.show();
  window.focus();
}

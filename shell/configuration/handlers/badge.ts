import { app } from 'electron';
import { appInfo } from '../app-info';
import { page } from '../page-link';
import { assetImage, type ShellApp } from '../window/shell-app';

/** A window that was hidden gets a new button on the taskbar a moment after it is shown. */
const TASKBAR_BUTTON_TIME_MS = 500;

/** The unread count on launcher, dock or taskbar, and the dot on the tray icon. */
export function handleBadge(shellApp: ShellApp): void {
  const trayIndicator = assetImage(appInfo.trayLogo);
  const trayDotIndicator = assetImage(appInfo.trayDotLogo);
  const showInTray = (count: number | null) => shellApp.TrayIcon?.setImage(count ? trayDotIndicator : trayIndicator);

  page.on('notification-badge-count', ({ count }) => {
    app.setBadgeCount(count ?? 0);
    showInTray(count);
  });

  let unread: number | null = null;
  page.onBlocking('update-badge', (count) => {
    unread = count;
    showInTray(count);
    showOnTaskbar();
  });
  if (appInfo.isWin32)
    shellApp.withEveryMainWindow((window) => window.on('show', () => setTimeout(showOnTaskbar, TASKBAR_BUTTON_TIME_MS)));

  function showOnTaskbar(): void {
    const window = shellApp.getMainWindow();
    if (!appInfo.isWin32 || !window || window.isDestroyed()) return;
    window.setOverlayIcon(unread ? assetImage(`badges/${Number(unread)}.png`) : null, `${unread ?? 0} unread`);
  }
}

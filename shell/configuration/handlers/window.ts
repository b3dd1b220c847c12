import { app, nativeTheme } from 'electron';
import { ChannelNames } from '@core/records';
import { appInfo } from '../app-info';
import { appSettings } from '../app-settings';
import { eLogger } from '../logger';
import { page } from '../page-link';
import { restartAfterCrash, takeAnswer } from '../quitting';
import type { ShellApp } from '../window/shell-app';

/** Focus, a page that has gone, the reload for logout, the closing hand-shake and notification clicks. */
export function handleWindow(shellApp: ShellApp): void {
  app.on('browser-window-blur', () => page.send('browser-window', 'blur'));
  app.on('browser-window-focus', () => {
    page.send('browser-window', 'focus');
    page.send('current-platform', appInfo.osName);
    page.send('app-version', { version: app.getVersion() });
  });

  shellApp.withEveryMainWindow((window) => {
    const tell = (isShown: boolean) => () => page.send('window-shown', isShown);
    window.on('show', tell(true)).on('restore', tell(true)).on('hide', tell(false)).on('minimize', tell(false));
    const { webContents } = window;
    webContents.on(ChannelNames.renderProcessGone, (_, details) => {
      eLogger.error('Render-process-gone', details);
      if (['crashed', 'oom'].includes(details.reason)) void restartAfterCrash();
      // The system wants memory back, or it is ending the whole program, which must not start again then.
      // Electron itself crashes when the page is loaded within this event.
      if (['killed', 'memory-eviction'].includes(details.reason)) setImmediate(() => window.isDestroyed() || window.reload());
    });
    webContents.on('before-input-event', (event, { type, key }) => {
      if (type === 'keyDown' && key === 'Alt') event.preventDefault(); // it would reveal the menu bar
    });
  });

  page.on('restart-for-logout', () => reloadForLogout(shellApp));
  page.on('all-interval-cleared', ({ cleared }) => {
    eLogger.info('all-interval-cleared', { cleared });
    takeAnswer(cleared);
    if (appInfo.isMac) {
      app.hide();
    } else if (cleared) {
      appSettings.winLinux.willQuiteApp = true;
      app.quit();
    }
  });
  page.on('notification-click', () => {
    eLogger.info('notification-click');
    app.focus({ steal: true });
    shellApp.bringToFront();
  });
}

async function reloadForLogout(shellApp: ShellApp): Promise<void> {
  eLogger.info('restarting app for logout');
  const window = shellApp.getMainWindow();
  if (!window) return;
  if (nativeTheme.shouldUseDarkColors) window.setBackgroundColor('#000000');
  try {
    // A database that the page has deleted would leave its texts in the browser's files for a while.
    await window.webContents.session.clearStorageData({ storages: ['indexdb'] });
    // The back end's answers and people's photos would stay readable there.
    await window.webContents.session.clearCache();
  } finally {
    window.reload();
  }
}

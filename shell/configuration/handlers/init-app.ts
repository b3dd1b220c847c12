import { app, nativeTheme, shell } from 'electron';
import { appInfo } from '../app-info';
import { environment } from '../app-settings';
import { protectedStorage } from '../key-store';
import { openExternal, openFile, setPageListensForLinks, takeSharedUrl } from '../links';
import { clearLogs, eLogger, printLogInFile } from '../logger';
import { page } from '../page-link';
import type { ShellApp } from '../window/shell-app';
import { handleBadge } from './badge';
import { handleContextMenu } from './context-menu';
import { handleServices, media } from './services';
import { handleWindow } from './window';

/** Registers every channel handler, and the events that the page must hear about. */
export function initAppWhenReady(shellApp: ShellApp): void {
  handleBridge();
  handleInformation(shellApp);
  handleLogs();
  handleWindow(shellApp);
  handleBadge(shellApp);
  handleContextMenu(shellApp);
  handleServices();
}

function handleBridge(): void {
  page.onBlocking('bridge:start', () => {
    setPageListensForLinks(false);
    media.cancelAll(); // the page before has gone, and would never fetch the results
    return environment;
  });
  page.on('bridge:listening-for-links', () => setPageListensForLinks(true));
  page.handle('bridge:open-external', openExternal);
  page.handle('bridge:open-path', openFile);
  page.on('showItemInFolder', (path) => shell.showItemInFolder(path));

  const secrets = protectedStorage();
  page.onBlocking('bridge:read-secrets', () => secrets.read());
  page.onBlocking('bridge:write-secrets', (items) => {
    secrets.write(items);
    return true;
  });
}

function handleInformation(shellApp: ShellApp): void {
  page.handle('getSharedUrl', takeSharedUrl);
  page.handle('get-browser-theme', () => nativeTheme.shouldUseDarkColors);
  nativeTheme.on('updated', () => page.send('update-browser-theme', nativeTheme.shouldUseDarkColors));
  page.handle('app-info-request', async () => ({
    platform: appInfo.osName,
    appVersion: app.getVersion(),
    deviceId: await appInfo.deviceId,
    deviceName: appInfo.deviceName,
    appName: appInfo.appName,
    shouldUseDarkColors: nativeTheme.shouldUseDarkColors,
    isFocus: shellApp.getMainWindow()?.isFocused() ?? false,
  }));
}

function handleLogs(): void {
  page.on('log-message', printLogInFile);
  page.on('log-cleanup', () => {
    eLogger.info('Log: cleaning of log files initiated');
    return clearLogs();
  });
}

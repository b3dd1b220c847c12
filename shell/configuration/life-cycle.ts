import { app, systemPreferences } from 'electron';
import { standStill } from '../services/stand-still';
import { appInfo } from './app-info';
import { appSettings } from './app-settings';
import { installDesktopEntry } from './desktop-entry';
import { initAppWhenReady } from './handlers/init-app';
import { callsProgram } from './handlers/services';
import { linkOfFirstStart, shareUrl } from './links';
import { eLogger } from './logger';
import { announceClosing, quitApp } from './quitting';
import { noteRunState, readRunNote, removeRunNote } from './run-note';
import { hideWindow } from './window/hide-window';
import type { ShellApp } from './window/shell-app';

const ATTEMPT_INTERVAL_MS = 250;
const MOST_ATTEMPTS = 40;

export function registerDeepLinks(scheme: string): void {
  // Unpackaged, the launcher's settings would be missing, and a link would open another desktop without a back end.
  if (!app.isPackaged) return;
  try {
    if (appInfo.appImage) installDesktopEntry(appInfo.appImage, scheme);
  } catch (error) {
    eLogger.warn('The desktop entry could not be written', error);
  }
  app.setAsDefaultProtocolClient(scheme);
}

/** False in a second instance, which has handed its command line to the first one and is ending. */
export function RegisterAppEventBeforeReadyApp(shellApp: ShellApp): boolean {
  if (!becomeTheInstance()) {
    app.exit(0);
    return false;
  }
  noteRunState('starting');
  app.on('quit', removeRunNote);
  appInfo.sharedUrl = linkOfFirstStart();
  eLogger.info(
    'Started with the options',
    process.argv.filter((argument) => /^--[\w-]+$/.test(argument)),
  );

  app.on('second-instance', (_, commandLine, __, start) => {
    eLogger.info('creating second instance of the application');
    const { version = app.getVersion() } = (start ?? {}) as { version?: string };
    if (version !== app.getVersion()) return quitApp();
    shellApp.bringToFront();
    eLogger.info('Welcome Back', 'You arrived from 2');
    shareUrl(commandLine.at(-1) ?? '');
  });
  for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, quitApp);
  if (appInfo.isMac) registerMacEvents(shellApp);
  return true;
}

/**
 * A program in the tray outlives the installation of its successor, and whoever starts that would get the old one again. So a
 * program of another version makes way, and is waited for here; so is one that is ending, whose note may have gone already.
 */
function becomeTheInstance(): boolean {
  const version = app.getVersion();
  for (let attempt = 1; !app.requestSingleInstanceLock({ version }); attempt++) {
    const former = readRunNote();
    const stays = former?.version === version && former.state !== 'ending';
    if (stays || attempt === MOST_ATTEMPTS) return false;
    standStill(ATTEMPT_INTERVAL_MS);
  }
  return true;
}

function registerMacEvents(shellApp: ShellApp): void {
  // Else the system slows down a program whose window is closed, with the timers and connections of its page.
  systemPreferences.setUserDefault('NSAppSleepDisabled', 'boolean', true);
  app.on('activate', () => {
    app.show();
    shellApp.bringToFront(); // a minimised window stays so by itself
  });
  app.on('open-url', (event, url) => {
    event.preventDefault();
    eLogger.info('Welcome Back', 'You arrived from 1');
    shareUrl(url);
  });
  app.on('before-quit', () => {
    eLogger.info('inside before-quit');
    if (appSettings.mac.forceQuit) return;
    appSettings.mac.forceQuit = true;
    app.quit();
  });
}

/** Runs in the same turn that created the window, so that every handler is there before the page's first script. */
export function RegisterCommunicationEvent(shellApp: ShellApp): void {
  if (appInfo.isWin32) app.setAppUserModelId(appInfo.appTitle);
  initAppWhenReady(shellApp);
  if (appInfo.isWin32 || appInfo.isLinux) initWindowLinuxAppWhenReady(shellApp);
  if (appInfo.isMac) initMacAppWhenReady(shellApp);
}

function initWindowLinuxAppWhenReady(shellApp: ShellApp): void {
  // Electron takes signals over and turns them into a quit, which the close rule would turn into hiding the window.
  app.on('before-quit', (event) => {
    if (appSettings.winLinux.willQuiteApp) return;
    event.preventDefault();
    quitApp();
  });
  shellApp.withEveryMainWindow((window) =>
    window.on('close', (event) => {
      if (appSettings.winLinux.willQuiteApp) {
        announceClosing();
        return;
      }
      event.preventDefault();
      hideWindow(window);
    }),
  );
}

function initMacAppWhenReady(shellApp: ShellApp): void {
  shellApp.withEveryMainWindow((window) =>
    window.on('close', (event) => {
      if (appSettings.mac.forceQuit) {
        callsProgram.killHalyardProcess();
        announceClosing();
        eLogger.info('inside force quit');
        return;
      }
      event.preventDefault();
      eLogger.info('Minimized app using close button');
      if (!window.isFullScreen()) return app.hide();
      window.once('leave-full-screen', () => app.hide()); // no program can be hidden from there
      window.setFullScreen(false);
    }),
  );
}

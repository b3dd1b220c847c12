import { rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { app, dialog } from 'electron';
import { appInfo } from './app-info';
import { protectedStorage } from './key-store';
import { eLogger } from './logger';

interface Trouble {
  message: string;
  detail: string;
  /** What the person can do here, beside quitting. */
  remedy?: string;
  readonly isMended: () => boolean;
}

const MEGABYTE = 1024 * 1024;
const LOOK_AGAIN_MS = 1000;
const QUIT = 0;

/**
 * The page must not start without its data: on a full disk the browser throws its own files away, and without its session the
 * page takes itself for signed out. Says what is wrong, and settles as soon as it is mended; with false when the user quits.
 */
export async function dataIsAtHand(): Promise<boolean> {
  for (let trouble = findTrouble(); trouble; trouble = findTrouble()) {
    const { message, detail, remedy, isMended } = trouble;
    eLogger.error(message);
    const mended = new AbortController();
    const watch = setInterval(() => isMended() && mended.abort(), LOOK_AGAIN_MS);
    const { response } = await dialog.showMessageBox({
      type: 'warning',
      title: appInfo.appTitle,
      message,
      detail,
      signal: mended.signal,
      buttons: ['Quit', ...(remedy ? [remedy] : [])],
      defaultId: QUIT,
      cancelId: QUIT,
    });
    clearInterval(watch);
    if (!mended.signal.aborted) return response !== QUIT;
  }
  return true;
}

function findTrouble(): Trouble | undefined {
  if (!hasRoom()) {
    return {
      message: 'Your disk is full',
      detail: `Nothing is lost. ${appInfo.appTitle} starts as soon as you have freed some space.`,
      isMended: hasRoom,
    };
  }
  const secrets = protectedStorage();
  if (!secrets.isLocked()) return undefined;
  const before = secrets.state();
  return {
    message: `${appInfo.appTitle} cannot open its keys`,
    detail: "Unlock your system's key store and start the program again. Signing in again removes the messages on this computer.",
    remedy: 'Sign In Again',
    // A key store may ask for its password at each try, so only other files are a reason for one.
    isMended: () => secrets.state() !== before && !secrets.isLocked(),
  };
}

/** Enough for the browser to open its files. */
function hasRoom(): boolean {
  const trial = join(app.getPath('userData'), `room-${process.pid}`);
  try {
    writeFileSync(trial, Buffer.alloc(MEGABYTE));
    return true;
  } catch (error) {
    return !isDiskFull(error);
  } finally {
    rmSync(trial, { force: true });
  }
}

export function isDiskFull(error: unknown): boolean {
  return ['ENOSPC', 'EDQUOT'].includes((error as NodeJS.ErrnoException).code ?? '');
}

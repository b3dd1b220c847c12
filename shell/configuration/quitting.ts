import { app } from 'electron';
import { appInfo } from './app-info';
import { callsProgram } from './handlers/services';
import { page } from './page-link';
import { noteRunState } from './run-note';

/** How long a page that is busy or gone may hold up a quit. */
const ANSWER_TIME_MS = 500;

/** The page's answer to the notice ends the program; without one, the timer does. */
export function quitApp(): void {
  page.send('app-closing', true);
  callsProgram.killHalyardProcess();
  setTimeout(() => app.exit(), ANSWER_TIME_MS);
}

export function restartApp(): void {
  restart(process.argv.slice(1));
}

export function restartAfterCrash(): void {
  restart([...process.argv.slice(1).filter((argument) => argument !== '--relaunch'), '--relaunch']);
}

function restart(args: string[]): void {
  noteRunState('restarting');
  // An AppImage's mount goes with this process, and a relaunched one lacks the right to mount another.
  const { appImage } = appInfo;
  app.relaunch(appImage ? { execPath: appImage, args: ['--appimage-extract-and-run', ...args] } : { args });
  page.send('app-closing', true);
  app.exit(0);
}

import { app, dialog } from 'electron';
import { appInfo } from './app-info';
import { callsProgram, downloads } from './handlers/services';
import { page } from './page-link';
import { noteRunState } from './run-note';

/** How long a page that is busy or gone may hold up a quit. */
const ANSWER_TIME_MS = 500;
/** And one that stores what was ordered last, such as a large film. */
const STORING_TIME_MS = 10_000;
/** A page that has crashed and lives no longer than this will go on so. */
const SHORT_LIFE_S = 60;
const QUIT = 0;

let end: NodeJS.Timeout | undefined;

/** The page's answer to the notice ends the program; without one, the timer does. */
export function quitApp(): void {
  noteRunState('ending');
  app.removeAllListeners('second-instance'); // a start waits from now on until this program has gone
  announceClosing();
  callsProgram.killHalyardProcess();
  endIn(ANSWER_TIME_MS);
}

/** The page has taken note of a quit, and tells whether everything is stored. */
export function takeAnswer(isStored: boolean): void {
  if (end) endIn(isStored ? ANSWER_TIME_MS : STORING_TIME_MS);
}

function endIn(milliseconds: number): void {
  clearTimeout(end);
  end = setTimeout(() => app.exit(), milliseconds);
}

/** Downloads end before the page makes its last notes: one that ended later would be missing from its list. */
export function announceClosing(): void {
  downloads.cancelAll();
  page.send('app-closing', true);
}

export function restartApp(): void {
  restart(process.argv.slice(1));
}

/** A crash soon after such a restart is the person's to decide on: else the program would come back for ever. */
export async function restartAfterCrash(): Promise<void> {
  const args = process.argv.slice(1).filter((argument) => argument !== '--relaunch');
  const isRepeated = process.argv.includes('--relaunch') && process.uptime() < SHORT_LIFE_S;
  if (isRepeated && !(await wantsAnotherTry())) return app.exit();
  restart([...args, '--relaunch']);
}

async function wantsAnotherTry(): Promise<boolean> {
  const { response } = await dialog.showMessageBox({
    type: 'warning',
    title: appInfo.appTitle,
    message: `${appInfo.appTitle}'s window keeps closing`,
    detail: 'Nothing is lost. You can start the program again at any time.',
    buttons: ['Quit', 'Try Again'],
    defaultId: QUIT,
    cancelId: QUIT,
  });
  return response !== QUIT;
}

function restart(args: string[]): void {
  noteRunState('restarting');
  // An AppImage's mount goes with this process, and a relaunched one lacks the right to mount another.
  const { appImage } = appInfo;
  app.relaunch(appImage ? { execPath: appImage, args: ['--appimage-extract-and-run', ...args] } : { args });
  announceClosing();
  app.exit(0);
}

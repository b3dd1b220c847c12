import { mkdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { app, dialog } from 'electron';
import { appInfo } from './app-info';
import { isDiskFull } from './start-troubles';

/** Whether anything can be kept there, if only there is room for it. */
export function mayWriteData(): boolean {
  const trial = join(app.getPath('userData'), `trial-${process.pid}`);
  try {
    mkdirSync(trial, { recursive: true, mode: 0o700 });
    rmSync(trial, { recursive: true });
    return true;
  } catch (error) {
    return isDiskFull(error);
  }
}

/** Ends the program, which without its data folder could not even tell whether it is running already. */
export async function endWithoutDataFolder(): Promise<void> {
  await app.whenReady(); // there is no window for the message before
  dialog.showMessageBoxSync({
    type: 'error',
    title: appInfo.appTitle,
    message: `${appInfo.appTitle} may not write to its folder`,
    detail: `Nothing is lost. Allow writing to ${app.getPath('userData')} and start the program again.`,
    buttons: ['Quit'],
  });
  app.exit(1);
}

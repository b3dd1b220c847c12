import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { app } from 'electron';
import { writePrivateFile } from '../services/storage/private-file';
import { eLogger } from './logger';

type RunState = 'starting' | 'shown' | 'restarting';

let state: RunState | undefined;

/** Tells the launcher, by a file in the data folder, how far the program is and whether a successor will follow it. */
export function noteRunState(next: RunState): void {
  if (state === next) return;
  state = next;
  try {
    writePrivateFile(noteFile(), JSON.stringify({ pid: process.pid, state }));
  } catch (error) {
    eLogger.warn('The run note could not be written', error);
  }
}

export function removeRunNote(): void {
  if (state !== 'restarting') rmSync(noteFile(), { force: true });
}

const noteFile = () => join(app.getPath('userData'), 'running.json');

import { readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { app } from 'electron';
import { writePrivateFile } from '../services/storage/private-file';
import { eLogger } from './logger';

type RunState = 'starting' | 'shown' | 'restarting' | 'ending';

interface RunNote {
  pid: number;
  version: string;
  state: RunState;
  predecessor?: number;
}

let state: RunState | undefined;
/** The process that restarted into this one. The launcher may look only when that one's own note is overwritten. */
let predecessor: number | undefined;

/** Tells the launcher, by a file in the data folder, how far the program is and whether a successor will follow it. */
export function noteRunState(next: RunState): void {
  if (state === next) return;
  if (!state) predecessor = restartingProcess();
  state = next;
  const note: RunNote = { pid: process.pid, version: app.getVersion(), state, predecessor };
  try {
    writePrivateFile(noteFile(), JSON.stringify(note));
  } catch (error) {
    eLogger.warn('The run note could not be written', error);
  }
}

export function removeRunNote(): void {
  if (state !== 'restarting') rmSync(noteFile(), { force: true });
}

function restartingProcess(): number | undefined {
  const note = readRunNote();
  return note?.state === 'restarting' ? note.pid : undefined;
}

/** A program that has quit leaves none. */
export function readRunNote(): RunNote | undefined {
  try {
    return JSON.parse(readFileSync(noteFile(), 'utf8')) as RunNote;
  } catch {
    return undefined;
  }
}

const noteFile = () => join(app.getPath('userData'), 'running.json');

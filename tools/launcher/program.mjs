import { spawn } from 'node:child_process';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { hasScreen } from '../../electron-stand-in/browser/installed-browser.mjs';
import { installPrograms } from '../install.mjs';
import { findElectron } from './electron.mjs';
import { isRunning, readNote, waitFor, withLock } from './files.mjs';

/** How long Electron, or a program that restarts itself, may take to show its window. */
const WINDOW_TIME_MS = 20_000;
/** More than the program takes to quit. */
const QUIT_TIME_MS = 2000;

/** The note that the shell keeps in its data folder, if its process is still there. */
export function runningProgram(dataFolder) {
  const note = runNote(dataFolder);
  return note && isRunning(note.pid) ? note : undefined;
}

/** Where each host keeps the session of whoever has signed in, and beside it the messages. */
const SESSION_FILES = { electron: 'protected-storage', 'stand-in': 'browser/protected-storage' };

/**
 * Runs the program to its end, restarts included, and gives its exit code. A data folder with an account in it stays with the
 * host on which that was signed in to; until then, each start may choose anew. `ending` tells it to quit.
 */
export async function runProgram(dataFolder, options, env, ending) {
  const hostFile = join(dataFolder, 'host');
  // Of two first starts side by side, the second must follow the choice of the first.
  const startOnHost = async () => {
    const run = await start(process.env.VELMORA_HOST ?? boundHost(dataFolder, hostFile), dataFolder, options, env, ending);
    writeFileSync(hostFile, run.host);
    await run.isNoted();
    return run;
  };
  const run = await withLock(`${hostFile}.lock`, startOnHost, ending);
  return run.toTheEnd();
}

/** None when the folder has neither a running program nor an account. */
function boundHost(dataFolder, hostFile) {
  const latest = existsSync(hostFile) ? readFileSync(hostFile, 'utf8').trim() : '';
  return runningProgram(dataFolder) || existsSync(`${dataFolder}/${SESSION_FILES[latest]}`) ? latest : undefined;
}

async function start(wantedHost, dataFolder, options, env, ending) {
  ending.throwIfAborted();
  const electron = wantedHost === 'stand-in' ? undefined : findElectron();
  if (electron) {
    const asRoot = process.getuid?.() === 0 ? ['--no-sandbox'] : [];
    const run = new Run('electron', dataFolder, [electron, resolve('dist/shell'), ...asRoot, ...options], env, ending);
    if (wantedHost || (await run.showsWindowInTime())) return run;
    await run.abandon();
    console.log('Electron opened no window: using an installed browser in its place, until it does or you have signed in.');
  } else if (wantedHost === 'electron') {
    const isBound = existsSync(join(dataFolder, SESSION_FILES.electron));
    const reason = isBound ? 'This data folder belongs to Electron, which is missing.' : 'Electron is missing.';
    throw new Error(`${reason} To ${isBound ? 'sign in anew' : 'start'} without it: VELMORA_HOST=stand-in npm start`);
  }

  installPrograms('chromium');
  if (!hasScreen) console.log('There is no display: Velmora runs without a visible window.');
  const standIn = [process.execPath, '--require', resolve('dist/electron-stand-in/register.cjs')];
  return new Run('stand-in', dataFolder, [...standIn, resolve('dist/shell/main.js'), ...options], env, ending);
}

const runNote = (dataFolder) => readNote(join(dataFolder, 'running.json'));

/** The program's process, and those that follow it when it restarts itself. */
class Run {
  #dataFolder;
  #child;
  #pid;
  #exitCode;
  #exited;
  #ending;

  constructor(host, dataFolder, [program, ...options], env, ending) {
    this.host = host;
    this.#dataFolder = dataFolder;
    this.#ending = ending;
    this.#child = spawn(program, options, { stdio: ['ignore', 'inherit', 'inherit'], env });
    this.#pid = this.#child.pid;
    this.#exited = new Promise((resolve) => {
      this.#child.on('exit', (code) => resolve((this.#exitCode = code ?? 1)));
      this.#child.on('error', () => resolve((this.#exitCode = 1)));
    });
    ending.addEventListener('abort', this.#end);
  }

  #end = async () => {
    // Windows has no signals, and a kill would cut off all work. But the program has had the Ctrl+C too.
    if (process.platform === 'win32') await waitFor(() => !isRunning(this.#pid), QUIT_TIME_MS);
    if (isRunning(this.#pid)) process.kill(this.#pid);
  };

  /** From then on, another start finds it. */
  async isNoted() {
    await waitFor(() => runningProgram(this.#dataFolder) || this.#exitCode !== undefined, WINDOW_TIME_MS);
  }

  async showsWindowInTime() {
    const isShown = () => runningProgram(this.#dataFolder)?.state === 'shown';
    await waitFor(() => isShown() || this.#exitCode !== undefined, WINDOW_TIME_MS);
    this.#ending.throwIfAborted();
    return isShown();
  }

  async abandon() {
    this.#ending.removeEventListener('abort', this.#end);
    this.#child.kill('SIGKILL');
    await this.#exited;
  }

  async toTheEnd() {
    await this.#exited;
    while (this.#hasRestarted()) {
      const successor = await waitFor(() => runningProgram(this.#dataFolder), WINDOW_TIME_MS);
      if (!successor) return 1;
      this.#pid = successor.pid;
      if (this.#ending.aborted) this.#end();
      await waitFor(() => !isRunning(successor.pid));
    }
    return this.#exitCode;
  }

  #hasRestarted() {
    const { pid, state, predecessor } = runNote(this.#dataFolder) ?? {};
    return pid === this.#pid ? state === 'restarting' : !!predecessor && predecessor === this.#pid;
  }
}

import { spawn } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { closeSync, existsSync, mkdirSync, openSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { isRunning, readJson, readNote, waitFor, withLock } from './files.mjs';

const START_TIME_MS = 60_000;
const STOP_TIME_MS = 5000;
const LOOK_INTERVAL_MS = 1000;

/**
 * The local back end as its launchers share it. In its folder:
 *
 *   backend.json          written by the back end once it listens
 *   started-by-launcher   its process id, if it is to end with the last program
 *   launchers/<pid>       one for each launcher whose program uses it
 *   desktops/<key>.json   the data folder to which the sign-in page may hand a link
 */
export class LocalBackend {
  #folder;
  #hasLeft = false;
  /** How many others used it when this one joined. */
  othersAtStart = 0;

  constructor(folder) {
    this.#folder = folder;
    for (const name of ['launchers', 'desktops']) mkdirSync(this.#path(name), { recursive: true, mode: 0o700 });
  }

  /** Uses the running back end or starts one, and gives the deployment for the desktop with this data folder. */
  join(dataFolder, ending) {
    const joinRunning = async () => {
      this.othersAtStart = readdirSync(this.#path('launchers')).length;
      writeFileSync(this.#path('launchers', String(process.pid)), String(process.pid));
      const { deployment } = (await this.#running()) ?? (await this.#start());
      this.#keepRunning().catch((error) => console.error(error.message));
      return { ...deployment, loginUrl: `${deployment.loginUrl}&desktop=${this.#keyOf(dataFolder)}` };
    };
    return withLock(this.#path('launchers.lock'), joinRunning, ending);
  }

  /** The last to leave ends the back end, unless somebody has started it by hand. */
  async leave() {
    this.#hasLeft = true;
    if (!existsSync(this.#path('launchers', String(process.pid)))) return;
    await withLock(this.#path('launchers.lock'), async () => {
      const launchers = readdirSync(this.#path('launchers')).map((name) => this.#path('launchers', name));
      const isGone = (pid) => pid === process.pid || !isRunning(pid);
      const gone = launchers.filter((file) => isGone(readNote(file)));
      for (const file of gone) rmSync(file);
      const pid = readNote(this.#path('started-by-launcher'));
      if (gone.length < launchers.length || !pid) return;

      rmSync(this.#path('started-by-launcher'));
      if (readNote(this.#path('backend.json'))?.pid !== pid || !isRunning(pid)) return;
      process.kill(pid);
      if (!(await waitFor(() => !isRunning(pid), STOP_TIME_MS))) process.kill(pid, 'SIGKILL');
    });
  }

  /** Starts it again when it has died, on the ports that the desktops know; but not one that was started by hand. */
  async #keepRunning() {
    while (!this.#hasLeft) {
      await pause(LOOK_INTERVAL_MS, undefined, { ref: false });
      const pid = readNote(this.#path('started-by-launcher'));
      if (!pid || isRunning(pid)) continue;
      await withLock(this.#path('launchers.lock'), async () => {
        if (!this.#hasLeft && !(await this.#running())) await this.#start();
      });
    }
  }

  /** The process id alone may be somebody else's by now, so the address must answer too. */
  async #running() {
    const note = readNote(this.#path('backend.json'));
    if (!note || !isRunning(note.pid)) return undefined;
    const answers = await fetch(note.controlUrl, { method: 'HEAD', signal: AbortSignal.timeout(10_000) }).catch(() => undefined);
    return answers && note;
  }

  async #start() {
    const logFile = this.#path('backend.log');
    const log = openSync(logFile, 'w', 0o600);
    rmSync(this.#path('backend.json'), { force: true });
    // Detached, since it may have to outlive this launcher and the Ctrl+C that ends it.
    const child = spawn(process.execPath, ['dist/backend/main.js'], {
      env: { ...process.env, VELMORA_BACKEND_DATA: this.#folder },
      stdio: ['ignore', log, log],
      detached: true,
      windowsHide: true,
    });
    closeSync(log);
    child.unref();
    writeFileSync(this.#path('started-by-launcher'), String(child.pid));

    await waitFor(() => readNote(this.#path('backend.json')) ?? !isRunning(child.pid), START_TIME_MS);
    const note = readNote(this.#path('backend.json'));
    if (note) return note;
    child.kill('SIGKILL');
    throw new Error(`The local back end did not start: see ${logFile}`);
  }

  /** Drawn at random, so that no web page can guess it; kept, so that a sign-in page still open stays of use. */
  #keyOf(dataFolder) {
    const known = readdirSync(this.#path('desktops')).find(
      (name) => readJson(this.#path('desktops', name))?.dataFolder === dataFolder,
    );
    if (known) return basename(known, '.json');
    const key = randomBytes(16).toString('hex');
    writeFileSync(this.#path('desktops', `${key}.json`), JSON.stringify({ dataFolder }), { mode: 0o600 });
    return key;
  }

  #path(...names) {
    return join(this.#folder, ...names);
  }
}

/** Launchers, program and back end know of each other through small files that name process ids. */
import { existsSync, mkdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { uptime } from 'node:os';
import { join, resolve } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';

const POLL_MS = 50;
const PATIENCE_MS = 5000;
const MEGABYTE = 1024 * 1024;

/** Nothing when the file is not there, or not whole. */
export function readJson(file) {
  try {
    return JSON.parse(readFileSync(file, 'utf8'));
  } catch {
    return undefined;
  }
}

/** What a process has noted of itself. It ends with the machine: from then on, its process ids are somebody else's. */
export function readNote(file) {
  const machineStartedAt = Date.now() - uptime() * 1000;
  return statSync(file, { throwIfNoEntry: false })?.mtimeMs > machineStartedAt ? readJson(file) : undefined;
}

/** Makes the folder if it is missing. On a full disk nothing could follow, so the launcher ends there. */
export function mayWrite(folder) {
  const trial = join(folder, `.room-${process.pid}`);
  let obstacle;
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    writeFileSync(trial, Buffer.alloc(MEGABYTE));
  } catch ({ code }) {
    obstacle = code;
  }
  if (existsSync(trial)) rmSync(trial);
  if (!['ENOSPC', 'EDQUOT'].includes(obstacle)) return !obstacle;
  console.error(`The disk with ${resolve(folder)} is full. Free some space, then start Velmora again.`);
  process.exit(1);
}

export function isRunning(pid) {
  try {
    process.kill(pid, 0);
    // In a container, nobody may come to collect a process that has ended.
    return process.platform !== 'linux' || !/\) Z /.test(readFileSync(`/proc/${pid}/stat`, 'utf8'));
  } catch {
    return false;
  }
}

/** The first value of `look` that is something; nothing when the time is up. */
export async function waitFor(look, milliseconds = Infinity) {
  const deadline = Date.now() + milliseconds;
  for (;;) {
    const value = await look();
    if (value || Date.now() >= deadline) return value || undefined;
    await pause(POLL_MS);
  }
}

/** Lets one launcher at a time do the work. The lock of one that has died is taken over. Throws when `ending` comes first. */
export async function withLock(file, work, ending) {
  const explain = () => console.log(`Waiting for another start of Velmora. If there is none, delete ${resolve(file)}`);
  const late = setTimeout(explain, PATIENCE_MS);
  const isMine = () => {
    ending?.throwIfAborted();
    return tryLock(file);
  };
  await waitFor(isMine).finally(() => clearTimeout(late));
  const unlock = () => rmSync(file, { force: true });
  process.once('exit', unlock);
  try {
    return await work();
  } finally {
    process.off('exit', unlock);
    unlock();
  }
}

function tryLock(file) {
  try {
    writeFileSync(file, String(process.pid), { flag: 'wx' });
    return true;
  } catch (error) {
    if (error.code !== 'EEXIST') throw error;
    const holder = readNote(file);
    // Without an id in it, it is being written at this moment, or its writer died in between.
    const isStale = holder ? !isRunning(holder) : Date.now() - statSync(file, { throwIfNoEntry: false })?.mtimeMs > PATIENCE_MS;
    if (isStale) rmSync(file, { force: true });
    return false;
  }
}

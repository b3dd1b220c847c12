/*
 * Derives a stable identifier as a SHA-256 hash. The id of the operating system is preferred; when
 * that cannot be had, a random one stored in the data folder takes its place.
 */
import { execFile } from 'node:child_process';
import { createHash, randomUUID } from 'node:crypto';
import { existsSync, readFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { app } from 'electron';
import { writePrivateFile } from '../services/storage/private-file';

const GUID = /[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}/i;

/**
 * Holds the promise and not its result, so calls that overlap share one query. A failure is kept
 * too, as undefined, and not tried again.
 */
let askedOnce: Promise<string | undefined> | undefined;

/** The same text at every start. A data folder other than the usual one counts as another machine: it is another desktop. */
export async function machineId(): Promise<string> {
  const folder = app.getPath('userData');
  const isUsualFolder = folder === join(app.getPath('appData'), app.getName());
  // With || an empty id counts as missing too, which ?? would let through.
  const id = (await (askedOnce ??= idOfSystem().catch(() => undefined))) || idDrawnOnce(folder);
  return createHash('sha256')
    .update(isUsualFolder ? id : `${id}:${folder}`)
    .digest('hex');
}

async function idOfSystem(): Promise<string | undefined> {
  const outputOf = async (program: string, ...options: string[]) =>
    (await promisify(execFile)(program, options, { windowsHide: true })).stdout;
  switch (process.platform) {
    case 'darwin':
      return /"IOPlatformUUID" = "(.+)"/.exec(await outputOf('ioreg', '-rd1', '-c', 'IOPlatformExpertDevice'))?.[1];
    case 'win32':
      return GUID.exec(await outputOf('reg', 'query', 'HKLM\\SOFTWARE\\Microsoft\\Cryptography', '/v', 'MachineGuid'))?.[0];
    default:
      return (await readFile('/etc/machine-id', 'utf8').catch(() => readFile('/var/lib/dbus/machine-id', 'utf8'))).trim();
  }
}

function idDrawnOnce(folder: string): string {
  const file = join(folder, 'machine-id');
  // Drawn only while the file is missing, so deleting it gives a new id on a system without its
  // own.
  if (!existsSync(file)) writePrivateFile(file, randomUUID());
  return readFileSync(file, 'utf8');
}

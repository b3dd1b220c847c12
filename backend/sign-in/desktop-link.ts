import { spawn } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';

/** The same two steps up from this file and from the bundle in dist/backend. */
const LAUNCHER = join(import.meta.dirname, '../../tools/start.mjs');

/**
 * Hands a link to a desktop as a second start, for systems that know no handler for the program's links. The launcher
 * puts `key` into the sign-in address and notes its data folder under it. False when no such desktop is noted.
 */
export function deliverToDesktop(backendFolder: string, key: string, link: string): boolean {
  const dataFolder = notedFolder(backendFolder, key);
  if (!dataFolder || !/^[a-z][a-z-]*:\/\//.test(link)) return false;
  const env = { ...process.env, VELMORA_DATA: dataFolder, VELMORA_BACKEND_DATA: backendFolder };
  spawn(process.execPath, [LAUNCHER, link], { env, stdio: 'ignore', detached: true })
    .on('error', (error) => console.error('The launcher did not start:', error.message))
    .unref();
  return true;
}

function notedFolder(backendFolder: string, key: string): string | undefined {
  if (!/^[0-9a-f]{32}$/.test(key)) return undefined;
  try {
    return (JSON.parse(readFileSync(join(backendFolder, 'desktops', `${key}.json`), 'utf8')) as { dataFolder: string })
      .dataFolder;
  } catch {
    return undefined;
  }
}

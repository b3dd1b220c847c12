import { execFile } from 'node:child_process';
import { join } from 'node:path';
import { eLogger } from '../../configuration/logger';
import { MOST_OUTPUT_BYTES } from './calls-program';

const PROGRAMS: Partial<Record<NodeJS.Platform, string>> = {
  linux: 'LinuxQuovan/quovan.x86_64',
  win32: 'WindowsQuovan/Velmora Metaverse.exe',
  darwin: 'MacQuovan/Velmora Metaverse.app',
};

/** Starts the metaverse program, and leaves it to itself. */
export function openQuovan(extraResources: string, options: string[]): void {
  const path = join(extraResources, PROGRAMS[process.platform] ?? '');
  eLogger.info('executable-path', path);
  const isBundle = process.platform === 'darwin';
  const [program, ...list] = isBundle ? ['open', path, '--args', ...options] : [path, ...options];
  execFile(program, list, { maxBuffer: MOST_OUTPUT_BYTES }, (error, output) => {
    // Only the code: the error's text repeats the arguments, among them the user's name.
    if (error) eLogger.error(isBundle ? 'error during opening quovan' : 'error in quovan', error.code ?? error.signal);
    else eLogger.info('opening quovan..', output);
  });
}

import { spawnSync } from 'node:child_process';
import { existsSync, readdirSync, readFileSync } from 'node:fs';

const hasProcFolder = existsSync('/proc/self');

/** Empty for a process that has ended, even if nobody has collected it yet. */
export const commandLineOf = (pid: number): string => commandLines(pid)[0]?.[1] ?? '';

export const isAlive = (pid: number): boolean => commandLineOf(pid) !== '';

/** The processes whose command line names something inside a test's own folder. */
export function processesMentioning(folder: string): number[] {
  return commandLines()
    .filter(([, commandLine]) => commandLine.includes(`${folder}/`))
    .map(([pid]) => pid);
}

/** Of one process, or of all. */
function commandLines(pid?: number): [pid: number, commandLine: string][] {
  if (hasProcFolder) return (pid ? [pid] : readdirSync('/proc')).map((name) => [Number(name), readCommandLine(name)]);
  const which = pid ? ['-p', String(pid)] : ['-A'];
  const { stdout } = spawnSync('ps', [...which, '-ww', '-o', 'pid=', '-o', 'stat=', '-o', 'args='], { encoding: 'utf8' });
  return Array.from(stdout.matchAll(/^ *(\d+) +[^Z\s]\S* +(.*)$/gm), ([, id, commandLine]) => [Number(id), commandLine]);
}

function readCommandLine(pid: number | string): string {
  try {
    return readFileSync(`/proc/${pid}/cmdline`, 'utf8').replaceAll('\0', ' ');
  } catch {
    return '';
  }
}

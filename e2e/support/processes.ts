import { readdirSync, readFileSync } from 'node:fs';

/** Empty for a process that has ended, even if nobody has collected it yet. */
export function commandLineOf(pid: number): string {
  try {
    return readFileSync(`/proc/${pid}/cmdline`, 'utf8').replaceAll('\0', ' ');
  } catch {
    return '';
  }
}

export const isAlive = (pid: number): boolean => commandLineOf(pid) !== '';

/** The processes whose command line names something inside a test's own folder. */
export function processesMentioning(folder: string): number[] {
  return readdirSync('/proc')
    .map(Number)
    .filter((pid) => pid > 0 && commandLineOf(pid).includes(`${folder}/`));
}

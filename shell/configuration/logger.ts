import { appendFileSync, mkdirSync, renameSync, statSync } from 'node:fs';
import { readdir, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { inspect } from 'node:util';

const MEGABYTE = 1024 * 1024;
const KEPT_FOR_MS = 7 * 24 * 60 * 60 * 1000;
const MAIN_LOG_LEVELS = ['log', 'error', 'debug', 'warn', 'info', 'verbose', 'silly'];

interface FileSetting {
  /** The date and ".log" follow it. */
  name: string;
  /** In bytes; a larger file is archived. */
  fileSize: number;
  instanceName: string;
}

export const loggerSetting = {
  eLogger: { name: 'log_', fileSize: 100 * MEGABYTE, instanceName: 'elogger' },
  performanceLogger: { name: 'performance_log_', fileSize: 100 * MEGABYTE, instanceName: 'performance-logger' },
} satisfies Record<string, FileSetting>;

let logFolder: string | undefined;

/** Writes to the file of the day, at once, so that the last lines before a crash are there. */
class FileLog {
  constructor(private readonly setting: FileSetting) {}

  info = (...values: unknown[]) => this.write('info', values);
  warn = (...values: unknown[]) => this.write('warn', values);
  error = (...values: unknown[]) => this.write('error', values);

  /** Never throws: a full disk must not stop the work that is being logged. False when the line was lost. */
  write(level: string, values: unknown[]): boolean {
    if (!logFolder) return false;
    const { date, time, milliseconds } = localTime();
    const base = join(logFolder, this.setting.name + date);
    try {
      mkdirSync(logFolder, { recursive: true, mode: 0o700 });
      this.archiveIfFull(base, time);
      const line = `[${date} ${time.join(':')}.${milliseconds}] [${level}] ${values.map(textOf).join(' ')}\n`;
      appendFileSync(`${base}.log`, line, { mode: 0o600 });
      return true;
    } catch (error) {
      console.error('The log could not be written:', error);
      return false;
    }
  }

  private archiveIfFull(base: string, time: string[]): void {
    const size = statSync(`${base}.log`, { throwIfNoEntry: false })?.size ?? 0;
    if (size <= this.setting.fileSize) return;
    try {
      renameSync(`${base}.log`, `${base}_${time.join('_')}_archived.log`);
    } catch {
      // The lines go on in the large file.
    }
    void clearLogs();
  }
}

export const eLogger = new FileLog(loggerSetting.eLogger);
export const performanceLogger = new FileLog(loggerSetting.performanceLogger);

/** Lines written before this call are dropped. */
export function InitLogger(folder: string): void {
  logFolder = folder;
}

/** An error that escapes its handler is logged, and the program goes on without a dialog. */
export function catchUnhandledErrors(): void {
  const report = (error: unknown) => {
    console.error('Unhandled error:', error);
    printLog('Unhandled error', error, true);
  };
  process.on('uncaughtException', report);
  process.on('unhandledRejection', report);
  // With the terminal gone, each report would cause the next one.
  for (const output of [process.stdout, process.stderr]) output.on('error', () => undefined);
}

export function printLog(message: string, data: unknown = '', isError = false): void {
  eLogger.write(isError ? 'error' : 'info', [message, data]);
}

/** Writes a record of the page; one of an unknown type is dropped. */
export function printLogInFile(record: { type: string; message: string; param: string[] }): void {
  try {
    const { type, message, param } = record;
    if (type === 'performance') performanceLogger.write('log', [message, ...param]);
    else if (MAIN_LOG_LEVELS.includes(type)) eLogger.write(type, [message, ...param]);
  } catch (error) {
    eLogger.error('error during printing log', error);
  }
}

/** Deletes the log files that have not changed for a week. */
export async function clearLogs(): Promise<void> {
  const folder = logFolder;
  if (!folder) return;
  const cutOff = Date.now() - KEPT_FOR_MS;
  for (const name of await readdir(folder).catch(() => [])) {
    if (!/^(log|performance)/.test(name)) continue;
    const file = join(folder, name);
    const status = await stat(file).catch(() => undefined);
    if (!status || status.mtimeMs >= cutOff) continue;
    eLogger.info('Log: deleting old log file', file);
    await rm(file).catch(() => undefined);
  }
}

function localTime() {
  const now = new Date();
  const twoDigits = (value: number) => String(value).padStart(2, '0');
  return {
    date: [now.getFullYear(), now.getMonth() + 1, now.getDate()].map(twoDigits).join('-'),
    time: [now.getHours(), now.getMinutes(), now.getSeconds()].map(twoDigits),
    milliseconds: String(now.getMilliseconds()).padStart(3, '0'),
  };
}

/** Of an error only its stack: its other fields may hold the address or the data that caused it. */
function textOf(value: unknown): string {
  if (value instanceof Error) return value.stack ?? value.message;
  return typeof value === 'string' ? value : inspect(value, { breakLength: Infinity });
}

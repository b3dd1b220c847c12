/*
 * Tests the logger against real files in a temporary folder. The clock is set by hand, so dates in
 * names and lines can be written out in full; each case writes through the exported functions and
 * then looks at what the folder holds.
 */
import { readdirSync, readFileSync, truncateSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { temporaryFolder } from '../testing/fixtures';
import { clearLogs, eLogger, InitLogger, loggerSetting, printLogInFile } from './logger';

describe('the log files', () => {
  let folder: string;
  const names = () => readdirSync(folder).sort();
  const texts = () => Object.fromEntries(names().map((name) => [name, readFileSync(join(folder, name), 'utf8')]));

  beforeEach(() => {
    // Without fake timers this replaces only the date, so asynchronous file work still runs.
    vi.setSystemTime(new Date(2024, 2, 7, 14, 5, 9));
    InitLogger((folder = temporaryFolder()));
    return () => vi.useRealTimers();
  });

  it("take the page's records by type and by day", () => {
    printLogInFile({ type: 'warn', message: 'X %s', param: ['1', '"two"'] });
    printLogInFile({ type: 'performance', message: 'took', param: ['5'] });
    printLogInFile({ type: 'trace', message: 'dropped', param: [] });
    vi.setSystemTime(new Date(2024, 2, 8));
    // The missing list makes the spread throw inside printLogInFile, whose catch logs an error
    // line instead.
    printLogInFile({ type: 'info', message: 'no list of values' } as never);

    expect(texts()).toEqual({
      'log_2024-03-07.log': '[2024-03-07 14:05:09.000] [warn] X %s 1 "two"\n',
      'log_2024-03-08.log': expect.stringContaining('[error] error during printing log') as string,
      'performance_log_2024-03-07.log': '[2024-03-07 14:05:09.000] [log] took 5\n',
    });
  });

  it('are archived when they have grown too large', () => {
    eLogger.info('first');
    // One byte above the limit, since a file of exactly the limit is not archived.
    truncateSync(join(folder, 'log_2024-03-07.log'), loggerSetting.eLogger.fileSize + 1);
    eLogger.info('second');
    expect(names()).toEqual(['log_2024-03-07.log', 'log_2024-03-07_14_05_09_archived.log']);
    expect(readFileSync(join(folder, names()[0]), 'utf8')).toBe('[2024-03-07 14:05:09.000] [info] second\n');
  });

  it('are deleted after a week, and other files are not', async () => {
    // With the clock at 7 March 14:05:09 the cut-off is 29 February 14:05:09: eight days give 28
    // February, six give 1 March.
    for (const [name, days] of Object.entries({ log_old: 8, performance_log_old: 8, log_young: 6, notes: 8 })) {
      const changed = new Date(2024, 2, 7 - days, 14);
      writeFileSync(join(folder, name), '');
      utimesSync(join(folder, name), changed, changed);
    }
    // The log of the day appears because clearLogs logs each deletion.
    await clearLogs();
    expect(names()).toEqual(['log_2024-03-07.log', 'log_young', 'notes']);
  });
});

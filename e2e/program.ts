import { fork } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { chromium } from 'playwright-core';
import type { Environment } from '@core/records';

/** Starts the built program with a data folder of its own, and attaches to the shell's window. */
export async function startProgram(environment: Partial<Environment>) {
  const data = await mkdtemp(join(tmpdir(), 'velmora-'));
  const shell = fork('dist/shell/main.js', {
    execArgv: ['--require', './dist/electron-stand-in/register.cjs'],
    env: {
      ...process.env,
      VELMORA_DATA: data,
      VELMORA_ENVIRONMENT: JSON.stringify(environment),
      STAND_IN_DEBUGGING_PORT: '0',
      STAND_IN_OPENS: 'nothing',
    },
  });
  const ended = once(shell, 'exit');
  const end = () => void shell.kill('SIGKILL');
  process.once('exit', end);

  const portFile = join(data, 'browser/DevToolsActivePort');
  const port = await vi.waitUntil(async () => (await readFile(portFile, 'utf8').catch(() => '')).split('\n')[0], 20_000);
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
  const page = browser.contexts()[0].pages()[0];

  const stop = async () => {
    await browser.close();
    shell.kill();
    await ended;
    process.off('exit', end);
    await rm(data, { recursive: true, force: true });
  };
  return { page, shell, stop };
}

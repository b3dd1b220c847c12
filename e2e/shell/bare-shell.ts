import { mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import type { ShellMessages } from '@core/records';
import { temporaryFolder } from '../../shell/testing/fixtures';
import { type Program, type ProgramOptions, startProgram } from '../support/program';

declare global {
  /** What the bare page has been told since it was loaded. */
  const heard: [channel: string, data: unknown][];
}

const PAGE = `<!doctype html><title>Bare</title>
  <p>Plain words</p> <textarea>Hello wrold again</textarea> <input type="file">
  <a href="https://example.org/new" target="_blank">new window</a> <a href="https://example.org/away">away</a>
  <script src="/listen.js"></script>`;

const CHANNELS: (keyof ShellMessages)[] = [
  'share-url',
  'app-closing',
  'browser-window',
  'current-platform',
  'app-version',
  'update-browser-theme',
  'download complete',
  'download-progress',
  'download-aborted',
  'compression:complete',
  'compression:error',
  'file-read-complete',
  'file-read-error',
  'message-payload-response',
];

const SCRIPT = `const heard = [];
  for (const channel of ${JSON.stringify(CHANNELS)}) bridge.on(channel, (_, data) => heard.push([channel, data]));`;

/** The built shell around a page that only listens, so that the test is the one who talks to it. Ends with the test. */
export async function startBareShell(
  options: ProgramOptions & { name?: string; version?: string; deploymentFile?: string } = {},
): Promise<Program> {
  const appFolder = temporaryFolder();
  for (const name of ['main.js', 'preload.js', 'assets']) symlinkSync(resolve('dist/shell', name), join(appFolder, name));
  const manifest = JSON.parse(readFileSync('dist/shell/package.json', 'utf8')) as { name: string; version: string };
  const { name = manifest.name, version = manifest.version } = options;
  writeFileSync(join(appFolder, 'package.json'), JSON.stringify({ ...manifest, name, version }));
  if (options.deploymentFile) writeFileSync(join(appFolder, 'deployment.json'), options.deploymentFile);
  mkdirSync(join(appFolder, 'app'));
  writeFileSync(join(appFolder, 'app/index.html'), PAGE);
  writeFileSync(join(appFolder, 'app/listen.js'), SCRIPT);

  const program = await startProgram({ ...options, appFolder });
  onTestFinished(() => program.dispose());
  return program;
}

/** The messages of one channel so far. */
export function heardOn<Channel extends keyof ShellMessages>({ page }: Program, channel: Channel) {
  const data = page.evaluate((wanted) => heard.filter(([name]) => name === wanted).map(([, data]) => data), channel as string);
  return data as Promise<ShellMessages[Channel][]>;
}

/** Waits for the next message of a channel, and takes it off the list. */
export async function nextOn<Channel extends keyof ShellMessages>({ page }: Program, channel: Channel) {
  const take = (wanted: string) => {
    const index = heard.findIndex(([name]) => name === wanted);
    return index >= 0 && heard.splice(index, 1)[0];
  };
  const [, data] = (await (await page.waitForFunction(take, channel as string, { polling: 20 })).jsonValue()) as unknown[];
  return data as ShellMessages[Channel];
}

/** Puts one of the scripts in programs/ at the place of a native program. */
export function installProgram(script: string, path: string): string {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, `#!/bin/sh\nexec '${process.execPath}' '${resolve('e2e/shell/programs', script)}' "$@"\n`, { mode: 0o755 });
  return path;
}

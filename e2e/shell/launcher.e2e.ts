/*
 * Starts the launcher script as a child process and checks from outside which host it picks, how
 * several desktops share one back end, and which exit codes and messages it gives. Tests pair a
 * `Program`, which holds the data folder and the gathered output, with `launch`, which runs the
 * script in that program's environment. Results come from exit codes, from the output and from
 * notes that the started processes write to disk. Launches on the same desktop build on what the
 * former one left in its folder, so the order of steps within a test matters.
 */
import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, readdirSync, readFileSync, rmSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { ShellGlobals } from '@core/records';
import { temporaryFolder } from '../../shell/testing/fixtures';
import { isAlive, processesMentioning } from '../support/processes';
import { killIfThere, Program } from '../support/program';
import { confirmProfile } from '../support/signed-in';
import { inWebBrowser } from '../support/web-browser';
import { installProgram } from './bare-shell';

/**
 * The type is only asserted, not checked. A missing file or incomplete JSON throws, which
 * `vi.waitFor` further down takes as a reason to try again.
 */
const readJson = <Content>(...path: string[]) => JSON.parse(readFileSync(join(...path), 'utf8')) as Content;

function newDesktop(): Program {
  const desktop = new Program();
  onTestFinished(() => desktop.dispose());
  return desktop;
}

/** What `npm start` runs. It must not build, since other tests are running from the same files. */
function launch(desktop: Program, env: NodeJS.ProcessEnv, ...options: string[]) {
  // `detached` makes the launcher the leader of a process group of its own, which `interrupt`
  // needs in order to signal the group without hitting the test runner. The caller's `env` is
  // spread last, so it wins over the desktop's settings.
  const launcher = spawn(process.execPath, ['tools/start.mjs', ...options], {
    env: { ...desktop.env, VELMORA_BUILD: 'never', ...env },
    detached: true,
  });
  // Output of successive launches on one desktop adds up in the same string. It may still arrive
  // after the exit event, which is why tests poll it even when they have awaited the exit code.
  for (const stream of [launcher.stdout, launcher.stderr])
    stream.on('data', (text: Buffer) => (desktop.output += text.toString()));
  // Listening starts at once, so an exit that comes before anybody awaits the code is not missed.
  const exitCode = once(launcher, 'exit').then(([code]) => code as number);
  // A negative pid addresses the whole process group, as Ctrl+C in a terminal does. The promise
  // for the exit code stays settled, so a second call, such as the one at the end of the test,
  // gives the same code again.
  const interrupt = () => (killIfThere(-(launcher.pid ?? NaN), 'SIGINT'), exitCode);
  // Stops the launcher alone, not its group, so the desktop goes on running meanwhile. It is
  // continued even when the work fails, since a stopped process would not act on the later SIGINT
  // and the clean-up would wait for its exit.
  const sleepThrough = async (work: () => Promise<unknown>) => {
    launcher.kill('SIGSTOP');
    await work().finally(() => launcher.kill('SIGCONT'));
  };
  onTestFinished(async () => void (await interrupt()));
  return { exitCode, interrupt, sleepThrough };
}

describe('the choice between Electron and the stand-in', () => {
  const withElectronThat = (behaviour: string) => ({
    VELMORA_ELECTRON: installProgram('electron.mjs', join(temporaryFolder(), 'electron')),
    VELMORA_ENVIRONMENT: '{}',
    FAKE_ELECTRON: behaviour,
  });
  // An empty file gives an empty string, which is falsy, so waiting goes on until the host's name
  // has been written. A name from an earlier launch is returned at once, however.
  const hostOf = async ({ dataFolder }: Program) => {
    const file = join(dataFolder, 'host');
    return vi.waitUntil(() => existsSync(file) && readFileSync(file, 'utf8'), 90_000);
  };
  // Reads the note without waiting for it, so call it only after `hostOf` or something else has
  // shown that Electron was started.
  const electronStart = ({ dataFolder }: Program) =>
    readJson<{ pid: number; options: string[] }>(dataFolder, 'electron-start.json');

  it('falls on Electron when that shows its window, and then leaves the data that it keeps only when told to', async () => {
    const desktop = newDesktop();
    const withoutElectron = { ...withElectronThat('shows'), VELMORA_ELECTRON: '/gone' };
    expect(await launch(desktop, { ...withoutElectron, VELMORA_HOST: 'electron' }).exitCode).toBe(1);
    await expect.poll(() => desktop.output).toContain('To start without it: VELMORA_HOST=stand-in');

    // The data folder has no Electron data yet at the refusal above. This launch creates it, and
    // so the same missing Electron further down leads to another message, the one about signing in
    // anew.
    const launcher = launch(desktop, withElectronThat('shows'), 'qvr-chat://open');
    expect(await hostOf(desktop)).toBe('electron');
    const { options } = electronStart(desktop);
    expect([options[0].endsWith('dist/shell'), options.at(-1)]).toEqual([true, 'qvr-chat://open']);
    expect(await launcher.interrupt()).toBe(0);

    expect(await launch(desktop, withoutElectron).exitCode).toBe(1);
    await expect.poll(() => desktop.output).toContain('To sign in anew without it: VELMORA_HOST=stand-in');

    launch(desktop, { ...withElectronThat('shows'), VELMORA_HOST: 'stand-in' });
    // The file still says `electron` from the launch before, so a single `hostOf` could return the
    // old name. Polling repeats the read until the new host has replaced it.
    await expect.poll(() => hostOf(desktop)).toBe('stand-in');
  });

  it('falls on the stand-in when Electron fails, and stays there once somebody has signed in', async () => {
    const desktop = newDesktop();
    const launcher = launch(desktop, withElectronThat('fails'));
    const page = await desktop.attach();
    await page.evaluate(() => bridge.protectedStorage?.write({ token: 'kept' }));
    expect(await launcher.interrupt()).toBe(0);
    await desktop.ended();

    // With the note of the first attempt gone, its absence at the end proves that Electron was not
    // even tried again. Removal throws if there is no note, so it also confirms that the first
    // launch did try.
    rmSync(join(desktop.dataFolder, 'electron-start.json'));
    launch(desktop, withElectronThat('shows'));
    await desktop.attach();
    expect([await hostOf(desktop), existsSync(join(desktop.dataFolder, 'electron-start.json'))]).toEqual(['stand-in', false]);
  });

  it('says so in a sentence when the browser fails too, and then tries a mended Electron', async () => {
    const desktop = newDesktop();
    const folder = temporaryFolder();
    writeFileSync(join(folder, 'chromium'), '#!/bin/sh\nexit 1\n', { mode: 0o755 });
    const PATH = `${folder}:${process.env['PATH']}`;
    expect(await launch(desktop, { ...withElectronThat('fails'), PATH }).exitCode).toBe(1);
    // The pattern is anchored at the end, so the sentence has to be the last thing printed. The
    // check below looks for the indentation of stack trace lines.
    await expect.poll(() => desktop.output).toMatch(/chromium did not start\.\n$/);
    expect(desktop.output).not.toContain('    at ');

    launch(desktop, withElectronThat('shows'));
    await expect.poll(() => hostOf(desktop)).toBe('electron');
  });

  it('gives Electron 20 s for its window, then ends it', async () => {
    const desktop = newDesktop();
    const launchedAt = Date.now();
    launch(desktop, withElectronThat('hangs'));
    await desktop.attach();
    expect(Date.now() - launchedAt).toBeGreaterThan(20_000);
    expect([await hostOf(desktop), isAlive(electronStart(desktop).pid)]).toEqual(['stand-in', false]);
  });
});

describe('the local back end', () => {
  it('serves two desktops, hands the sign-in link to the one that asked, and ends with the last', async () => {
    // Sharing this folder is what makes both launchers use one back end. Each desktop still has
    // its own data folder.
    const env = { VELMORA_BACKEND_DATA: temporaryFolder(), VELMORA_HOST: 'stand-in' };
    const [asking, other] = [newDesktop(), newDesktop()];
    const launchers = [launch(asking, env), launch(other, env)];
    await Promise.all([asking.attach(), other.attach()]);
    const backend = readJson<{ pid: number }>(env.VELMORA_BACKEND_DATA, 'backend.json');

    await asking.page.getByRole('button', { name: 'Agree and Continue' }).click();
    await inWebBrowser(await asking.opened(/register/), async (page) => {
      await page.getByRole('button', { name: 'Continue' }).first().click();
      await page.locator('#link').waitFor();
    });
    await confirmProfile(asking.page);
    expect(other.logs()).not.toContain('Welcome Back');

    const environment = await asking.page.evaluate(() => (window as unknown as ShellGlobals).environment);
    expect(environment.featureFlags).toMatchObject({ hideNoteEntry: false, messageInfoModal: true });
    const port = environment.velmoraCallPort;
    // Sends the request anew at each poll instead of once, so an attempt that comes too early does
    // not decide the result.
    const reachCallsProgram = async () => {
      await asking.page.evaluate((port) => bridge.send('open-halyard-settings', { port }), port);
      return asking.logs();
    };
    await expect.poll(reachCallsProgram).toContain('halyard TCP connection established');

    // The other launcher still runs, so the back end has to outlive this one. That is checked only
    // after two restarts of the remaining desktop.
    expect(await launchers[0].interrupt()).toBe(0);
    const restart = () => other.askToRestart().then(() => other.attach());
    // On a busy machine the launcher may learn of a restart only when it is over.
    await launchers[1].sleepThrough(restart);
    await restart();
    expect(isAlive(backend.pid)).toBe(true);

    await other.chooseInTray('Quit Velmora');
    expect(await launchers[1].exitCode).toBe(0);
    expect(isAlive(backend.pid)).toBe(false);
  });

  it('keeps out of the folder of an installed program, and ends with a launcher that is interrupted while it starts', async () => {
    const home = temporaryFolder();
    const settings = join(home, process.platform === 'darwin' ? 'Library/Application Support' : '.config');
    // An empty setting is none.
    const usualFolders = { VELMORA_DATA: '', HOME: home, XDG_CONFIG_HOME: '' };
    const launcher = launch(newDesktop(), { ...usualFolders, VELMORA_HOST: 'stand-in' });
    // Reading throws until the note is there, and `waitFor` tries again. The interrupt then comes
    // while the launcher is still busy starting.
    const pid = await vi.waitFor(() => readJson<number>(settings, 'velmora-backend/started-by-launcher'), 90_000);
    await launcher.interrupt();
    expect(isAlive(pid)).toBe(false);
    expect(readdirSync(settings)).toEqual(['velmora-backend', 'velmora-local']);

    // This start fails, and the count below shows that it left no third folder behind.
    expect(await launch(newDesktop(), { ...usualFolders, VELMORA_ENVIRONMENT: '{}' }).exitCode).toBe(1);
    expect(readdirSync(settings)).toHaveLength(2);
  });

  it('is not held up by a lock from before the machine was started, and heeds Ctrl+C at any time', async () => {
    const env = { VELMORA_BACKEND_DATA: temporaryFolder(), VELMORA_HOST: 'stand-in' };
    const lock = join(env.VELMORA_BACKEND_DATA, 'launchers.lock');
    const desktop = newDesktop();
    // The pid is that of the test itself, which is alive, so the lock looks as if it were held and
    // the launcher waits.
    writeFileSync(lock, String(process.pid));
    const waiting = launch(desktop, env);
    await expect.poll(() => desktop.output).toContain(`delete ${lock}`);
    expect(await waiting.interrupt()).toBe(1);

    // Dates the lock to 1970, before any boot of the machine. Its pid is still that of a living
    // process, so only the age can tell that the lock is stale.
    utimesSync(lock, 0, 0);
    const opening = launch(desktop, env);
    await vi.waitUntil(() => processesMentioning(desktop.dataFolder).length > 0, 90_000);
    expect(await opening.interrupt()).toBe(0);
    expect(desktop.output).not.toContain('Error');
  });

  it('comes back at its old address when it has died', async () => {
    const env = { VELMORA_BACKEND_DATA: temporaryFolder(), VELMORA_HOST: 'stand-in' };
    launch(newDesktop(), env);
    const runningOtherThan = (pid?: number) =>
      vi.waitFor(() => {
        const note = readJson<{ pid: number; controlUrl: string }>(env.VELMORA_BACKEND_DATA, 'backend.json');
        // SIGKILL leaves the back end no time to remove its note, so the old one can still be read
        // for a while. Only another pid shows that a new process has written it; without an
        // argument, the first note found will do.
        expect(note.pid).not.toBe(pid);
        return note;
      }, 90_000);
    const former = await runningOtherThan();
    process.kill(former.pid, 'SIGKILL');
    expect((await runningOtherThan(former.pid)).controlUrl).toBe(former.controlUrl);
  });
});

it('says which folder may not be written, with the launcher and without', async () => {
  // `/dev/null` is not a folder, so nothing can be created beneath it, whatever rights the user
  // has.
  const desktop = new Program({ dataFolder: '/dev/null/velmora' });
  onTestFinished(() => desktop.dispose());
  expect([await launch(desktop, {}).exitCode, await desktop.secondStart()]).toEqual([1, 1]);
  await expect.poll(() => desktop.output.match(/may not write to its folder.*\/dev\/null\/velmora/g)).toHaveLength(2);
});

describe('a machine without browser and ffmpeg', () => {
  const INSTALL = `import('./tools/install.mjs').then(({ installPrograms }) => installPrograms('chromium', 'ffmpeg'))`;

  it('is told the command where they cannot be installed, and gets them where they can', () => {
    const PATH = temporaryFolder();
    // The PATH is a single empty folder at first, so neither the programs nor `sudo` and `apt-get`
    // can be found. Node itself starts because `execPath` is a full path.
    const install = () => spawnSync(process.execPath, ['--eval', INSTALL], { env: { PATH }, encoding: 'utf8' });
    const refused = install();
    expect(refused.status).toBe(1);
    expect(refused.stderr).toMatch(/sudo apt-get update && sudo apt-get install .*chromium .*ffmpeg/);

    const script = (name: string, text: string) => writeFileSync(join(PATH, name), `#!/bin/sh\n${text}\n`, { mode: 0o755 });
    symlinkSync('/usr/bin/env', join(PATH, 'env'));
    // With `--non-interactive` first it does nothing and succeeds; otherwise it runs its arguments
    // as a command, so `sudo apt-get update` reaches the script below.
    script('sudo', '[ "$1" = --non-interactive ] || exec "$@"');
    // Creates an empty file for each argument that names a wanted program and passes over the
    // rest: `install chromium ffmpeg` leaves `chromium`, `ffmpeg` and, from the name added to the
    // loop, `ffprobe`.
    script('apt-get', 'for name in "$@" ffprobe; do case $name in chromium|ff*) : > "$PATH/$name";; esac; done');
    expect(install().status).toBe(0);
  });
});

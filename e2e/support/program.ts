import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { request } from 'node:http';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { json } from 'node:stream/consumers';
import { type Browser, chromium, type Page } from 'playwright-core';
import type { Deployment, ShellGlobals } from '@core/records';
import type { TestAction, TestState } from '../../electron-stand-in/test-access';
import { commandLineOf, isAlive, processesMentioning } from './processes';

declare global {
  /** Inside `page.evaluate`. */
  const bridge: ShellGlobals['bridge'];
}

/** Generous, since several programs share the machine; a test that passes never waits this long. */
const PATIENCE = { timeout: 120_000, interval: 25 };
const ACTION_TIME_MS = 90_000;

export interface ProgramOptions {
  /** The back end's deployment; other settings of the environment may be laid over it. */
  deployment?: Partial<Deployment> & Record<string, unknown>;
  /** By default a fresh one, which goes with the program. */
  dataFolder?: string;
  /** The argument of the first start. */
  link?: string;
  env?: Record<string, string>;
  /** In place of dist/shell. */
  appFolder?: string;
}

/** Starts the built program and attaches to its window. Call `dispose` in `afterAll` or `onTestFinished`. */
export async function startProgram(options: ProgramOptions = {}): Promise<Program> {
  const program = new Program(options);
  await program.start(options.link).catch(async (error: unknown) => {
    await program.dispose();
    throw error;
  });
  return program;
}

/** One desktop: its folders, and the program that runs on them. With VELMORA_SHOW=1 its window is on the screen. */
export class Program {
  /** The window's page; another one after every start. */
  page!: Page;
  /** What the shell has written to its terminal. */
  output = '';
  private readonly folder = mkdtempSync(join(tmpdir(), 'velmora-'));
  readonly downloadsFolder = join(this.folder, 'Downloads');
  readonly tempFolder = join(this.folder, 'tmp');
  readonly dataFolder: string;
  private readonly socket = join(this.folder, 'test.sock');
  private browser?: Browser;
  private pid?: number;

  constructor(private readonly options: ProgramOptions = {}) {
    this.dataFolder = options.dataFolder ?? join(this.folder, 'data');
    mkdirSync(this.tempFolder);
  }

  /** What a process needs in order to be this desktop. */
  get env(): NodeJS.ProcessEnv {
    return {
      ...process.env,
      ...(process.env['VELMORA_SHOW'] ? {} : { DISPLAY: undefined, WAYLAND_DISPLAY: undefined }),
      TMPDIR: this.tempFolder,
      XDG_DOWNLOAD_DIR: this.downloadsFolder,
      VELMORA_DATA: this.dataFolder,
      VELMORA_ENVIRONMENT: this.options.deployment && JSON.stringify(this.options.deployment),
      STAND_IN_DEBUGGING_PORT: '0',
      STAND_IN_OPENS: 'nothing',
      STAND_IN_TEST_SOCKET: this.socket,
      STAND_IN_TEST_OWNER: String(process.pid),
      ...this.options.env,
    };
  }

  /** Also after `stop` or `kill`, on the same folders. */
  async start(link?: string): Promise<Page> {
    const shell = this.launch(link);
    return this.attach(() => shell.exitCode !== null || shell.signalCode !== null);
  }

  /** The process alone, with nobody attached to its window. */
  launch(link?: string): ChildProcess {
    const main = resolve(this.options.appFolder ?? 'dist/shell', 'main.js');
    const standIn = ['--require', resolve('dist/electron-stand-in/register.cjs')];
    const shell = spawn(process.execPath, [...standIn, main, ...(link ? [link] : [])], { env: this.env });
    for (const stream of [shell.stdout, shell.stderr]) stream.on('data', (text: Buffer) => (this.output += text.toString()));
    return shell;
  }

  /** Attaches to a process that someone else starts: the launcher, or the program itself when it restarts. */
  async attach(hasFailed = () => false): Promise<Page> {
    const { pid, debuggingPort } = await vi.waitUntil(async () => {
      if (hasFailed()) throw new Error(`The program ended at its start:\n${this.output}`);
      const state = await this.state().catch(() => undefined);
      return state?.pid !== this.pid && state?.window?.isLoaded && state.debuggingPort ? state : undefined;
    }, PATIENCE);
    this.pid = pid;
    this.browser = await chromium.connectOverCDP(`http://127.0.0.1:${debuggingPort}`, { isLocal: true });
    const [context] = this.browser.contexts();
    context.setDefaultTimeout(ACTION_TIME_MS);
    context.on('dialog', () => undefined); // the question before a page is left is the shell's to answer
    this.page = context.pages()[0];
    return this.page;
  }

  /** Ends it in order, as "Quit" does. */
  async stop(): Promise<void> {
    if (this.pid && isAlive(this.pid)) process.kill(this.pid);
    await this.ended();
  }

  /** Ends all its processes at once. The last seconds of local storage are lost, as at a power cut. */
  async kill(): Promise<void> {
    for (const pid of this.processes()) killIfThere(pid);
    await this.ended();
  }

  /** Nothing of it runs until it wakes, as when the computer's lid is closed. */
  sleep(): void {
    for (const pid of this.processes()) killIfThere(pid, 'SIGSTOP');
  }

  wake(): void {
    for (const pid of this.processes()) killIfThere(pid, 'SIGCONT');
  }

  /** Ends the page's process alone, as the system does or by a crash, and attaches to the page that comes back by itself. */
  async killPage(signal: 'SIGKILL' | 'SIGSEGV' = 'SIGKILL'): Promise<Page> {
    const before = await this.state();
    this.endPage(signal);
    await vi.waitUntil(async () => {
      const state = await this.state().catch(() => undefined);
      return state && (state.pid !== before.pid || state.window?.loads !== before.window?.loads);
    }, PATIENCE);
    this.pid = undefined;
    return this.attach();
  }

  endPage(signal: 'SIGKILL' | 'SIGSEGV'): void {
    for (const pid of processesMentioning(this.dataFolder))
      if (commandLineOf(pid).includes('--type=renderer')) killIfThere(pid, signal);
  }

  /** As the page does it by itself. The shell may end the page before that can answer. */
  async askToRestart(how: 'restart-app' | 'restart-for-logout' = 'restart-app'): Promise<void> {
    await this.page.evaluate((how) => bridge.send(how), how).catch(() => undefined);
  }

  async restart(): Promise<Page> {
    await this.stop();
    return this.start();
  }

  /** Waits until neither the shell nor any process of its browser is left. */
  async ended(): Promise<void> {
    await vi.waitUntil(() => !(this.pid && isAlive(this.pid)) && processesMentioning(this.dataFolder).length === 0, PATIENCE);
    await this.browser?.close();
  }

  async dispose(): Promise<void> {
    await this.kill();
    rmSync(this.folder, { recursive: true, force: true, maxRetries: 3 });
  }

  /** Starts the program once more on the same data folder, which hands the link over. Gives that start's exit code. */
  async secondStart(link?: string): Promise<number | null> {
    const [code] = (await once(this.launch(link), 'exit')) as [number | null];
    return code;
  }

  /** Waits until the shell has been asked to open such an address or file, and gives the latest. */
  opened(pattern = /./): Promise<string> {
    return vi.waitUntil(async () => (await this.state()).opened.findLast((target) => pattern.test(target)), PATIENCE);
  }

  /** Badge, tray, window, opened addresses and the page's errors since the start. */
  state = () => this.act({ kind: 'look' });
  pageErrors = async () => (await this.state()).pageErrors;
  /** The window starts with the focus. The shell tells the page; `document.hasFocus()` stays true. */
  focus = () => this.act({ kind: 'focus' });
  blur = () => this.act({ kind: 'blur' });
  /** The window's close button. */
  closeWindow = () => this.act({ kind: 'close' });
  clickTray = () => this.act({ kind: 'tray-click' });
  doubleClickTray = () => this.act({ kind: 'tray-double-click' });
  chooseInTray = (label: string) => this.act({ kind: 'tray-menu', label });
  chooseInMenu = (label: string) => this.act({ kind: 'app-menu', label });

  /** The entries of the native context menu, which is drawn in the page here. */
  contextMenu() {
    return this.page.locator('[data-shell-menu] button');
  }

  /** The text of all its log files. */
  logs(): string {
    const folder = join(this.dataFolder, 'logs');
    const names = existsSync(folder) ? readdirSync(folder) : [];
    return names.map((name) => readFileSync(join(folder, name), 'utf8')).join('');
  }

  act(action: TestAction): Promise<TestState> {
    return new Promise((resolve, reject) => {
      request({ socketPath: this.socket, method: 'POST', agent: false }, (answer) => resolve(json(answer) as Promise<TestState>))
        .on('error', reject)
        .on('socket', (socket) => socket.on('error', reject)) // the last write can fail after the answer has come
        .end(JSON.stringify(action));
    });
  }

  private processes(): number[] {
    return [this.pid ?? [], processesMentioning(this.dataFolder)].flat();
  }
}

/** A negative id means the whole group, as at a Ctrl+C. */
export function killIfThere(pid: number, signal: NodeJS.Signals = 'SIGKILL'): void {
  try {
    process.kill(pid, signal);
  } catch {
    // It has gone with its parent.
  }
}

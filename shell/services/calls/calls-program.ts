import { type ChildProcess, execFile } from 'node:child_process';
import { existsSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import type { HalyardCall, HalyardLaunchParameters } from '@core/records';
import { eLogger } from '../../configuration/logger';
import { CallsLine } from './calls-line';
import { writeLaunchFile } from './launch-file';

/** A child that writes more is ended. */
export const MOST_OUTPUT_BYTES = 50 * 1024 * 1024;
const RESTART_EXIT_CODE = 113;
/** The program does not tell when it is ready. */
const START_UP_TIME_MS = 5000;
/** One that does not listen by then never will; and a call that begins later would come as a surprise. */
const LONGEST_START_MS = 30_000;

const PROGRAMS: Partial<Record<NodeJS.Platform, string>> = {
  linux: 'LinuxHalyard/Velmora Calls/VelmoraCalls',
  win32: 'WindowsHalyard/Velmora Calls/VelmoraCalls',
  darwin: 'MacHalyard/Velmora Calls.app/Contents/MacOS/VelmoraCalls',
};

interface Run {
  child: ChildProcess;
  launchFile: string;
  startedAt: number;
  hasExited: boolean;
}

/** The separate program that makes voice and video calls: starts it, keeps it running, and passes requests to it. */
export class CallsProgram {
  private halyardProcess?: Run;
  private halyardLaunchParameters?: HalyardLaunchParameters;
  private readonly line = new CallsLine(() => this.isStarting());
  /** Requests held back while a restarted program gets ready. */
  private waiting?: { calls: HalyardCall[]; timer: NodeJS.Timeout };

  constructor(
    private readonly extraResources: string,
    /** Nobody else writes there. */
    private readonly launchFolder: () => string,
  ) {}

  /** A program that was killed could not remove its launch file, and that holds tokens. */
  removeLeftovers(): void {
    rmSync(this.launchFolder(), { recursive: true, force: true });
  }

  /** Stops a running one first: both would want the same port. */
  openHalyard(parameters: HalyardLaunchParameters): void {
    this.killHalyardProcess();
    this.halyardLaunchParameters = parameters;
    eLogger.info('open halyard');
    let launchFile: string | undefined;
    try {
      const program = this.programPath(parameters.suffix);
      eLogger.info('halyard file path', program);
      launchFile = writeLaunchFile(this.launchFolder(), parameters);
      eLogger.info('halyard config file wrote at', launchFile);
      this.halyardProcess = this.launch(program, launchFile);
    } catch (error) {
      eLogger.error('error during opening halyard', error);
      if (launchFile) rmSync(launchFile, { force: true });
    }
  }

  killHalyardProcess(): void {
    const run = this.halyardProcess;
    if (!run) return;
    this.halyardProcess = undefined;
    this.line.close();
    run.child.kill();
    rmSync(run.launchFile, { force: true }); // now: the shell may end before the child does
    eLogger.info('Halyard process killed');
  }

  /** At logout: nothing of the account stays. */
  close(): void {
    eLogger.info('close halyard');
    clearTimeout(this.waiting?.timer);
    this.waiting = this.halyardLaunchParameters = undefined;
    this.killHalyardProcess();
  }

  /** Starts the program again if it has exited by itself. False when there is none on this computer. */
  call(request: HalyardCall): boolean {
    const parameters = this.halyardLaunchParameters;
    if (parameters && !existsSync(this.programPath(parameters.suffix))) return false;
    if (!this.waiting && this.halyardProcess?.hasExited && parameters) {
      this.openHalyard(parameters);
      this.waiting = { calls: [], timer: setTimeout(() => this.releaseWaiting(), START_UP_TIME_MS) };
    }
    if (this.waiting) this.waiting.calls.push(request);
    else this.line.makeCall(request);
    return true;
  }

  openSettings(port: string): void {
    const parameters = JSON.stringify({ requestType: 1, payload: {} });
    eLogger.info('halyard settings parameters', parameters);
    this.line.makeCall({ parameters, port });
  }

  private isStarting(): boolean {
    const run = this.halyardProcess;
    return !!run && !run.hasExited && Date.now() - run.startedAt < LONGEST_START_MS;
  }

  private programPath(suffix = ''): string {
    if (/[/\\]/.test(suffix)) throw new Error('The suffix must not lead to another program');
    return join(this.extraResources, `${PROGRAMS[process.platform]}${suffix}${process.platform === 'win32' ? '.exe' : ''}`);
  }

  private launch(program: string, launchFile: string): Run {
    const child = execFile(program, ['--path', launchFile], { maxBuffer: MOST_OUTPUT_BYTES }, (error, output) => {
      if (!error || run !== this.halyardProcess) return;
      eLogger.error('error in halyard', error.code ?? error.signal);
      if (output && process.platform !== 'win32') eLogger.error('error in halyard', output);
    });
    const run: Run = { child, launchFile, startedAt: Date.now(), hasExited: false };

    const ended = (code: number | null) => {
      run.hasExited = true;
      eLogger.info('halyard process exit', code);
      rmSync(launchFile, { force: true });
      const parameters = this.halyardLaunchParameters;
      if (code === RESTART_EXIT_CODE && run === this.halyardProcess && parameters) this.openHalyard(parameters);
    };
    child.on('exit', ended);
    child.on('error', () => ended(null)); // it could not be started
    return run;
  }

  private releaseWaiting(): void {
    const calls = this.waiting?.calls ?? [];
    this.waiting = undefined;
    for (const call of calls) this.line.makeCall(call);
  }
}

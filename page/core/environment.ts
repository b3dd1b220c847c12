import { createEnvironment, type Environment, type ShellGlobals } from './records';

/** Handed over before the page starts: by the shell, or in a browser by the server of the page. */
export const environment: Environment = (globalThis as Partial<ShellGlobals>).environment ?? createEnvironment();

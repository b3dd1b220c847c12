import { Injectable } from '@angular/core';
import type { Bridge, ShellGlobals } from '../records';

const OUTSIDE_THE_SHELL: Bridge = { send: () => undefined, sendSync: () => undefined, invoke: () => Promise.resolve(undefined) };

/** The page's way to the desktop shell. In a plain browser every member does nothing. */
@Injectable({ providedIn: 'root' })
export class ShellBridge {
  private readonly globals = globalThis as Partial<ShellGlobals>;

  readonly isInShell = !!this.globals.bridge;
  readonly bridge = this.globals.bridge ?? OUTSIDE_THE_SHELL;
}

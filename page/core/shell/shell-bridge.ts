import { Injectable } from '@angular/core';
import { Subject } from 'rxjs';
import type { Bridge, ShellGlobals, SpellChecker } from '../records';

const NO_BRIDGE: Bridge = {
  send: () => undefined,
  sendSync: () => undefined,
  invoke: () => Promise.resolve(undefined),
  on: () => undefined,
  getPathForFile: () => Promise.resolve(''),
};

const NO_SPELL_CHECKER: SpellChecker = { isWordMisspelled: () => false, getSpellCheckerSuggestions: () => [] };

/** The page's way to the desktop shell. In a plain browser every member does nothing. */
@Injectable({ providedIn: 'root' })
export class ShellBridge {
  private readonly globals = globalThis as Partial<ShellGlobals>;

  readonly isInShell = !!this.globals.bridge;
  readonly bridge = this.globals.bridge ?? NO_BRIDGE;
  readonly spellChecker = this.globals.spellChecker ?? NO_SPELL_CHECKER;

  /** Addresses for which the system has found no browser. */
  readonly unopened$ = new Subject<string>();

  /** Opens a web address in the system's browser, or outside the shell in a new tab. */
  openInBrowser(address: string): void {
    if (this.bridge.shell) this.bridge.shell.openExternal(address).catch(() => this.unopened$.next(address));
    else if (/^https?:/i.test(address)) window.open(address, '_blank', 'noopener');
  }
}

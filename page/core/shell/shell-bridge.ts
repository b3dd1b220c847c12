import { Injectable } from '@angular/core';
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

  /** Opens a web address in the system's browser, or outside the shell in a new tab. */
  openInBrowser(address: string): void {
    if (this.bridge.shell) void this.bridge.shell.openExternal(address);
    else if (/^https?:/i.test(address)) window.open(address, '_blank', 'noopener');
  }
}

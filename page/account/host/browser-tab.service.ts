import { inject, Injectable, signal } from '@angular/core';
import { WindowEvents } from './window-events.service';

const LOCK_NAME = 'velmora-web';
/** A tab that reloads may hold the lock a moment longer than its page lives. */
const LOCK_WAIT_MS = 500;

/** The page in a plain browser. Only one tab may run it: two would share one device's connections and keys. */
@Injectable({ providedIn: 'root' })
export class BrowserTab {
  private readonly windowEvents = inject(WindowEvents);

  /** Another tab runs the page. */
  readonly isAlreadyActive = signal(false);

  /** Makes this tab the one that runs the page, until it closes. False when there is one already. */
  async claim(): Promise<boolean> {
    const isOnlyTab = await takeLock();
    this.isAlreadyActive.set(!isOnlyTab);
    return isOnlyTab;
  }

  listen(): void {
    const darkScheme = matchMedia('(prefers-color-scheme: dark)');
    this.windowEvents.setSystemTheme(darkScheme.matches);
    darkScheme.addEventListener('change', ({ matches }) => this.windowEvents.setSystemTheme(matches));
    addEventListener('focus', () => this.windowEvents.setFocus('focus'));
    addEventListener('blur', () => this.windowEvents.setFocus('blur'));
    addEventListener('pagehide', () => this.windowEvents.noteClosing());
  }
}

/** Unlike a question to the other tabs, a lock needs no answer from one that is frozen, and no two can win it. */
function takeLock(): Promise<boolean> {
  if (!('locks' in navigator)) return Promise.resolve(true);
  return new Promise((resolve) => {
    const holdForEver = () => new Promise<never>(() => resolve(true));
    navigator.locks.request(LOCK_NAME, { signal: AbortSignal.timeout(LOCK_WAIT_MS) }, holdForEver).catch(() => resolve(false));
  });
}

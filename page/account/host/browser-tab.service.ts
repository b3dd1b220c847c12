import { inject, Injectable, signal } from '@angular/core';
import { WindowEvents } from './window-events.service';

const LOCK_NAME = 'velmora-web';
/** A tab that reloads holds the lock a moment longer than its page lives. */
const NOTICE_AFTER_MS = 500;

/** The page in a plain browser. Only one tab may run it: two would share one device's connections and keys. */
@Injectable({ providedIn: 'root' })
export class BrowserTab {
  private readonly windowEvents = inject(WindowEvents);

  /** Another tab runs the page. */
  readonly isAlreadyActive = signal(false);

  /** Waits until this tab is the only one that runs the page; it stays so until it closes. */
  async claim(): Promise<void> {
    const notice = setTimeout(() => this.isAlreadyActive.set(true), NOTICE_AFTER_MS);
    await takeLock();
    clearTimeout(notice);
    this.isAlreadyActive.set(false);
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
function takeLock(): Promise<void> {
  if (!('locks' in navigator)) return Promise.resolve();
  return new Promise((resolve) => {
    const holdForEver = () => new Promise<never>(() => resolve());
    void navigator.locks.request(LOCK_NAME, holdForEver);
  });
}

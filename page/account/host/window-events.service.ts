import { inject, Injectable, signal } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { LoggerService } from '@core/logging/logger.service';
import { ThemeService } from '@core/theme/theme.service';
import {
  isBrowserWindowOutOfFocus,
  setBrowserWindow,
  setCurrentActiveConversationId,
  setCurrentActiveThreadId,
  setLastAppCloseTime,
  setTheme,
} from '@core/device/stored-keys';
import { fromEvent, Subject } from 'rxjs';

/** What happens to the page's window, whether the shell reports it or a browser. */
@Injectable({ providedIn: 'root' })
export class WindowEvents {
  private readonly themeService = inject(ThemeService);
  private readonly logger = inject(LoggerService);

  /** At each report on the focus: true when it came back after having been lost. */
  readonly isAppForegroundFromBackground = new Subject<boolean>();
  readonly appClosedCall = new Subject<true>();
  /** Whether anything that moves can be seen. */
  readonly isShown = signal(!document.hidden);

  constructor() {
    // On Electron the page counts as visible also behind a closed window, so that it works on. There the shell tells.
    fromEvent(document, 'visibilitychange')
      .pipe(takeUntilDestroyed())
      .subscribe(() => this.isShown.set(!document.hidden));
  }

  /** Forgets what the last run left. A window that has the focus already will get no report of it. */
  reset(): void {
    setBrowserWindow(document.hasFocus() ? 'focus' : '');
    setCurrentActiveConversationId('');
    setCurrentActiveThreadId('');
  }

  setFocus(state: 'focus' | 'blur'): void {
    const hasReturned = state === 'focus' && isBrowserWindowOutOfFocus();
    setBrowserWindow(state);
    this.isAppForegroundFromBackground.next(hasReturned);
  }

  setSystemTheme(isDark: boolean): void {
    setTheme(isDark);
    this.themeService.notifySystemThemeChange(isDark ? 'dark' : 'light');
  }

  /** The listeners have done their work when this returns, or have handed it to `ClosingWork`. */
  noteClosing(): void {
    this.logger.log('AppComponent: app is closing..');
    setLastAppCloseTime(Date.now());
    this.appClosedCall.next(true);
  }
}

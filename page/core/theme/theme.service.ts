import { DOCUMENT, Injectable, computed, inject, signal } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { fromEvent } from 'rxjs';
import { getTheme } from '../device/stored-keys';
import { normalizeColour } from './colours';
import { showTheme } from './shown-theme';
import {
  DEFAULT_PREFERENCES,
  type PaneStops,
  type Theme,
  type ThemePreferences,
  type ThemeSelection,
  loadPreferences,
  normalizeStops,
  storePreferences,
} from './theme-preferences';

/** Light or dark, accent and page background: applied at once, kept over restarts. Its getters are tracked as signals. */
@Injectable({ providedIn: 'root' })
export class ThemeService {
  private readonly document = inject(DOCUMENT);
  private readonly preferences = signal(loadPreferences());
  private readonly systemMode = signal(this.storedSystemMode());

  readonly getThemeSelection = computed(() => this.preferences().selection);
  readonly getAccent = computed(() => this.preferences().accent);
  readonly isReadabilityLockEnabled = computed(() => this.preferences().readabilityLock);
  readonly getCurrentTheme = computed(() => {
    const selection = this.getThemeSelection();
    return selection === 'auto' ? this.systemMode() : selection;
  });

  constructor() {
    this.followSystem();
    this.apply();
  }

  /** The stops as the person chose them, before any adjustment for contrast. */
  getPaneBackgroundStops(theme = this.getCurrentTheme()): PaneStops {
    return this.preferences().paneBg[theme];
  }

  setThemeSelection(selection: ThemeSelection, persist = true): void {
    this.change({ selection }, persist);
  }

  setPaneBackgroundStops(stops: Partial<PaneStops>, theme = this.getCurrentTheme(), persist = true): void {
    this.change({ paneBg: { ...this.preferences().paneBg, [theme]: normalizeStops(stops, theme) } }, persist);
  }

  setReadabilityLock(readabilityLock: boolean, persist = true): void {
    this.change({ readabilityLock }, persist);
  }

  setAccent(colour: string, persist = true): void {
    this.change({ accent: normalizeColour(colour, DEFAULT_PREFERENCES.accent) }, persist);
  }

  /** Back to the default backgrounds and the system's theme; accent and readability lock stay. */
  resetThemePreferences(): void {
    this.change({ paneBg: DEFAULT_PREFERENCES.paneBg, selection: 'auto' }, true);
  }

  notifySystemThemeChange(mode: Theme): void {
    this.systemMode.set(mode);
    this.apply();
  }

  private storedSystemMode(): Theme {
    const stored = getTheme();
    return stored === 'dark' || stored === 'light' ? stored : this.preferences().lastTheme;
  }

  private followSystem(): void {
    const query = this.document.defaultView?.matchMedia?.('(prefers-color-scheme: dark)');
    if (!query) return;
    const mode = () => (query.matches ? 'dark' : 'light');
    this.systemMode.set(mode());
    fromEvent(query, 'change')
      .pipe(takeUntilDestroyed())
      .subscribe(() => this.notifySystemThemeChange(mode()));
  }

  private change(fields: Partial<ThemePreferences>, persist: boolean): void {
    this.preferences.update((preferences) => ({ ...preferences, ...fields }));
    this.apply();
    if (persist) storePreferences({ ...this.preferences(), lastTheme: this.getCurrentTheme() });
  }

  private apply(): void {
    showTheme(this.getCurrentTheme(), this.preferences());
  }
}

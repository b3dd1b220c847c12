import { DOCUMENT, Injectable, computed, inject, signal } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { fromEvent } from 'rxjs';
import { getTheme } from '../device/stored-keys';
import { luminanceOf, normalizeColour, readableBehind } from './colours';
import {
  DEFAULT_PREFERENCES,
  type PaneStops,
  type Theme,
  type ThemePreferences,
  type ThemeSelection,
  normalizeStops,
  parsePreferences,
} from './theme-preferences';

const STORAGE_KEY = 'velmora:themePrefs';
const TEXT_COLOUR = { light: '#0F172A', dark: '#F1F5FC' };
const SAFE_BACKGROUND = { light: '#FFFFFF', dark: '#000000' };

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
    const { documentElement: root, body } = this.document;
    const { accent, paneBg, readabilityLock } = this.preferences();
    const theme = this.getCurrentTheme();
    const shown = (stop: string) => (readabilityLock ? readableBehind(TEXT_COLOUR[theme], stop, SAFE_BACKGROUND[theme]) : stop);

    root.dataset['theme'] = body.dataset['theme'] = theme;
    root.style.setProperty('--accent', accent);
    root.style.setProperty('--badge-fg', luminanceOf(accent) < 0.5 ? '#FFFFFF' : TEXT_COLOUR.light);
    root.style.setProperty('--pane-bg-a', shown(paneBg[theme].a));
    root.style.setProperty('--pane-bg-b', shown(paneBg[theme].b));
  }
}

function loadPreferences(): ThemePreferences {
  try {
    const text = localStorage.getItem(STORAGE_KEY);
    return text ? parsePreferences(text) : DEFAULT_PREFERENCES;
  } catch (error) {
    console.error('ThemeService: unable to parse stored theme preferences', error);
    return DEFAULT_PREFERENCES;
  }
}

function storePreferences(preferences: ThemePreferences): void {
  try {
    localStorage.setItem(STORAGE_KEY, JSON.stringify(preferences));
  } catch (error) {
    console.error('ThemeService: unable to persist theme preferences', error);
  }
}

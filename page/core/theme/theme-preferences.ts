import { normalizeColour } from './colours';

export type Theme = 'light' | 'dark';
/** "auto" follows the system. */
export type ThemeSelection = Theme | 'auto';

/** The top and bottom colours of the page's background. */
export interface PaneStops {
  readonly a: string;
  readonly b: string;
}

export interface ThemePreferences {
  readonly accent: string;
  readonly paneBg: Readonly<Record<Theme, PaneStops>>;
  /** The stops are adjusted until text reads on them. */
  readonly readabilityLock: boolean;
  readonly lastTheme: Theme;
  readonly selection: ThemeSelection;
}

const STORAGE_KEY = 'velmora:themePrefs';

export const DEFAULT_PREFERENCES: ThemePreferences = {
  accent: '#4F77FF',
  paneBg: { light: { a: '#EEF2F7', b: '#E5EBF5' }, dark: { a: '#0B1220', b: '#142038' } },
  readabilityLock: true,
  lastTheme: 'light',
  selection: 'auto',
};

/** Throws when the text is no record, or a colour in it is no text. */
function parsePreferences(text: string): ThemePreferences {
  const stored = JSON.parse(text) as Partial<ThemePreferences>;
  return {
    accent: normalizeColour(stored.accent, DEFAULT_PREFERENCES.accent),
    paneBg: { light: normalizeStops(stored.paneBg?.light, 'light'), dark: normalizeStops(stored.paneBg?.dark, 'dark') },
    readabilityLock: stored.readabilityLock ?? true,
    lastTheme: stored.lastTheme === 'dark' ? 'dark' : 'light',
    selection: stored.selection === 'auto' || stored.selection === 'dark' ? stored.selection : 'light',
  };
}

export function normalizeStops(stops: Partial<PaneStops> | undefined, theme: Theme): PaneStops {
  const defaults = DEFAULT_PREFERENCES.paneBg[theme];
  return { a: normalizeColour(stops?.a, defaults.a), b: normalizeColour(stops?.b, defaults.b) };
}

export function loadPreferences(): ThemePreferences {
  try {
    const text = localStorage.getItem(STORAGE_KEY);
    return text ? parsePreferences(text) : DEFAULT_PREFERENCES;
  } catch (error) {
    console.error('Unable to parse stored theme preferences', error);
    return DEFAULT_PREFERENCES;
  }
}

export function storePreferences(preferences: ThemePreferences): void {
  try {
    localStorage.setItem(STORAGE_KEY, JSON.stringify(preferences));
  } catch (error) {
    console.error('Unable to persist theme preferences', error);
  }
}

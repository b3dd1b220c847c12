import { TestBed } from '@angular/core/testing';
import type { Theme } from './theme-preferences';
import { ThemeService } from './theme.service';

const KEY = 'velmora:themePrefs';
const applied = (name: string) => document.documentElement.style.getPropertyValue(name);
const shownTheme = () => document.body.dataset['theme'];
const start = () => TestBed.runInInjectionContext(() => new ThemeService());

beforeEach(() => localStorage.clear());
afterEach(() => {
  localStorage.clear();
  vi.restoreAllMocks();
});

it('follows the system only while the selection is "auto", and stores choices alone', () => {
  const themes = start();
  themes.notifySystemThemeChange('dark');
  expect([shownTheme(), applied('--pane-bg-a'), localStorage.getItem(KEY)]).toEqual(['dark', '#0B1220', null]);

  themes.setThemeSelection('light');
  themes.notifySystemThemeChange('dark');
  expect(shownTheme()).toBe('light');
  expect(start().getThemeSelection()).toBe('light');
});

it.each<[Theme, string, string]>([
  ['dark', 'C0C0C0', '#6E6E6E'],
  ['light', '#123', '#4285C7'],
  ['light', '808080', '#808080'],
  ['light', 'FF0000', '#FFFFFF'],
  ['light', 'no colour', '#EEF2F7'],
])('keeps text readable in the %s theme on %s', (theme, chosen, shown) => {
  const themes = start();
  themes.setThemeSelection(theme);
  themes.setPaneBackgroundStops({ a: chosen });
  expect(applied('--pane-bg-a')).toBe(shown);
});

it('keeps accent and lock through a reset and a restart', () => {
  const themes = start();
  themes.setAccent('fe0');
  themes.setReadabilityLock(false);
  themes.setPaneBackgroundStops({ a: '#000000' });
  expect(applied('--pane-bg-a')).toBe('#000000');

  themes.resetThemePreferences();
  expect(start().isReadabilityLockEnabled()).toBe(false);
  expect(['--accent', '--badge-fg', '--pane-bg-a'].map(applied)).toEqual(['#FFEE00', '#0F172A', '#EEF2F7']);
});

it.each([
  ['{"accent":"abc","selection":"sepia"}', '#AABBCC', 'light'],
  ['{"accent":"12345","selection":"dark"}', '#4F77FF', 'dark'],
  ['{"accent":5,"selection":"dark"}', '#4F77FF', 'auto'],
  ['broken', '#4F77FF', 'auto'],
])('starts from the stored %s', (stored, accent, selection) => {
  vi.spyOn(console, 'error').mockImplementation(() => undefined);
  localStorage.setItem(KEY, stored);
  const themes = start();
  expect([themes.getAccent(), themes.getThemeSelection()]).toEqual([accent, selection]);
});

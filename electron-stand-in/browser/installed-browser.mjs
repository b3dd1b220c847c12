// Plain JavaScript, since the launcher asks the same question before anything is built.
import { existsSync } from 'node:fs';
import { delimiter, join } from 'node:path';

const NAMES = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable', 'microsoft-edge'];

/**
 * Variables that are not set, as outside Windows, are dropped first, because join throws on
 * undefined.
 */
const PLACES = [
  ...['Chromium', 'Google Chrome', 'Microsoft Edge'].map((name) => `/Applications/${name}.app/Contents/MacOS/${name}`),
  ...[process.env.ProgramFiles, process.env['ProgramFiles(x86)'], process.env.LOCALAPPDATA]
    .filter(Boolean)
    .flatMap((folder) =>
      ['Google/Chrome/Application/chrome.exe', 'Microsoft/Edge/Application/msedge.exe'].map((path) => join(folder, path)),
    ),
];

const PROGRAM_END = process.platform === 'win32' ? '.exe' : '';

export function findOnPath(program) {
  const name = program + PROGRAM_END;
  return (process.env.PATH ?? '')
    .split(delimiter)
    .map((folder) => join(folder, name))
    .find((file) => existsSync(file));
}

export function findBrowser() {
  // The path comes before the fixed places, and the earlier name wins: with both chromium and
  // google-chrome on it, chromium is taken.
  return NAMES.map(findOnPath).find(Boolean) ?? PLACES.find((file) => existsSync(file));
}

/**
 * Windows has no getuid; the optional call then gives undefined, and no flags.
 */
export const rootFlags = process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : [];

export const virtualScreen = { x: 0, y: 0, width: 1920, height: 1200 };

/**
 * Linux alone is asked for a display server; other systems count as having a screen.
 */
export const hasScreen = process.platform !== 'linux' || !!(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);

/*
 * Writes a `window-state.json` into a temporary folder, and compares the `bounds` that a new
 * WindowState draws from it on a faked screen.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { temporaryFolder } from '../../testing/fixtures';
import { WindowState } from './window-state';

/**
 * Hoisted, since `vi.mock` moves above ordinary constants. The object also serves as the display,
 * of which `workArea` is read.
 */
const electron = vi.hoisted(() => ({ folder: '', workArea: { x: 0, y: 30, width: 1920, height: 1170 } }));

vi.mock('electron', () => ({
  app: { getPath: () => electron.folder },
  screen: { getDisplayMatching: () => electron },
}));

const size = { width: 1500, height: 1000 };

// The second row stands out by 8, within the 10 allowed; the third by 1700 + 1500 - 1920 = 1280,
// so its place is dropped.
it.each([
  ['where it was', { x: 400, y: 100, ...size }, { x: 400, y: 100, ...size }],
  ['also when its invisible edge stands out', { x: -8, y: 30, ...size }, { x: -8, y: 30, ...size }],
  ['whole when it would be mostly outside', { x: 1700, y: 1050, ...size }, size],
  ['no larger than the screen', { x: 0, y: 0, width: 2560, height: 1300 }, { width: 1920, height: 1170 }],
])('the window comes back %s', (_, remembered, expected) => {
  electron.folder = temporaryFolder();
  writeFileSync(join(electron.folder, 'window-state.json'), JSON.stringify({ bounds: remembered }));
  expect(new WindowState({ width: 1100, height: 759 }).bounds).toEqual(expected);
});

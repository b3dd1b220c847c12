import { readdirSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { npm } from '../install.mjs';

const SOURCE_FOLDERS = ['page', 'shell', 'electron-stand-in', 'backend', 'assets', 'tools'];
const SOURCE_FILES = ['package.json', 'package-lock.json', 'angular.json', 'tsconfig.json', 'tsconfig.page.json'];
/** The last file of each half of the build. */
const RESULTS = ['dist/shell/app/index.html', 'dist/shell/package.json'];

export function buildIfStale() {
  const builtAt = Math.min(...RESULTS.map(changedAt));
  if (sources().every((path) => changedAt(path) < builtAt)) return;
  console.log('Building Velmora...');
  if (!npm('run', '--silent', 'build')) process.exit(1);
}

/** With the folders themselves, whose time tells of a file that was removed. */
function sources() {
  const within = (folder) => readdirSync(folder, { recursive: true }).map((path) => join(folder, path));
  return [...SOURCE_FILES, ...SOURCE_FOLDERS, ...SOURCE_FOLDERS.flatMap(within)].filter((path) => !path.endsWith('.spec.ts'));
}

function changedAt(path) {
  return statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? 0;
}

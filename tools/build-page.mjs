/** Builds the page, and writes the licences of its packages beside it. */
import { spawnSync } from 'node:child_process';
import { readFileSync, rmSync } from 'node:fs';
import { writeLicences } from './licences.mjs';

const { status } = spawnSync(process.execPath, ['node_modules/@angular/cli/bin/ng.js', 'build', '--stats-json'], {
  stdio: 'inherit',
  // Joins the pieces that are always loaded together: the start would otherwise ask for dozens of files, each known only once
  // another has come.
  env: { ...process.env, NG_BUILD_OPTIMIZE_CHUNKS: 'true' },
});
if (status !== 0) process.exit(1);

const account = 'dist/shell/app/stats.json';
writeLicences('dist/shell/app/licences.txt', JSON.parse(readFileSync(account, 'utf8')));
rmSync(account);

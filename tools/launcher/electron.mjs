import { spawnSync } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { resolve } from 'node:path';

const FOLDER = 'node_modules/electron';

/** The binary of Electron's package, which comes without it, and with a script that fetches it. */
export function installedElectron() {
  const binary = existsSync(`${FOLDER}/path.txt`) && resolve(FOLDER, 'dist', readFileSync(`${FOLDER}/path.txt`, 'utf8'));
  return binary && existsSync(binary) ? binary : undefined;
}

/** Fetches it where it is missing. Nothing when that fails. */
export function findElectron() {
  if (process.env.VELMORA_ELECTRON) return existsSync(process.env.VELMORA_ELECTRON) ? process.env.VELMORA_ELECTRON : undefined;
  if (installedElectron()) return installedElectron();
  console.log('Fetching Electron, more than 100 MB...');
  // It gives up by itself when nothing arrives. A slow line is no reason to: who signs in without Electron stays without it.
  spawnSync(process.execPath, [`${FOLDER}/install.js`], { stdio: 'ignore' });
  if (!installedElectron()) console.log('Electron cannot be had here.');
  return installedElectron();
}

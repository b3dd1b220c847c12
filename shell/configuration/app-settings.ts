import { existsSync, readFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { app } from 'electron';
import { createEnvironment, type Deployment, type Environment } from '@core/records';
import { ffmpeg, videoSetting } from '../services/media/ffmpeg';
import { appInfo } from './app-info';
import { eLogger, InitLogger, loggerSetting } from './logger';

export const appSettings = {
  /** Set once a quit of the whole program has been asked for. */
  mac: { forceQuit: false },
  /** Set once the page has confirmed a quit. */
  winLinux: { willQuiteApp: false },
  loggerSetting,
  video: videoSetting,
};

export const shellAppConfig = {
  appId: appInfo.appId,
  appName: appInfo.appName,
  customUrlScheme: appInfo.customUrlScheme,
  trayIconAndMenuEnabled: true,
  deepLinkingEnabled: true,
  deepLinkingCustomProtocol: appInfo.deepLinkingCustomProtocol,
};

export type ShellAppConfig = typeof shellAppConfig;

/** Asked for by name, since `npm start` runs the program unpackaged for its users too. */
export const isDev = !app.isPackaged && process.env['VELMORA_DEV'] === '1';

/** Holds the programs that ship with this one. It lies outside the packed archive, from which nothing can be run. */
export const extraResources = join(
  app.isPackaged ? process.resourcesPath : (process.env['VELMORA_RESOURCES'] ?? join(app.getAppPath(), '../..')),
  'extraResources',
);

/** A packaged program carries it in a file; the launcher and tests name theirs. */
const deployment = readDeployment();

/** The page's settings. */
export const environment: Environment = createEnvironment(deployment);

function readDeployment(): Partial<Deployment> {
  const file = join(app.getAppPath(), 'deployment.json');
  const text = process.env['VELMORA_ENVIRONMENT'] ?? (existsSync(file) ? readFileSync(file, 'utf8') : '{}');
  return JSON.parse(text) as Partial<Deployment>;
}

/** Comes before logs and lock, which both lie in the data folder. */
export function useDataFolder(): void {
  const folder = process.env['VELMORA_DATA'];
  if (folder) app.setPath('userData', resolve(folder));
  app.setAppLogsPath(join(app.getPath('userData'), 'logs')); // on macOS, all data folders would share one
}

export function allConfiguration(): void {
  InitLogger(app.getPath('logs'));
  warnOfUnknownSettings();
  ffmpegConfugaration();
}

/** A misspelt one would otherwise look as if it held. */
function warnOfUnknownSettings(): void {
  const given = Object.keys({ ...deployment, ...deployment.featureFlags });
  const unknown = given.filter((name) => !(name in environment || name in environment.featureFlags));
  if (unknown.length > 0) eLogger.warn('The deployment names settings that do not exist:', unknown);
}

function ffmpegConfugaration(): void {
  ffmpeg.ffmpegPath = process.env['VELMORA_FFMPEG'] ?? shippedOrSystems('ffmpeg');
  ffmpeg.ffprobePath = process.env['VELMORA_FFPROBE'] ?? shippedOrSystems('ffprobe');
  eLogger.info('ffmpegPath', ffmpeg.ffmpegPath);
}

function shippedOrSystems(tool: string): string {
  const shipped = join(extraResources, appInfo.isWin32 ? `${tool}.exe` : tool);
  return existsSync(shipped) ? shipped : tool;
}

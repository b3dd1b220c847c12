import { copyFileSync, mkdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { app } from 'electron';
import { writePrivateFile } from '../services/storage/private-file';
import { appInfo } from './app-info';

/**
 * Tells Linux of a program that nothing has installed: only through such an entry does it open links with it, and know the
 * window's icon. The entry has a name of its own, since it would hide that of an installed package.
 */
export function installDesktopEntry(appImage: string, scheme: string): void {
  const id = `${appInfo.appName}-appimage`;
  app.setDesktopName(`${id}.desktop`);

  const icon = join(app.getPath('userData'), 'icon.png');
  mkdirSync(app.getPath('userData'), { recursive: true, mode: 0o700 });
  copyFileSync(join(app.getAppPath(), 'assets', appInfo.logo), icon);
  const entry = {
    Type: 'Application',
    Name: appInfo.appTitle,
    Exec: `${quoted(appImage)} %U`,
    TryExec: escaped(appImage),
    Icon: escaped(icon),
    StartupWMClass: id,
    MimeType: `x-scheme-handler/${scheme};`,
    Categories: 'Network;InstantMessaging;',
  };
  const lines = Object.entries(entry).map(([key, value]) => `${key}=${value}\n`);
  const dataFolder = process.env['XDG_DATA_HOME'] || join(homedir(), '.local/share');
  writePrivateFile(join(dataFolder, 'applications', `${id}.desktop`), `[Desktop Entry]\n${lines.join('')}`);
}

const escaped = (text: string) => text.replaceAll('\\', '\\\\');

/** One argument of a command line, in which "%" begins a placeholder. */
const quoted = (argument: string) => escaped(`"${argument.replace(/["`$\\]/g, '\\$&').replaceAll('%', '%%')}"`);

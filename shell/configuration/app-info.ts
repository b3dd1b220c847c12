import { hostname } from 'node:os';
import { app, type BrowserWindow } from 'electron';
import type { PlatformName } from '@core/records';
import { machineId } from './machine-id';

const MAIN_EDITION = {
  appId: 'com.qvr.velm',
  appTitle: 'Velmora',
  appFullName: 'Velmora',
  logo: 'icon.png',
  trayLogo: 'trayIcon.png',
  trayDotLogo: 'trayIcon_badge.png',
  customUrlScheme: 'qvr-chat',
  deepLinkingCustomProtocol: 'qvr-chat',
};

const AGENT_EDITION: typeof MAIN_EDITION = {
  appId: 'com.qvr.velm-agent',
  appTitle: 'Velmora Agent',
  appFullName: 'Velmora Agent',
  logo: 'icon_agent.png',
  trayLogo: 'trayIcon_agent.png',
  trayDotLogo: 'trayIcon_badge_agent.png',
  customUrlScheme: 'qvr-chat-agent',
  deepLinkingCustomProtocol: 'qvr-chat-agent',
};

/** The edition, which the name in the program's manifest selects, and what is known of the machine. */
export const appInfo = {
  ...(app.getName() === 'velmora-agent' ? AGENT_EDITION : MAIN_EDITION),
  appName: app.getName(),
  osName: process.platform as PlatformName,
  isWin32: process.platform === 'win32',
  isLinux: process.platform === 'linux',
  isMac: process.platform === 'darwin',
  /** The file that holds this program, if that is an AppImage. One that merely started it passes its own name on. */
  get appImage(): string | undefined {
    const { APPIMAGE, APPDIR } = process.env;
    return APPDIR && process.execPath.startsWith(APPDIR) ? APPIMAGE : undefined;
  },
  get deviceName(): string {
    return hostname();
  },
  get deviceId(): Promise<string> {
    return machineId();
  },
  /** A link that waits for the page to ask for it. */
  sharedUrl: '',
  /** The window whose page the shell talks to. */
  focusWindow: undefined as BrowserWindow | undefined,
};

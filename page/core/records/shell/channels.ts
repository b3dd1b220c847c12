import type { LogMessagePayload } from './log';
import type { PlatformName } from './platform';

/** What the page tells the shell, by channel. */
export interface PageMessages {
  'log-message': LogMessagePayload;
  'notification-badge-count': { count: number };
}

/** What the page tells the shell and waits for. */
export interface BlockingMessages {
  'update-badge': number | null;
}

/** What the page asks the shell, with the answers. */
export interface Answers {
  'app-info-request': AppInfo;
}

export interface AppInfo {
  platform: PlatformName;
  appVersion: string;
  deviceId: string;
  deviceName: string;
  appName: string;
  shouldUseDarkColors: boolean;
  isFocus: boolean;
}

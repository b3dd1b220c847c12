/**
 * The entries of the page's key-value store that describe the device and the window. A crash takes away its last seconds, so whatever
 * is said of stored rows stands beside them in the database (`Holdings`).
 */
import { version } from '../../../package.json';
import { environment } from '../environment';
import type { PlatformName } from '../records';

const HOUR = 3_600_000;
const DEVICE_KEYS = ['app_name', 'user_device_id', 'browser_window', 'platform_theme'];

export const [getPlatFormName, setPlatformName] = text<PlatformName>('current_platform');
export const [getAppName, setAppName] = text('app_name');
/** The session that this storage belongs to. */
export const [getSessionId, setSessionId] = text('session_id');
/** The computer's id; neither the Signal device id nor the user id. */
export const [getDeviceId, setDeviceId] = text('user_device_id');
export const [getDeviceName, setDeviceName] = text('user_device_name');
export const [getMobileAppVersion, setMobileAppVersion] = text('mobile_app_version');
export const [getMobileAppPlatform, setMobileAppPlatform] = text('mobile_app_platform');
export const [getBrowserWindow, setBrowserWindow] = text<'focus' | 'blur' | ''>('browser_window');
export const [getCurrentActiveConversationId, setCurrentActiveConversationId] = text('current_active_conversation');
export const [getCurrentActiveThreadId, setCurrentActiveThreadId] = text('current_active_thread');
/** When the program last closed or reached the relay. */
export const [getLastAppCloseTime, setLastAppCloseTime] = time('lastLogin');
/** When the relay was first reported lost. */
export const [getLastOfflineTime, setLastOfflineTime] = time('lastOffline');
export const [getLastMediaDeleteTime, setLastMediaDeleteTime] = time('last_media_delete');
/** The last session has ended without the person's wish, and they have not been told yet. */
export const [hasSessionTimedOut, setSessionTimedOut] = flag('session_timed_out');
export const [getAlreadyActive, setAlreadyActive] = flag('AlreadyActive');

export const getAppVersion = () => localStorage.getItem('app_version') || version;
export const setAppVersion = (version: string) => localStorage.setItem('app_version', version);

/** The system's colour scheme, whatever theme the person chose. */
export const getTheme = () => localStorage.getItem('platform_theme') as 'dark' | 'light' | null;
export const setTheme = (isDark: boolean) => localStorage.setItem('platform_theme', isDark ? 'dark' : 'light');

export const isBrowserWindowInFocus = () => getBrowserWindow() === 'focus';
export const isBrowserWindowOutOfFocus = () => getBrowserWindow() === 'blur';

/** Leaves only what describes the program, the computer and its window. */
export function removeAccountKeys(): void {
  const kept = DEVICE_KEYS.map((key) => [key, localStorage.getItem(key)] as const);
  localStorage.clear();
  for (const [key, value] of kept) if (value !== null) localStorage.setItem(key, value);
}

/**
 * The device was closed or offline for so long that the relay no longer holds its messages. An absence from before `heldSince` is made
 * good, though a crash can bring its entry back.
 */
export function isLastLoginOld(heldSince = 0): boolean {
  const now = Date.now();
  const lastSeen = Math.max(heldSince, Math.min(getLastAppCloseTime() ?? now, getLastOfflineTime() ?? now));
  return Math.abs(now - lastSeen) >= environment.maxAllowedTimeDiffSinceLastAppUse * HOUR;
}

function text<Value extends string = string>(key: string) {
  return [() => localStorage.getItem(key) as Value | null, (value: Value) => localStorage.setItem(key, value)] as const;
}

function flag(key: string) {
  return [() => localStorage.getItem(key) === 'true', (value: boolean) => localStorage.setItem(key, String(value))] as const;
}

/** Epoch milliseconds; null is no entry. */
function time(key: string) {
  return [
    () => Number(localStorage.getItem(key)) || null,
    (value: number | null) => (value === null ? localStorage.removeItem(key) : localStorage.setItem(key, String(value))),
  ] as const;
}

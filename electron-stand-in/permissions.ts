import type { Session } from 'electron';
import type { DevToolsSession } from './browser/devtools-pipe';
import { schemes } from './protocol';

type CheckHandler = Parameters<Session['setPermissionCheckHandler']>[0];
type Permission = Parameters<NonNullable<CheckHandler>>[1];

/** By the browser's names. */
const PERMISSIONS: Record<string, Permission> = {
  notifications: 'notifications',
  'clipboard-read': 'clipboard-read',
  'clipboard-write': 'clipboard-sanitized-write',
  'persistent-storage': 'persistent-storage',
  geolocation: 'geolocation',
  // An intercepted page counts as a public one.
  'local-network-access': 'local-network-access',
  'local-network': 'local-network',
  'loopback-network': 'loopback-network',
};

let isAllowed: CheckHandler = null;

export function setPermissionCheckHandler(handler: CheckHandler): void {
  isAllowed = handler;
}

/** Puts each permission to the program once, before its page is loaded. */
export async function settlePermissions(browser: DevToolsSession): Promise<void> {
  const commands = schemes().flatMap((scheme) =>
    Object.entries(PERMISSIONS).map(([name, permission]) => {
      const isGranted = isAllowed?.(null, permission, `${scheme}://app/`, { isMainFrame: true }) ?? true;
      const setting = isGranted ? 'granted' : 'denied';
      return browser.send('Browser.setPermission', { permission: { name }, setting, origin: `https://app.${scheme}.localhost` });
    }),
  );
  await Promise.allSettled(commands); // not every version knows every permission
}

import type { WebContents } from 'electron';
import { openExternal } from '../links';
import { isOwnAddress } from '../page-link';

const PERMISSIONS_OF_THE_PAGE = [
  'notifications',
  'clipboard-read',
  'clipboard-sanitized-write',
  'persistent-storage',
  // For a back end on this machine.
  'local-network-access',
  'local-network',
  'loopback-network',
];

/** Keeps the page within the program's scheme, and what it embeds away from the system. */
export function confinePage(contents: WebContents): void {
  contents.on('will-navigate', (event) => {
    if (!isOwnAddress(event.url)) event.preventDefault();
  });
  contents.setWindowOpenHandler(({ url, referrer }) => {
    // Only the embedded video player has a web address; the page itself opens links through the bridge.
    if (isWebAddress(referrer.url) && isWebAddress(url)) void openExternal(url);
    return { action: 'deny' };
  });

  const { session } = contents;
  session.setPermissionCheckHandler((_, permission, origin) => isPermitted(permission, origin));
  session.setPermissionRequestHandler((_, permission, answer, { requestingUrl }) =>
    answer(isPermitted(permission, requestingUrl)),
  );
}

function isPermitted(permission: string, address: string): boolean {
  return permission === 'fullscreen' || (isOwnAddress(address) && PERMISSIONS_OF_THE_PAGE.includes(permission));
}

const isWebAddress = (url: string) => /^https?:/.test(url);

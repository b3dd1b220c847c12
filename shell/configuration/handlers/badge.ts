import { app, nativeImage, type NativeImage } from 'electron';
import { appInfo } from '../app-info';
import { page } from '../page-link';
import { assetImage, type ShellApp } from '../window/shell-app';

/** The unread count on launcher, dock or taskbar, and the dot on the tray icon. */
export function handleBadge(shellApp: ShellApp): void {
  const trayIndicator = assetImage(appInfo.trayLogo);
  const trayDotIndicator = assetImage(appInfo.trayDotLogo);
  const showInTray = (count: number | null) => shellApp.TrayIcon?.setImage(count ? trayDotIndicator : trayIndicator);

  page.on('notification-badge-count', ({ count }) => {
    app.setBadgeCount(count ?? 0);
    showInTray(count);
  });

  let drawing = Promise.resolve();
  page.onBlocking('update-badge', (count) => {
    showInTray(count);
    if (!appInfo.isWin32) return;
    const draw = async () =>
      shellApp.getMainWindow()?.setOverlayIcon(count ? await overlayOf(count) : null, `${count ?? 0} unread`);
    drawing = drawing.then(draw, draw); // in turn, so that the last count stays
  });
}

async function overlayOf(count: number): Promise<NativeImage> {
  const { default: sharp } = await import('sharp');
  const picture = `<svg xmlns="http://www.w3.org/2000/svg" width="32" height="32">
    <rect width="32" height="32" rx="30" fill="#FF3B30"/>
    <text x="16" y="23" text-anchor="middle" font-family="calibri" font-size="22" fill="#f4f5f8">${Number(count)}</text>
  </svg>`;
  return nativeImage.createFromBuffer(await sharp(Buffer.from(picture)).png().toBuffer());
}

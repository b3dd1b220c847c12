import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import sharp from 'sharp';

const LOGO = 'assets/icon.svg';
/** The largest that Linux finds in an icon theme. */
const ICON_SIZE = 512;
const TRAY_SIZE = 64;
const UNREAD_DOT = Buffer.from(
  `<svg xmlns="http://www.w3.org/2000/svg" width="${TRAY_SIZE}" height="${TRAY_SIZE}">
    <circle cx="49" cy="15" r="13" fill="#ff3b30" stroke="#fff" stroke-width="3"/>
  </svg>`,
);

const MOST_UNREAD = 99;
const badgeOf = (count) =>
  Buffer.from(
    `<svg xmlns="http://www.w3.org/2000/svg" width="32" height="32">
      <rect width="32" height="32" rx="30" fill="#FF3B30"/>
      <text x="16" y="23" text-anchor="middle" font-family="calibri, carlito, arial, sans-serif" font-size="22" fill="#f4f5f8">${count}</text>
    </svg>`,
  );

/** Draws whatever the shell shows outside its window, so that it needs no drawing program itself. */
export async function buildIcons(folder) {
  await mkdir(join(folder, 'badges'), { recursive: true });
  await Promise.all([buildLogos(folder), buildBadges(join(folder, 'badges'))]);
}

/** The unread count on the taskbar of Windows. */
function buildBadges(folder) {
  const counts = Array.from({ length: MOST_UNREAD }, (_, index) => index + 1);
  return Promise.all(counts.map((count) => sharp(badgeOf(count)).toFile(join(folder, `${count}.png`))));
}

/** The tray and installer icons of both editions. The agent edition has the logo in another hue. */
async function buildLogos(folder) {
  for (const [suffix, hue] of Object.entries({ '': 0, _agent: -110 })) {
    const logo = (size) =>
      sharp(LOGO, { density: 72 * Math.ceil(size / 96) })
        .resize(size, size)
        .modulate({ hue });
    const tray = await logo(TRAY_SIZE).png().toBuffer();
    await Promise.all([
      logo(ICON_SIZE).toFile(join(folder, `icon${suffix}.png`)),
      sharp(tray).toFile(join(folder, `trayIcon${suffix}.png`)),
      sharp(tray)
        .composite([{ input: UNREAD_DOT }])
        .toFile(join(folder, `trayIcon_badge${suffix}.png`)),
    ]);
  }
}

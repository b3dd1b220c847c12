import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import sharp from 'sharp';

const LOGO = 'assets/icon.svg';
const TRAY_SIZE = 64;
const UNREAD_DOT = Buffer.from(
  `<svg xmlns="http://www.w3.org/2000/svg" width="${TRAY_SIZE}" height="${TRAY_SIZE}">
    <circle cx="49" cy="15" r="13" fill="#ff3b30" stroke="#fff" stroke-width="3"/>
  </svg>`,
);

/** Draws the tray and installer icons of both editions from the logo. The agent edition has it in another hue. */
export async function buildIcons(folder) {
  await mkdir(folder, { recursive: true });
  for (const [suffix, hue] of Object.entries({ '': 0, _agent: -110 })) {
    const logo = (size) =>
      sharp(LOGO, { density: 72 * Math.ceil(size / 96) })
        .resize(size, size)
        .modulate({ hue });
    const tray = await logo(TRAY_SIZE).png().toBuffer();
    await Promise.all([
      logo(1024).toFile(join(folder, `icon${suffix}.png`)),
      sharp(tray).toFile(join(folder, `trayIcon${suffix}.png`)),
      sharp(tray)
        .composite([{ input: UNREAD_DOT }])
        .toFile(join(folder, `trayIcon_badge${suffix}.png`)),
    ]);
  }
}

import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import sharp from 'sharp';
import { sample } from '../backend/project';
import { Column } from '../e2e/support/column';
import { attach, editorOf, send } from '../e2e/support/composer';
import { seeded, startSignedIn } from '../e2e/support/signed-in';
import { report } from './support/figures';
import { timed } from './support/timing';

const PHOTOS = 10;
const FILM_BYTES = 200 * 1024 * 1024;

test('ten photos reach the peer, and a film arrives while somebody types', async () => {
  const ana = await startSignedIn({ backend: { manner: 'receives' } });
  const ben = await startSignedIn({ backend: ana.backend, person: seeded.ben });
  const [here, there] = await Promise.all([Column.open(ana.page, seeded.ben), Column.open(ben.page, seeded.ana)]);
  for (const { page } of [ana, ben]) page.setDefaultTimeout(600_000);

  const noise = { type: 'gaussian', mean: 128, sigma: 30 } as const;
  const photo = await sharp({ create: { width: 4000, height: 3000, channels: 3, background: 'grey', noise } })
    .jpeg()
    .toBuffer();
  const paths = Array.from({ length: PHOTOS }, (_, index) => join(ana.desktop.tempFolder, `photo ${index}.jpg`));
  for (const path of paths) writeFileSync(path, photo);
  await attach(here.root, ...paths);
  const cost = await timed(async () => {
    await send(here.root, '');
    await there.root
      .locator('app-media-box img')
      .nth(PHOTOS - 1)
      .waitFor();
  });

  const film = join(ben.desktop.tempFolder, 'film.mp4');
  writeFileSync(film, Buffer.concat([sample('lake.mp4'), padding(FILM_BYTES)]));
  await attach(there.root, film);
  await there.root.getByLabel('Actual size').check();
  await send(there.root, '');
  const video = here.root.getByRole('button', { name: 'Play video' });
  await video.waitFor();
  const pauses = await watchPauses(ana.page);
  await video.click();
  await ana.page.locator('video').waitFor();
  await ana.page.keyboard.press('Escape');
  await editorOf(here.root).pressSequentially('Meanwhile somebody types.', { delay: 50 });

  report('Files', [
    { name: "ten photos, from Enter to the peer's screen", cost },
    {
      name: 'the longest pause on the screen while a film of 200 MB arrives',
      cost: await pauses.evaluate(({ longest }) => longest),
    },
  ]);
});

/** An MP4 may end with a box of any size that no player reads. */
function padding(length: number): Buffer {
  const box = Buffer.alloc(length);
  box.writeUInt32BE(length);
  box.write('free', 4);
  return box;
}

/** In milliseconds between two frames. */
function watchPauses(page: Page) {
  return page.evaluateHandle(() => {
    const pauses = { longest: 0 };
    let last = performance.now();
    const look = () => {
      const now = performance.now();
      pauses.longest = Math.max(pauses.longest, now - last);
      last = now;
      requestAnimationFrame(look);
    };
    look();
    return pauses;
  });
}

import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import sharp from 'sharp';
import { sample } from '../backend/project';
import { Column } from '../e2e/support/column';
import { attach, editorOf, send } from '../e2e/support/composer';
import { storedRow } from '../e2e/support/database';
import { commandLineOf, processesMentioning } from '../e2e/support/processes';
import type { Program } from '../e2e/support/program';
import { seeded, startSignedIn } from '../e2e/support/signed-in';
import { serve } from '../shell/testing/fixtures';
import { report } from './support/figures';
import { timed } from './support/timing';

const PHOTOS = 10;
/** With the film's. */
const PICTURES = PHOTOS + 1;
const FILM_BYTES = 200 * 1024 * 1024;
const MOST_MEMORY_IN_MEGABYTES = 100;

test('ten photos reach the peer, and a large film arrives while somebody scrolls and types', async () => {
  const ana = await startSignedIn({ backend: { manner: 'receives' } });
  const ben = await startSignedIn({ backend: ana.backend, person: seeded.ben });
  await ana.backend.control.write({ from: seeded.ana, to: seeded.ben, text: 'Line', count: 200 });
  const [here, there] = await Promise.all([Column.open(ana.page, seeded.ben), Column.open(ben.page, seeded.ana)]);
  for (const { page } of [ana, ben]) page.setDefaultTimeout(600_000);

  const film = join(ben.desktop.tempFolder, 'film.mp4');
  writeFileSync(film, Buffer.concat([sample('lake.mp4'), unplayedBox(FILM_BYTES)]));
  await attach(there.root, film);
  await there.root.getByLabel('Actual size').check();
  await send(there.root, '');
  const video = here.root.getByRole('button', { name: 'Play video' });
  await video.waitFor();
  const messageId = (await here.messageIds()).at(-1)!;
  const isHere = async () =>
    !!((await storedRow(ana.page, 'messages', messageId)) as { isContentExists?: boolean }).isContentExists;

  // Whoever does not want to wait for a film closes its window; it goes on arriving.
  const [holds, memory] = [await watchHolds(ana.page), watchMemory(ana.desktop)];
  const arrival = await timed(async () => {
    await video.click();
    await ana.page.locator('app-image-modal').waitFor();
    await ana.page.keyboard.press('Escape');
    await here.list.hover();
    for (let round = 0; !(await isHere()); round++) {
      await ana.page.mouse.wheel(0, round % 4 < 2 ? -600 : 600);
      await editorOf(here.root).pressSequentially('Meanwhile ', { delay: 30 });
    }
  });
  const hold = await holds.evaluate(({ longest }) => longest);
  const growth = memory();

  const noise = { type: 'gaussian', mean: 128, sigma: 30 } as const;
  const photo = await sharp({ create: { width: 4000, height: 3000, channels: 3, background: 'grey', noise } })
    .jpeg()
    .toBuffer();
  const paths = Array.from({ length: PHOTOS }, (_, index) => join(ana.desktop.tempFolder, `photo ${index}.jpg`));
  for (const path of paths) writeFileSync(path, photo);
  await attach(here.root, ...paths);
  const cost = await timed(async () => {
    await send(here.root, '');
    // From within, since a question from here every few milliseconds would cost both programs time.
    await ben.page.waitForFunction((count) => document.querySelectorAll('app-media-box img').length >= count, PICTURES);
  });
  const echo = await serve((request, response) => request.pipe(response));
  const bare = await timed(() =>
    Promise.all(paths.map(async (path) => (await fetch(echo, { method: 'POST', body: readFileSync(path) })).arrayBuffer())),
  );

  report('Files', [
    { name: "ten photos, from Enter to the peer's screen (bare: their bytes there and back)", cost, bare },
    { name: 'a film of 200 MB, from the press to its last byte', cost: arrival },
    { name: "longest hold of the page's thread meanwhile", cost: hold, goals: [{ atMost: 50 }] },
  ]);
  process.stdout.write(`The page's memory grew by up to ${growth} MB while the film arrived\n`);
  expect(growth).toBeLessThan(MOST_MEMORY_IN_MEGABYTES);
});

/** An MP4 may end with a box of any size that no player reads. */
function unplayedBox(length: number): Buffer {
  const box = Buffer.alloc(length);
  box.writeUInt32BE(length);
  box.write('free', 4);
  return box;
}

/** In milliseconds, the longest time for which the page ran no timer. */
function watchHolds(page: Page) {
  return page.evaluateHandle(() => {
    const holds = { longest: 0 };
    let last = performance.now();
    setInterval(() => {
      const now = performance.now();
      holds.longest = Math.max(holds.longest, now - last);
      last = now;
    }, 1);
    return holds;
  });
}

/** The answer gives the megabytes by which the page's process, its workers included, has grown at most. */
function watchMemory({ dataFolder }: Program): () => number {
  const pages = processesMentioning(dataFolder).filter((pid) => commandLineOf(pid).includes('--type=renderer'));
  const read = (pid: number, field: string) =>
    Number(new RegExp(`${field}:\\s*(\\d+)`).exec(readFileSync(`/proc/${pid}/status`, 'utf8'))?.[1]) / 1024;
  const atRest = pages.map((pid) => {
    writeFileSync(`/proc/${pid}/clear_refs`, '5'); // its peak is counted anew
    return read(pid, 'VmRSS');
  });
  return () => Math.round(Math.max(...pages.map((pid, index) => read(pid, 'VmHWM') - atRest[index])));
}

import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import type { Page } from 'playwright-core';
import { WebSocketServer } from 'ws';
import { Column } from '../e2e/support/column';
import { write } from '../e2e/support/composer';
import { seeded, startSignedIn } from '../e2e/support/signed-in';
import type * as InPage from './conversation/in-page';
import { openModule } from './support/bench-page';
import { report } from './support/figures';
import { median } from './support/timing';

const ROUNDS = 21;

test("a message goes from Enter to the peer's screen", async () => {
  const ana = await startSignedIn({ backend: { manner: 'receives' } });
  const ben = await startSignedIn({ backend: ana.backend, person: seeded.ben });
  const [column] = await Promise.all([Column.open(ana.page, seeded.ben), Column.open(ben.page, seeded.ana)]);
  const barePage = await openModule<typeof InPage>('bench/conversation/in-page.ts');
  await barePage.evaluate((bare, port) => bare.connect(port), await startBareRelay());

  const rounds: { own: number; peer: number; bare: { own: number; peer: number } }[] = [];
  for (let round = 0; round <= ROUNDS; round++) {
    const text = `Round ${round}.`;
    await write(column.root, text);
    const watches = await Promise.all([watchEnter(ana.page), watchBubble(ana.page, text), watchBubble(ben.page, text)]);
    await ana.page.keyboard.press('Enter');
    const [pressed, own, peer] = await Promise.all(watches.map((watch) => watch.evaluate(({ time }) => time)));
    const bare = await barePage.evaluate((page, message) => page.measureBareMessage(message), text);
    rounds.push({ own: own - pressed, peer: peer - pressed, bare });
  }

  const [first, ...usual] = rounds;
  const barePeer = median(usual.map(({ bare }) => bare.peer));
  report('A message, from Enter', [
    { name: 'to the own screen', cost: median(usual.map(({ own }) => own)), bare: median(usual.map(({ bare }) => bare.own)) },
    { name: "to the peer's screen", cost: median(usual.map(({ peer }) => peer)), bare: barePeer },
    { name: 'the same for the first, which starts the sessions', cost: first.peer, bare: barePeer },
  ]);
});

/** The times are epoch milliseconds, so that those of two programs can be compared. */
function watchEnter(page: Page) {
  return page.evaluateHandle(() => ({
    time: new Promise<number>((resolve) => addEventListener('keydown', () => resolve(Date.now()), { capture: true, once: true })),
  }));
}

function watchBubble(page: Page, text: string) {
  return page.evaluateHandle((expected) => {
    const isDrawn = () => [...document.querySelectorAll('.vm-text__line')].some((line) => line.textContent === expected);
    const time = new Promise<number>((resolve) => {
      const look = () => (isDrawn() ? resolve(Date.now()) : requestAnimationFrame(look));
      look();
    });
    return { time };
  }, text);
}

/** Passes whatever it gets to its other clients. Gives its port. */
async function startBareRelay(): Promise<number> {
  const server = new WebSocketServer({ host: '127.0.0.1', port: 0 });
  server.on('connection', (socket) =>
    socket.on('message', (data) => server.clients.forEach((other) => other !== socket && other.send(data, { binary: false }))),
  );
  onTestFinished(() => {
    server.clients.forEach((socket) => socket.terminate());
    server.close();
  });
  await once(server, 'listening');
  return (server.address() as AddressInfo).port;
}

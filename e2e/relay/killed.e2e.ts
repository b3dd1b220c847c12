import type { RelayJson } from '@core/records';
import { Column } from '../support/column';
import { send } from '../support/composer';
import { holdings } from '../support/database';
import type { Program } from '../support/program';
import { chatPageOpen, seeded, startSignedIn } from '../support/signed-in';
import { storedRows, textsAt } from './observations';

const { ana, cleo } = seeded;
/** Each start of the program takes seconds, and there are many. */
const TIME = { timeout: 900_000 };

async function startAndOpen(desktop: Program, conversationId: string): Promise<Column> {
  await chatPageOpen(await desktop.start());
  return Column.open(desktop.page, conversationId);
}

test('what is written while the relay is down arrives exactly once, although the program is killed', TIME, async () => {
  const { backend, desktop } = await startSignedIn({ backend: { manner: 'receives' } });
  const lines = ['Offline one', 'Offline two', 'Offline three'];
  const ticksIn = (column: Column) => () => Promise.all(lines.map((line) => column.statusOf(line)));
  const all = (status: string) => lines.map(() => status);
  await desktop.stop();
  let column = await startAndOpen(desktop, cleo);

  await backend.control.setOnline({ person: cleo, isOnline: false });
  await backend.control.switch('offline', 'broker');
  await send(column.root, ...lines);
  await expect.poll(ticksIn(column)).toEqual(all('pending'));

  await desktop.kill();
  column = await startAndOpen(desktop, cleo);
  await expect.poll(ticksIn(column)).toEqual(all('pending'));
  await backend.control.reset();
  await expect.poll(ticksIn(column)).toEqual(all('sent'));
  await expect.poll(() => storedRows(desktop.page, 'pendingTasks')).toEqual([]);

  await desktop.kill();
  column = await startAndOpen(desktop, cleo);
  await expect.poll(ticksIn(column)).toEqual(all('sent'));
  await backend.control.setOnline({ person: cleo, isOnline: true });
  await expect.poll(ticksIn(column)).toEqual(all('delivered'));

  await send(column.root, 'Offline no more');
  for (const person of [cleo, ana]) {
    await expect.poll(() => textsAt(backend, 'Offline', person)).toEqual([...lines, 'Offline no more']);
  }
});

test('killed several times while it takes in 500 messages, the program ends up with each once, in order', TIME, async () => {
  const { backend, desktop } = await startSignedIn({ backend: { manner: 'receives' } });
  const storedTexts = async () =>
    (await storedRows<RelayJson>(desktop.page, 'messages', 'sortingId'))
      .map(({ msg }) => msg)
      .filter((msg) => msg.startsWith('Flood'));
  const [{ userId }] = await backend.control.desktops();
  const receiptCount = async () =>
    (await backend.control.receipts({ person: cleo })).filter(({ from }) => from === userId).length;
  await desktop.stop();
  const sent = await backend.control.write({ from: cleo, to: ana, text: 'Flood', count: 500 });
  expect((await backend.control.desktops())[0].queueLength).toBeGreaterThanOrEqual(sent.length);

  // Each run is ended as soon as it has stored something, so that it is cut off in the middle of its work.
  for (let run = 0; run < 3 && (await receiptCount()) < sent.length / 2; run++) {
    const before = await receiptCount();
    await desktop.start();
    await vi.waitUntil(async () => (await receiptCount()) > before, { timeout: 90_000, interval: 2 });
    await desktop.kill();
  }

  await chatPageOpen(await desktop.start());
  await expect.poll(storedTexts).toEqual(sent.map(({ msg }) => msg));
  await expect.poll(() => desktop.page.locator(`[id="convo_${cleo}"]`).first().innerText()).toContain('Flood 500');
  await backend.control.write({ from: cleo, to: ana, text: 'Flood is over' });
  await expect.poll(async () => (await storedTexts()).at(-1)).toBe('Flood is over');
  expect((await holdings(desktop.page)).hasMissedMessages).toBeFalsy();
});

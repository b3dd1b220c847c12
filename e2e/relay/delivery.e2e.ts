import { Column } from '../support/column';
import { send } from '../support/composer';
import { seeded, startSignedIn } from '../support/signed-in';
import { storedRows, textsAt } from './observations';

const { ana, ben, cleo, design } = seeded;
const TIME = { timeout: 180_000 };

test('quick lines reach every device in order, a second desktop too, and the relay can read none of them', TIME, async () => {
  const { backend, desktop, page } = await startSignedIn({ backend: { manner: 'receives' } });
  const second = await startSignedIn({ backend });
  await backend.control.clearLog();
  const lines = ['one', 'two', 'three', 'four', 'five'].map((word) => `Confidential ${word}`);
  const [here, there] = await Promise.all([Column.open(page, ben), Column.open(second.page, ben)]);

  await send(here.root, ...lines);
  for (const [person, on] of [[ben], [ben, 'desktop'], [ana]] as const) {
    await expect.poll(() => textsAt(backend, 'Confidential', person, on)).toEqual(lines);
  }
  for (const column of [here, there]) await expect.poll(async () => (await column.texts()).slice(-5)).toEqual(lines);

  await send((await Column.open(second.page, design)).root, 'Confidential in a group');
  await expect.poll(() => textsAt(backend, 'Confidential', cleo)).toEqual(['Confidential in a group']);
  await backend.control.write({ from: cleo, to: design, text: 'Confidential answer' });
  const group = await Column.open(page, design);
  await expect.poll(async () => (await group.texts()).slice(-2)).toEqual(['Confidential in a group', 'Confidential answer']);

  const traffic = await backend.control.publications();
  expect(traffic.filter(({ topic }) => topic.endsWith('/inbox')).length).toBeGreaterThan(20);
  expect(traffic.filter(({ payload }) => payload.includes('Confidential'))).toEqual([]);
  expect(desktop.logs()).not.toContain('Confidential');
  expect(await desktop.pageErrors()).toEqual([]);
});

test('a conversation goes on when the peer adds a device or registers anew', TIME, async () => {
  const { backend, page } = await startSignedIn({ backend: { manner: 'receives' } });
  const column = await Column.open(page, cleo);
  const heldKeys = async () =>
    JSON.stringify((await storedRows<{ linkId: string }>(page, 'users')).filter(({ linkId }) => linkId === cleo));

  async function exchange(name: string, on?: 'desktop'): Promise<void> {
    await send(column.root, `${name} there`);
    await expect.poll(() => textsAt(backend, name, cleo, on)).toContain(`${name} there`);
    await backend.control.write({ from: cleo, on, to: ana, text: `${name} back` });
    await column.row(`${name} back`).waitFor();
  }

  async function change(kind: 'second' | 'anew'): Promise<void> {
    const before = await heldKeys();
    await backend.control.switch('peer-device', kind, { match: cleo });
    await expect.poll(heldKeys).not.toBe(before);
  }

  await exchange('First');
  await change('second');
  await exchange('Desktop', 'desktop');
  await change('anew');
  await exchange('Anew');
  expect(await page.evaluate(() => localStorage.getItem('unprocessed_messages'))).toBeNull();
});

import type { ConversationRow } from '@core/records';
import { notifications, watchNotifications } from '../incoming/screen';
import { Column } from '../support/column';
import { send } from '../support/composer';
import { holdings, storedRow } from '../support/database';
import { seeded, startSignedIn } from '../support/signed-in';
import { storedRows, textsAt } from './observations';

const { ana, ben, cleo, dov, design, weekend, launch } = seeded;

test('quick lines reach every device in order, a second desktop too, and the relay can read none of them', async () => {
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

test('a conversation goes on when the peer adds a device or registers anew', async () => {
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
  expect((await holdings(page)).hasMissedMessages).toBeFalsy();
});

test('of what waits for the relay only the last version leaves, and is announced as the new message that it is', async () => {
  const { backend, page } = await startSignedIn({ backend: { manner: 'receives' } });
  const peer = await startSignedIn({ backend, person: cleo });
  await watchNotifications(peer.desktop);
  const column = await Column.open(page, cleo);
  const choose = async (text: string, action: string) => {
    await column.row(text).getByText(text).click({ button: 'right' });
    await page.getByRole('menuitem', { name: action }).click();
  };

  await backend.control.switch('offline', 'broker');
  await send(column.root, 'My PIN is 4711', 'Dinner at nine');
  await choose('My PIN is 4711', 'Delete');
  await page.getByRole('button', { name: 'Yes' }).click();
  await column.row('Message was deleted').waitFor();
  await choose('Dinner at nine', 'Edit');
  await page.getByText('Edit Message').waitFor();
  await send(column.root, ' sharp');
  await column.row('Dinner at nine sharp').waitFor();

  await backend.control.reset();
  await send(column.root, 'That is all');
  await expect.poll(() => notifications(peer.desktop)).toContain('Ana Ruiz | That is all');
  expect(await notifications(peer.desktop)).toEqual(['Ana Ruiz | Dinner at nine sharp', 'Ana Ruiz | That is all']);
  for (const person of [cleo, ana]) {
    const textsOf = async () => (await backend.control.received({ person })).map(({ msg }) => msg);
    await expect.poll(textsOf).toEqual(['', 'Dinner at nine sharp', 'That is all']);
  }
});

test('what is written to a small group without a line goes to whoever is in it once the line is back', async () => {
  const { backend, desktop } = await startSignedIn({ backend: { manner: 'receives' } });
  let column = await Column.open(desktop.page, design);
  const change = (order: string, person: string) =>
    backend.control.request({ person: ana, method: 'POST', path: `/v2/group/${order}/${design}`, body: { members: [person] } });

  await backend.control.switch('offline', 'broker');
  await change('remove-group-member', cleo);
  await change('add-group-member', dov);
  await send(column.root, 'Waits one', 'Waits two');
  await backend.control.reset();
  for (const person of [ben, dov]) await expect.poll(() => textsAt(backend, 'Waits', person)).toEqual(['Waits one', 'Waits two']);
  expect(await textsAt(backend, 'Waits', cleo)).toEqual([]);

  // Of somebody who came and went while the program was off, the events tell only when the list of members is newer. The back end is
  // busy with other groups then.
  const group = () => storedRow(desktop.page, 'conversations', design) as Promise<ConversationRow>;
  await column.root.getByText('Dov Lindqvist was added').waitFor();
  const { memberVersion } = await group();
  await desktop.stop();
  await backend.control.switch('hold', true, { match: 'events' });
  for (const other of [weekend, launch])
    await backend.control.request({ person: ana, method: 'PUT', path: `/v2/group/${other}`, body: { description: 'Sailing' } });
  for (const order of ['add-group-member', 'remove-group-member']) await change(order, cleo);
  await desktop.start();
  column = await Column.open(desktop.page, design);
  await expect.poll(async () => (await group()).memberVersion).toBe(memberVersion! + 2);
  await backend.control.switch('delay', 500, { match: '/v2/group', times: 4 });
  await backend.control.reset('hold');
  await column.root.getByText('Cleo Marsh was removed').nth(1).waitFor();
  await send(column.root, 'Since then');
  await expect.poll(() => textsAt(backend, 'Since', dov)).toEqual(['Since then']);
  expect(await textsAt(backend, 'Since', cleo)).toEqual([]);
});

import { randomUUID } from 'node:crypto';
import { setTimeout as pause } from 'node:timers/promises';
import type { RelayJson } from '@core/records';
import { storedRows } from '../relay/observations';
import { editorOf } from '../support/composer';
import { chatPageOpen, seeded, shareSignedIn } from '../support/signed-in';
import { acknowledged, column, notifications, open, row, tick, unreadCount, watchNotifications } from './screen';

const { ana, ben, cleo, dov, design, weekend, allHands, bookClub } = seeded;
const shared = shareSignedIn({
  backend: { manner: 'receives', eventDelay: 0 },
  prepare: ({ control }) => control.switch('status', 503, { match: '/v2/config', times: 1 }),
});

async function request(person: string, method: string, path: string, body: object): Promise<void> {
  expect(await shared.backend.control.request({ person, method, path: `/v2/group/${path}`, body })).toMatchObject({
    status: 200,
  });
}

/** Ana writes on her phone, so the desktop has an own message whose ticks can move. */
async function ownMessage(to: string): Promise<string> {
  const [{ messageId }] = await shared.backend.control.write({ from: ana, to, text: 'From the phone' });
  return messageId;
}

afterEach(async () => {
  await shared.backend.control.reset();
  expect(await shared.desktop.pageErrors()).toEqual([]);
});

test('added to a group, made admin, removed', async () => {
  const { desktop, backend } = shared;
  const shown = (text: string) => column(desktop, bookClub).getByText(text).waitFor();
  await watchNotifications(desktop);

  await request(cleo, 'POST', `add-group-member/${bookClub}`, { members: [ana] });
  await open(desktop, bookClub);
  await shown('You were added');
  await expect.poll(() => notifications(desktop)).toEqual(['Book club | Cleo Marsh added you to the group "Book club"']);

  // The group's own topics: its events, and the first message of a member who is no contact.
  await request(cleo, 'POST', 'change-role', { group_id: bookClub, change_role: 'admin', target_user_id: ana });
  await shown('Cleo Marsh made you an admin');
  const [welcome] = await backend.control.write({ from: dov, to: bookClub, text: 'Welcome' });
  await shown('Welcome');
  await expect.poll(() => acknowledged(backend, 'delivered')).toContain(welcome.messageId);

  await request(cleo, 'POST', `remove-group-member/${bookClub}`, { members: [dov] });
  await shown('Dov Lindqvist was removed');
  await editorOf(column(desktop, bookClub)).waitFor();
  await request(cleo, 'POST', `remove-group-member/${bookClub}`, { members: [ana] });
  await editorOf(column(desktop, bookClub)).waitFor({ state: 'hidden' });
  expect(await row(desktop, bookClub).textContent()).toContain('Dov Lindqvist was removed');
});

test("a group is switched to the back end's counts and back to receipts of its members", async () => {
  const { desktop, backend } = shared;
  await open(desktop, design);

  for (const ack_enabled of [false, true]) {
    await request(ana, 'PUT', design, { ack_enabled });
    await column(desktop, design)
      .getByText(`Optimized view counts turned ${ack_enabled ? 'off' : 'on'}`)
      .waitFor();
    // Only the way that is switched on can bring the ticks.
    if (ack_enabled) await backend.control.switch('offline', 'channel');
    if (ack_enabled) await backend.control.switch('status', 500, { match: 'ack-count' });

    const messageId = await ownMessage(design);
    await expect.poll(() => tick(desktop, messageId)).toBe('delivered');
    await backend.control.read({ person: ben, conversation: design });
    await expect.poll(() => tick(desktop, messageId)).toBe('seenBySome');
    await backend.control.read({ person: cleo, conversation: design });
    await expect.poll(() => tick(desktop, messageId)).toBe('seenByAll');
  }
});

test('a large group gets its counts from the channel, also after that was down for ten seconds', async () => {
  const { desktop, backend } = shared;
  // Although its address was refused at first.
  await expect.poll(() => desktop.logs()).toContain('CentrifugalService connected');
  await open(desktop, allHands);
  const before = await ownMessage(allHands);
  await expect.poll(() => tick(desktop, before)).toBe('sent');
  await backend.control.read({ person: ben, conversation: allHands });
  await expect.poll(() => tick(desktop, before)).toBe('seenBySome');

  await backend.control.switch('offline', 'channel');
  const during = await ownMessage(allHands);
  await expect.poll(() => tick(desktop, during)).toBe('sent');
  await backend.control.read({ person: ben, conversation: allHands });
  await pause(10_000);
  await backend.control.reset();
  await expect.poll(() => tick(desktop, during)).toBe('seenBySome');

  const after = await ownMessage(allHands);
  await expect.poll(() => tick(desktop, after)).toBe('sent');
  await backend.control.read({ person: cleo, conversation: allHands });
  await expect.poll(() => tick(desktop, after)).toBe('seenBySome');
});

test('what a newcomer writes, and the lines about the group, stand behind what was there, as on the phone', async () => {
  const { desktop, backend } = shared;
  const { control } = backend;
  const column = await open(desktop, design);
  await control.write({ from: ben, to: design, text: 'Old', count: 30 });
  await request(ana, 'PUT', design, { description: 'For the lake' });
  await column.root.getByText('description').waitFor();
  // Whoever was in no other chat has counted less far than the group.
  for (const sequenceId of [3, 4])
    await control.write({ from: cleo, to: design, text: `Number ${sequenceId}`, fields: { sequenceId } });
  await row(desktop, design).getByText('Number 4').waitFor();
  await request(ana, 'PUT', design, { description: 'For the sea' });
  await control.write({ from: ben, to: design, text: 'Welcome' });

  await column.row('Welcome').waitFor();
  const onPhone = (await control.history({ person: ana, conversation: design })).map(({ messageId }) => messageId);
  expect((await column.messageIds()).slice(-35)).toEqual(onPhone.slice(-35));
  expect((await column.texts()).slice(-6)).toEqual(['Old 30', '', 'Number 3', 'Number 4', '', 'Welcome']);
});

test('on a desktop that was off, first words stand under the line about the newcomer, or about the new group', async () => {
  const { desktop, backend } = shared;
  const { control } = backend;
  const newGroup = randomUUID();
  const newcomers = { [design]: dov, [newGroup]: cleo };
  await desktop.stop();
  const group = { group_id: newGroup, group_name: 'Harbour', group_category: 'small' };
  await control.request({ person: ben, method: 'POST', path: '/v2/group', body: group });
  await request(ana, 'POST', `add-group-member/${design}`, { members: [dov] });
  await request(ben, 'POST', `add-group-member/${newGroup}`, { members: [ana, cleo] });
  for (const [group, newcomer] of Object.entries(newcomers))
    for (const sequenceId of [2, 3]) await control.write({ from: newcomer, to: group, text: 'Hello', fields: { sequenceId } });

  await chatPageOpen(await desktop.start());
  for (const group of Object.keys(newcomers)) {
    const onPhone = (await control.history({ person: ana, conversation: group })).map(({ messageId }) => messageId);
    const column = await open(desktop, group);
    await expect.poll(async () => (await column.messageIds()).slice(-3)).toEqual(onPhone.slice(-3));
  }
});

test('on a desktop that was off, words stay whose writer, or reader, has left the group since', async () => {
  const { desktop, backend } = shared;
  const { control } = backend;
  const [left, entered, back] = [randomUUID(), randomUUID(), randomUUID()];
  const create = async (group: string, members: string[]) => {
    const record = { group_id: group, group_name: 'Regatta', group_category: 'small' };
    await control.request({ person: ben, method: 'POST', path: '/v2/group', body: record });
    await request(ben, 'POST', `add-group-member/${group}`, { members });
  };
  const add = (group: string, person: string) => request(ben, 'POST', `add-group-member/${group}`, { members: [person] });
  const remove = (group: string, person: string) => request(ben, 'POST', `remove-group-member/${group}`, { members: [person] });
  await create(left, [cleo, dov]);
  await create(back, [ana, cleo, dov]);
  await row(desktop, back).waitFor();

  await desktop.stop();
  await create(entered, [ana, cleo, dov]);
  await add(left, ana);
  await remove(back, ana);
  await add(back, ana);
  const lines = ['Ahoy', 'Ahoy, Dov', 'Land in sight'];
  for (const group of [left, entered, back])
    for (const [index, from] of [dov, ben, dov].entries()) await control.write({ from, to: group, text: lines[index] });
  await remove(left, ana);
  await remove(entered, dov);
  await remove(back, dov);

  await chatPageOpen(await desktop.start());
  for (const group of [left, entered, back]) {
    const column = await open(desktop, group);
    await expect
      .poll(async () => (await column.texts()).filter((text) => lines.includes(text)), { message: group })
      .toEqual(lines);
  }
});

test('first words that only the phone has stay unread when they come in above newer ones that are being read', async () => {
  const { desktop, backend } = shared;
  const { control } = backend;
  const group = randomUUID();
  await desktop.stop();
  const record = { group_id: group, group_name: 'Festival', group_category: 'large' };
  await control.request({ person: ben, method: 'POST', path: '/v2/group', body: record });
  await request(ben, 'POST', `add-group-member/${group}`, { members: [ana, cleo] });
  await control.write({ from: ben, to: group, text: 'First', count: 40 });
  await control.switch('phone', 'silent');

  await chatPageOpen(await desktop.start());
  const column = await open(desktop, group);
  await control.write({ from: cleo, to: group, text: 'Newer' });
  await column.row('Newer').waitFor();
  await control.reset('phone');
  await column.row('First 40').waitFor();
  await column.root.getByText('New messages').waitFor();
  expect(await unreadCount(desktop, group)).toBeGreaterThan(20);
});

test('what was done before a role, a membership or a session ended counts on a desktop that was off meanwhile', async () => {
  const { desktop, backend } = shared;
  const { control } = backend;
  const texts = async () => (await storedRows<RelayJson>(desktop.page, 'messages')).map(({ msg }) => msg);
  await request(ben, 'POST', 'change-role', { group_id: weekend, change_role: 'admin', target_user_id: cleo });
  const [{ messageId }] = await control.write({ from: ben, to: weekend, text: 'Spam' });
  await expect.poll(texts).toContain('Spam');

  await desktop.stop();
  await control.delete({ person: cleo, messageId });
  await request(ben, 'POST', 'change-role', { group_id: weekend, change_role: 'member', target_user_id: cleo });
  await control.write({ from: dov, to: weekend, text: 'Last words' });
  await request(dov, 'POST', `remove-group-member/${weekend}`, { members: [dov] });
  await control.write({ from: ben, on: 'desktop', to: ana, text: 'From an old computer' });
  // Nobody can be asked any more whose computer this was, but the phone knows.
  await control.switch('peer-device', 'second', { match: cleo });
  const [borrowed] = await control.write({ from: cleo, on: 'desktop', to: ana, text: 'From a borrowed computer' });
  const onPhone = async () => (await control.history({ person: ana, conversation: cleo })).map(({ messageId }) => messageId);
  await expect.poll(onPhone).toContain(borrowed.messageId);
  for (const person of [ben, cleo])
    await control.request({ person, on: 'desktop', method: 'POST', path: '/auth/logout', body: {} });
  await control.write({ from: cleo, to: ana, text: 'Since then', count: 30 });

  await chatPageOpen(await desktop.start());
  const honest = ['Last words', 'Dov Lindqvist left', 'From an old computer', 'From a borrowed computer', 'Since then 30'];
  await expect.poll(texts).toEqual(expect.arrayContaining(honest));
  expect(await texts()).not.toContain('Spam');
});

import { seeded, shareSignedIn } from '../support/signed-in';
import {
  acknowledged,
  badge,
  bubble,
  clickLastNotification,
  column,
  notifications,
  open,
  row,
  unreadCount,
  watchNotifications,
} from './screen';

const { ana, ben, cleo, design } = seeded;
const shared = shareSignedIn({ backend: { manner: 'receives' } });

/** Done when the desktop has stored it. */
async function arrives(from: string, to: string, text: string): Promise<string> {
  const [{ messageId }] = await shared.backend.control.write({ from, to, text });
  await expect.poll(() => acknowledged(shared.backend, 'delivered')).toContain(messageId);
  return messageId;
}

afterEach(async () => expect(await shared.desktop.pageErrors()).toEqual([]));

test('list, count, badge, column and notification are right wherever the person is looking', async () => {
  const { desktop, backend } = shared;
  const read = () => acknowledged(backend, 'read');
  const counts = async () => [await unreadCount(desktop, ben), await unreadCount(desktop, cleo), await badge(desktop)];
  await watchNotifications(desktop);
  await desktop.focus();
  await open(desktop, ben);

  const seen = await arrives(ben, ana, 'On the screen');
  await expect.poll(read).toEqual([seen]);
  expect(await bubble(desktop, seen).textContent()).toContain('On the screen');
  await row(desktop, ben).getByText('On the screen').waitFor();

  const elsewhere = await arrives(cleo, ana, 'In **another** chat');
  await expect.poll(counts).toEqual([0, 1, 1]);
  await row(desktop, cleo).getByText('In another chat').waitFor();

  await desktop.blur();
  await desktop.page.waitForFunction(() => localStorage.getItem('browser_window') === 'blur');
  const behind = await arrives(ben, ana, 'Behind other windows');
  await bubble(desktop, behind).waitFor();
  await expect.poll(counts).toEqual([1, 1, 2]);
  expect(await read()).toEqual([seen]);

  const body = { prefs: { muted: true } };
  await backend.control.request({ person: ana, method: 'POST', path: `/v2/userpref/group/${design}`, body });
  await row(desktop, design).locator('.vm-row__state app-icon').waitFor();
  await arrives(cleo, design, 'In a muted group');
  await arrives(cleo, ana, 'Once more');
  await expect.poll(counts).toEqual([1, 2, 3]);
  expect(await unreadCount(desktop, design)).toBe(1);
  await expect
    .poll(() => notifications(desktop))
    .toEqual(['Cleo Marsh | In another chat', 'Ben Ode | Behind other windows', 'Cleo Marsh | Once more']);

  await clickLastNotification(desktop);
  await column(desktop, cleo).getByText('Once more').waitFor();
  await expect.poll(read).toContain(elsewhere);
  await expect.poll(() => unreadCount(desktop, cleo)).toBe(0);
});

test('forged records change nothing, are logged by id and hold nothing up', async () => {
  const { desktop, backend } = shared;
  await open(desktop, ben);
  const [own] = await backend.control.write({ from: ana, to: ben, text: 'Words of Ana' });
  await arrives(ben, design, 'Not to be wiped');

  const forged = [];
  for (const act of ['edit', 'delete', 'wipe', 'foreign-sender', 'foreign-group'] as const) {
    forged.push(...(await backend.control.hostile({ act })));
  }
  await arrives(ben, ana, 'Honest again');

  expect(await bubble(desktop, own.messageId).textContent()).toContain('Words of Ana');
  await open(desktop, design);
  await column(desktop, design).getByText('Not to be wiped').waitFor();
  expect(await desktop.page.locator('body').textContent()).not.toMatch(/Words (that|of somebody)/);
  const refused = () => [...desktop.logs().matchAll(/refused message "(.+?)"/g)].map(([, id]) => id).sort();
  await expect.poll(refused).toEqual(forged.map(({ messageId }) => messageId).sort());
  expect(desktop.logs()).not.toMatch(/Words (that|of)/);
});

test.each(['reversed', 'doubled'] as const)(
  'messages, an edit and a deletion that come %s end as they were meant',
  async (release) => {
    const { desktop, backend } = shared;
    const { control } = backend;
    await open(desktop, ben);
    await control.switch('hold', true, { match: '/inbox' });
    const [, edited, deleted] = await control.write({ from: ben, to: ana, text: release, count: 4 });
    await control.edit({ person: ben, messageId: edited.messageId, text: `${release} 9` });
    await control.delete({ person: ben, messageId: deleted.messageId });
    await control.switch('hold', release);
    await bubble(desktop, await arrives(ben, ana, `${release} 5`)).waitFor();

    const numbers = async () => (await column(desktop, ben).innerText()).match(new RegExp(`(?<=${release} )\\d`, 'g'));
    await expect.poll(numbers).toEqual(['1', '9', '4', '5']);
  },
);

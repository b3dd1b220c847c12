/*
 * Runs two desktops of one account against one back end and checks that they agree on unread
 * counts, on a phone that is off, and on the order of messages around a broken line. One desktop
 * is the shared one; the other is started once, before the tests. `onBoth` does the same thing on
 * both at once and returns the results in that order. The tests change the world through `control`
 * and then poll the screens, as each desktop learns of a change in its own time.
 */
import { attach, send } from '../support/composer';
import type { Column } from '../support/column';
import type { Program } from '../support/program';
import { seeded, shareSignedIn, startSignedIn } from '../support/signed-in';
import { badge, column, open, row, unreadCount } from './screen';

const { ana, ben, cleo } = seeded;
const shared = shareSignedIn({ backend: { manner: 'receives' } });
let desktops: Program[];

beforeAll(async () => {
  const cleanUps: (() => Promise<void>)[] = [];
  // The clean-ups are gathered here and run by the function that the hook returns, which Vitest
  // calls after the last test; so the second desktop lasts for the whole file.
  const second = await startSignedIn({ backend: shared.backend }, (cleanUp) => cleanUps.push(cleanUp));
  desktops = [shared.desktop, second.desktop];
  return () => Promise.all(cleanUps.map((cleanUp) => cleanUp()));
});

afterEach(async () => expect(await onBoth((desktop) => desktop.pageErrors())).toEqual([[], []]));

function onBoth<Result>(look: (desktop: Program) => Promise<Result>): Promise<Result[]> {
  return Promise.all(desktops.map(look));
}

test('a message read on one desktop is read on both; marked unread it counts on both, also after a restart', async () => {
  const { control } = shared.backend;
  const counts = () =>
    onBoth(async (desktop) => `${await unreadCount(desktop, cleo)} on the row, ${await badge(desktop)} on the badge`);
  const both = (count: number) => desktops.map(() => `${count} on the row, ${count} on the badge`);

  const [{ messageId }] = await control.write({ from: cleo, to: ana, text: 'For later' });
  await expect.poll(counts).toEqual(both(1));
  await row(desktops[0], cleo).click({ button: 'right' });
  await desktops[0].page.getByRole('menuitem', { name: 'Mark as Read', exact: true }).click();
  await expect.poll(counts).toEqual(both(0));

  await control.markUnread({ person: ana, messageId });
  await expect.poll(counts).toEqual(both(1));
  // After a restart the count can no longer come from what the page held in memory.
  await onBoth((desktop) => desktop.restart());
  await expect.poll(counts).toEqual(both(1));

  await desktops[1].focus();
  await open(desktops[1], cleo);
  await expect.poll(counts).toEqual(both(0));

  // Cleo's chat is still open on the second desktop, so both turn to another one before her
  // message is marked unread again. This time neither desktop does the reading: both counts have
  // to fall by what they are told.
  await onBoth((desktop) => open(desktop, ben));
  await control.markUnread({ person: ana, messageId });
  await expect.poll(counts).toEqual(both(1));
  await control.read({ person: ana, conversation: cleo });
  await expect.poll(counts).toEqual(both(0));
});

test('a phone that is off is shown as off until it is back, and holds nothing up', async () => {
  const { control } = shared.backend;
  const [desktop] = desktops;
  const banner = desktop.page.getByText('Phone not connected');
  await onBoth((each) => open(each, ben));

  await control.switch('phone', 'silent');
  // Asking for older messages gives the desktop something that a silent phone leaves unanswered.
  await column(desktop, ben).getByText('Get older messages from your phone').click();
  await banner.waitFor();
  await control.setOnline({ person: ana, isOnline: false });
  await send(column(desktop, ben), 'Without the phone');
  await control.write({ from: ben, on: 'desktop', to: ana, text: 'It works all the same' });
  for (const text of ['Without the phone', 'It works all the same'])
    await onBoth((each) => column(each, ben).getByText(text).waitFor());
  await control.setOnline({ person: ana, isOnline: true });

  await control.reset('phone');
  await banner.waitFor({ state: 'detached' });
});

test.each([
  ['what is written', []],
  ['a file that is sent', ['backend/samples/launch-plan.pdf']],
])('%s on both sides of a broken line stands in the same order everywhere', async (_, files) => {
  const { control } = shared.backend;
  const columns = await onBoth((each) => open(each, cleo));
  const [{ messageId }] = await control.write({ from: cleo, to: ana, text: 'Before' });
  await onBoth((each) => column(each, cleo).locator(`[data-message-id="${messageId}"]`).waitFor());

  await control.switch('offline', 'broker');
  await control.write({ from: cleo, to: ana, text: 'Meanwhile', count: 3 });
  if (files.length > 0) await attach(columns[0].root, ...files);
  await send(columns[0].root, 'On the train');
  await columns[0].row('On the train').last().waitFor();
  // Written once the desktop's own message is shown, so that when the line is back the others have
  // to be placed around it: three before, one after.
  await control.write({ from: cleo, to: ana, text: 'Later' });
  await control.reset();

  const texts = ['Before', 'Meanwhile 1', 'Meanwhile 2', 'Meanwhile 3', 'On the train', 'Later'];
  // Only the last six are compared, since the first run leaves its messages in the chat that the
  // second one uses.
  const lastOf = async (shown: Column) => (await shown.texts()).slice(-texts.length);
  await expect.poll(() => Promise.all(columns.map(lastOf))).toEqual([texts, texts]);
  const onPhone = await control.history({ person: ana, conversation: cleo });
  expect(onPhone.map(({ msg }) => msg).slice(-texts.length)).toEqual(texts);
});

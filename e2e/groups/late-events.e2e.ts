import type { Locator } from 'playwright-core';
import { chooseInListMenu } from '../support/chat-page';
import { Column } from '../support/column';
import { send } from '../support/composer';
import { rememberToasts, toastShown } from '../support/moments';
import { seeded, startSignedIn } from '../support/signed-in';

const { ben, cleo, launch } = seeded;

test('who is in a group, and gets what is written there, goes by what one has just done, though the events come seconds later', async () => {
  const { page, backend } = await startSignedIn({ backend: { manner: 'receives', eventDelay: 1500 } });
  await rememberToasts(page);
  const dialog = page.getByRole('dialog');
  const button = (within: Locator, name: string) => within.getByRole('button', { name, exact: true });
  const textsOf = async (person: string, conversation: string) =>
    (await backend.control.history({ person, conversation })).map(({ msg }) => msg);

  const { root } = await Column.open(page, launch);
  const panel = page.locator('thread-info');
  const write = async (text: string) => {
    await button(panel, 'Close').click();
    await send(root, text);
  };

  await root.locator('app-column-header .subject').click();
  await button(panel, 'Add Participants').click();
  await dialog.getByRole('option', { name: 'Cleo Marsh' }).click();
  await button(dialog, 'Add (1)').click();
  await toastShown(page, '1 Participant added!');
  await write('Welcome');
  await expect.poll(() => textsOf(cleo, launch)).toContain('Welcome');

  await root.locator('app-column-header .subject').click();
  await panel.getByRole('option', { name: 'Ben Ode' }).click();
  await page.getByRole('menuitem', { name: 'Remove', exact: true }).click();
  await button(page.locator('body'), 'Yes').click();
  await toastShown(page, 'Member successfully removed from the group');
  await write('Only us now');
  await expect.poll(() => textsOf(cleo, launch)).toContain('Only us now');
  expect(await textsOf(ben, launch)).not.toContain('Only us now');

  await chooseInListMenu(page, 'New group');
  await dialog.getByRole('option', { name: 'Ben Ode' }).click();
  await button(dialog, 'Next (1)').click();
  await page.getByRole('switch', { name: 'Unlimited participants' }).click();
  await page.getByLabel('Group name').fill('Notices');
  await page.getByLabel('Group name').press('Enter');
  await page.keyboard.type('The sea is calm\n');
  const notices = page.locator('chat-thread', { has: page.locator('app-column-header').getByText('Notices', { exact: true }) });
  await notices.getByText('The sea is calm').waitFor();
  const id = (await notices.getAttribute('data-conversation-id'))!;
  await expect.poll(() => textsOf(ben, id)).toContain('The sea is calm');
});

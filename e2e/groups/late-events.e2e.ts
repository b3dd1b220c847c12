import type { Locator } from 'playwright-core';
import { Column } from '../support/column';
import { send } from '../support/composer';
import { rememberToasts, toastShown } from '../support/moments';
import { seeded, startSignedIn } from '../support/signed-in';

const { ben, cleo, launch } = seeded;

test('who is in a group, and gets what is written there, goes by what one has just done, though the events come seconds later', async () => {
  const { page, backend } = await startSignedIn({ backend: { manner: 'receives', eventDelay: 2500 } });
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
});

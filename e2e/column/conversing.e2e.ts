import { Column } from '../support/column';
import { send } from '../support/composer';
import { seeded, shareSignedIn } from '../support/signed-in';

const shared = shareSignedIn({ backend: { manner: 'receives' } });
const { ana, ben, cleo, design } = seeded;

test('a message goes from pending to sent, delivered and read, and is answered', async () => {
  const { control } = shared.backend;
  const column = await Column.open(shared.page, cleo);
  const expectTick = (status: string) => expect.poll(() => column.statusOf('Are you there?')).toBe(status);
  await column.root.getByText('online', { exact: true }).waitFor();

  await control.setOnline({ person: cleo, isOnline: false });
  await control.switch('offline', 'broker');
  await column.root.getByText('Waiting for network...').waitFor();
  await send(column.root, 'Are you there?');
  await expectTick('pending');
  await control.reset();
  await expectTick('sent');
  await control.setOnline({ person: cleo, isOnline: true });
  await expectTick('delivered');
  await control.read({ person: cleo, conversation: ana });
  await expectTick('seen');

  // Nobody keeps these notices for a desktop whose line for them is not back yet.
  const isSeenTyping = () => column.root.getByText('Cleo Marsh is typing').isVisible();
  await expect.poll(() => control.type({ person: cleo, conversation: ana, milliseconds: 500 }).then(isSeenTyping)).toBe(true);
  await control.write({ from: cleo, to: ana, text: 'Here I am' });
  await expect.poll(column.texts).toEqual(['Are you there?', 'Here I am']);
});

test('a reader who has scrolled back stays there while messages come and go, until they write', async () => {
  const { page, backend } = shared;
  const { control } = backend;
  const earlier = await control.write({ from: ana, to: design, text: 'Earlier', count: 40 });
  await page.locator(`[id="convo_${design}"]`).getByText('Earlier 40').first().waitFor();
  const column = await Column.open(page, design);
  await column
    .row('Earlier 22')
    .locator('.vm-bubble')
    .click({ position: { x: 4, y: 16 } });
  await page.keyboard.press('ArrowUp');
  await column.row('Earlier 21').locator('.selected-message').waitFor();
  await page.keyboard.press('Shift+F10');
  await page.getByRole('menuitem', { name: 'Copy', exact: true }).press('Escape');
  await column.row('Earlier 21').evaluate((row) => row.scrollIntoView());
  await column.latestButton.getByText('Latest messages').waitFor();
  const place = async () => Math.round((await column.row('Earlier 21').boundingBox())!.y);
  const before = await place();

  await control.edit({ person: ana, messageId: earlier[17].messageId, text: 'Much\n\nlonger\n\nnow' });
  await control.delete({ person: ana, messageId: earlier[18].messageId });
  await control.write({ from: ben, to: design, text: 'News', count: 2 });
  await column.latestButton.getByText('2 New messages').waitFor();
  await column.row('Earlier 19').waitFor({ state: 'detached' });
  expect(Math.abs((await place()) - before)).toBeLessThanOrEqual(1);

  await send(column.root, 'Back again');
  await column.latestButton.waitFor({ state: 'detached' });
  await expect.poll(async () => (await column.idsOnScreen()).at(-1)).toBe((await column.messageIds()).at(-1));
  await expect
    .poll(() => control.read({ person: ben, conversation: design }).then(() => column.statusOf('Back again')))
    .toBe('seenBySome');
});

test('a message whose beginning lies above the screen can be answered from its end', async () => {
  const { page, backend } = shared;
  await backend.control.write({ from: ben, to: ana, text: `${'A long story.\n'.repeat(80)}The end` });
  const column = await Column.open(page, ben);
  await column.scrollTo('bottom');
  await column.rows.last().getByText('The end').hover();
  const answer = column.rows.last().getByRole('button', { name: 'Reply', exact: true });
  const [list, button] = await Promise.all([column.list, answer].map((place) => place.boundingBox()));
  expect(button!.y).toBeGreaterThan(list!.y);
});

test('the switches on the top edge mute, pin and close, and change nothing that the back end refuses', async () => {
  const { page, backend, desktop } = shared;
  const column = await Column.open(page, ben);
  const button = (name: string) => column.root.getByRole('button', { name });
  await backend.control.switch('status', 500, { match: '/v2/userpref/', times: 1 });
  await Promise.all([page.getByText('Could not change the chat').waitFor(), button('Mute conversation notifications').click()]);
  await button('Pin chat').click();
  await button('Unpin chat').waitFor();
  expect(await button('Unmute conversation notifications').count()).toBe(0);

  const body = { announcement: '**Home** on Mondays\nOut on the water on Fridays' };
  await backend.control.request({ person: ben, method: 'POST', path: '/user/update-profile', body });
  await button('Announcement').getByText('Home on Mondays', { exact: true }).waitFor();
  await button('Announcement').click();
  await page.getByRole('dialog').getByText('Out on the water on Fridays').waitFor();
  await page.keyboard.press('Escape');
  await page.getByRole('dialog').waitFor({ state: 'detached' });

  const others = (await page.locator('chat-thread').count()) - 1;
  await page.keyboard.press('ControlOrMeta+w');
  await column.root.waitFor({ state: 'detached' });
  expect([await page.locator('chat-thread').count(), (await desktop.state()).window?.isVisible]).toEqual([others, true]);
});

import { badge, bubble, clickLastNotification, notifications, open, watchNotifications } from '../incoming/screen';
import { editorOf, write as type } from '../support/composer';
import { seeded, startSignedIn } from '../support/signed-in';

it('takes messages behind a closed window, has its menus, survives the death of its page, and quits in order', async () => {
  const { backend, desktop } = await startSignedIn({ backend: { manner: 'receives' } });
  const write = async (text: string) => (await backend.control.write({ from: seeded.ben, to: seeded.ana, text }))[0].messageId;
  await watchNotifications(desktop);

  await open(desktop, seeded.ben);
  await desktop.closeWindow();
  const whileHidden = await write('Are you there?');
  await expect.poll(() => notifications(desktop)).toEqual(['Ben Ode | Are you there?']);
  await expect.poll(() => badge(desktop)).toBe(1);
  expect((await desktop.state()).window?.isVisible).toBe(false);
  await clickLastNotification(desktop);
  await expect.poll(desktop.state).toMatchObject({ window: { isVisible: true, isFocused: true } });

  const words = bubble(desktop, whileHidden).getByText('Are you there?');
  // By the pointer: a script's selection leaves the keyboard in the composer, whose editor then takes it back as it loads.
  await words.click({ clickCount: 3, position: { x: 10, y: 8 } });
  await words.click({ button: 'right', position: { x: 10, y: 8 } });
  await desktop.page.getByRole('menuitem', { name: 'Copy selection', exact: true }).click();
  await expect.poll(() => desktop.page.evaluate(() => navigator.clipboard.readText())).toContain('Are you there?');

  const withLink = await write('See https://example.com/a now');
  await bubble(desktop, withLink).getByRole('link').click({ button: 'right' });
  await desktop.contextMenu().getByText('Copy Link').click();
  await expect.poll(() => desktop.page.evaluate(() => navigator.clipboard.readText())).toBe('https://example.com/a');

  // The stand-in has no dictionary, so the suggestion comes with a second request for the same click.
  await type(desktop.page, 'Mispelt words');
  await desktop.page.evaluate(() =>
    addEventListener('contextmenu', () => bridge.send('context-menu', { value: 'text-area', suggestionList: ['Misspelt'] }), {
      once: true,
    }),
  );
  const editor = editorOf(desktop.page);
  const [paragraph, position] = [editor.locator('p'), { x: 15, y: 8 }];
  const chooseFor = async (entry: string) => {
    await paragraph.click({ button: 'right', position });
    await desktop.contextMenu().getByText(entry).click();
  };
  await paragraph.dblclick({ position });
  await chooseFor('Misspelt');
  await expect.poll(() => editor.textContent()).toBe('Misspelt words');
  await paragraph.dblclick({ position });
  await chooseFor('Cut');
  await expect.poll(async () => (await editor.textContent())?.trim()).toBe('words');
  await chooseFor('Paste');
  await expect.poll(async () => (await editor.textContent())?.replace('Misspelt', '').trim()).toBe('words');
  await expect.poll(() => editor.textContent()).toContain('Misspelt');

  // On Electron, too, the page counts as visible behind a closed window.
  await desktop.page.addStyleTag({ content: 'velm-info-ticker { max-width: 20px }' });
  const sliding = desktop.page.locator('.info-ticker--scrolling');
  await sliding.first().waitFor();
  await desktop.closeWindow();
  await expect.poll(() => sliding.count()).toBe(0);
  await desktop.clickTray();
  await sliding.first().waitFor();

  await desktop.killPage();
  const afterwards = await write('Still there?');
  await open(desktop, seeded.ben);
  for (const messageId of [whileHidden, afterwards]) await bubble(desktop, messageId).waitFor();
  expect(await desktop.pageErrors()).toEqual([]);

  await desktop.chooseInTray('Quit Velmora');
  await desktop.ended();
});

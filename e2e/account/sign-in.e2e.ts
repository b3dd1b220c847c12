/*
 * Takes desktops through signing in and through links, from the welcome screen to the list of
 * conversations. A link reaches the program in two ways, by a second start while it runs or as an
 * argument of its first start, and both are tried. The back end's request log then tells how often
 * a token was really fetched, and the data folder and logs are searched for what must not stand
 * there.
 */
import { statSync } from 'node:fs';
import { join } from 'node:path';
import {
  chatPageOpen,
  confirmProfile,
  openSignInPage,
  seeded,
  signInLink,
  startDesktop,
  startTestBackend,
} from '../support/signed-in';
import { inWebBrowser } from '../support/web-browser';
import { button, readableOnDisk, row, secretsOf, welcomeShown } from './screens';

test("a new user signs in on the web page, sees the phone's conversations, and stays signed in", async () => {
  const backend = await startTestBackend();
  const desktop = await startDesktop(backend);

  const link = await inWebBrowser(await openSignInPage(desktop), async (page) => {
    await page
      .getByRole('listitem')
      .filter({ hasText: 'Ana Ruiz' })
      .getByRole('button', { name: 'Continue' })
      .click({ noWaitAfter: true });
    return page.locator('#link').innerText();
  });
  const full_name = 'Ana Maria Ruiz de la Fuente';
  // Changed at the back end before the link is used, so that the profile page opens with a name
  // the person did not type there.
  await backend.control.request({ person: seeded.ana, method: 'POST', path: '/user/update-profile', body: { full_name } });
  // The second start hands its link to the running program and ends with 0.
  expect(await desktop.secondStart(link)).toBe(0);

  const name = desktop.page.locator('app-profile-modal input');
  await expect.poll(() => name.inputValue()).toBe(full_name);
  expect(await button(desktop.page, 'Next').isEnabled(), 'with a name that is longer than one could type').toBe(true);
  await name.fill('');
  await desktop.page.getByText('Name is required').waitFor();
  await name.fill('Ana R.');
  // The first attempt to save fails and its error is closed with "Ok"; confirmProfile then saves
  // again. That gives the statuses 500 and 200 checked further down.
  await backend.control.switch('status', 500, { match: 'update-profile', times: 1 });
  await name.press('Enter');
  await button(desktop.page, 'Ok').click();
  await confirmProfile(desktop.page);

  // Replies in threads are passed over, since the row shows the last message of the conversation
  // itself.
  const last = (await backend.control.history({ person: seeded.ana, conversation: seeded.ben })).findLast(
    ({ threadId }) => !threadId,
  );
  // Used before and after the restart, so that both starts have to show the same.
  const listsConversations = async () => {
    for (const group of ['Design', 'Weekend', 'All hands']) await row(desktop.page, group).waitFor();
    await expect.poll(() => row(desktop.page, 'Ben Ode').innerText()).toContain(last?.msg);
    expect(await row(desktop.page, 'Ben Ode').innerText()).toMatch(/\d:\d\d|Yesterday/);
  };
  await listsConversations();
  const firstSecrets = await secretsOf(desktop);
  expect(await desktop.pageErrors()).toEqual([]);

  // With no answer from the phone, the list after the restart has to come from what the desktop
  // kept.
  await backend.control.switch('phone', 'silent');
  await desktop.restart();
  await listsConversations();
  // Still the single request of the first sign-in: the restart went on with the stored session.
  expect(await backend.control.requests('/auth/token')).toHaveLength(1);
  expect((await backend.control.requests('update-profile')).map(({ status }) => status)).toEqual([500, 200]);

  const secrets = [
    ...firstSecrets,
    ...(await secretsOf(desktop)),
    link.split('token=')[1],
    backend.deployment.callExtensionApiKey,
  ];
  // If secretsOf found nothing, the searches below would pass without having looked for anything.
  expect(firstSecrets.length).toBeGreaterThanOrEqual(4);
  await desktop.stop();
  // Without a key ring the protected file is guarded by its mode alone.
  expect(readableOnDisk(desktop, secrets).filter((find) => !find.includes('/protected-storage'))).toEqual([]);
  // The mask picks out the rights of the group and of others. Mode 0600 gives 0, while 0640 would
  // give 040 and fail.
  expect(statSync(join(desktop.dataFolder, 'browser/protected-storage')).mode & 0o077).toBe(0);
  for (const text of [...secrets, last?.msg, 'Ben Ode']) expect(desktop.logs() + desktop.output).not.toContain(text);
});

test('where the system can open no browser, the program says so and gives the address of the sign-in page', async () => {
  const desktop = await startDesktop(await startTestBackend(), { env: { STAND_IN_OPENS: '', DISPLAY: '', WAYLAND_DISPLAY: '' } });
  const address = await openSignInPage(desktop);
  await desktop.page.getByText('Copy link').click();
  // Compared with the address that openSignInPage returned, so the button has to copy it whole.
  await expect.poll(() => desktop.page.evaluate(() => navigator.clipboard.readText())).toBe(address);
});

test('links do their work whether the program runs or not, and a sign-in link does nothing while signed in', async () => {
  const backend = await startTestBackend();
  const desktop = await startDesktop(backend);
  // Asks as Ben, a member, for the group's share_url and puts it into a link of the program's own
  // scheme.
  const invitationTo = async (group: string) => {
    const { body } = await backend.control.request({ person: seeded.ben, method: 'GET', path: `/v2/group/${group}` });
    return `qvr-chat://join?share_url_id=${(body as { success: { share_url: string } }).success.share_url}`;
  };

  await welcomeShown(desktop.page);
  await desktop.secondStart('qvr-chat://login?token=wrong');
  await desktop.page.getByText('Oops, Something went wrong.').waitFor();
  // "Ok" loads the page anew. The wait is set up along with the click, as a load that came early
  // would otherwise be missed.
  await Promise.all([desktop.page.waitForEvent('load'), button(desktop.page, 'Ok').click()]);

  // Both are fetched while nobody is signed in, for Ben's is needed at a time when the welcome
  // screen is gone.
  const [anasLink, bensLink] = [await signInLink(desktop), await signInLink(desktop, seeded.ben)];
  await desktop.stop();
  await confirmProfile(await desktop.start(anasLink));

  await desktop.secondStart(bensLink);
  // Follows Ben's link directly: the invitation has to work although the link before it was
  // ignored.
  await desktop.secondStart(await invitationTo(seeded.design));
  await button(desktop.page, 'Open Group').click();
  await desktop.page.locator('chat-thread').getByText('Design', { exact: true }).first().waitFor();
  expect(await desktop.page.evaluate(() => bridge.protectedStorage?.read()['user_link_id'])).toBe(seeded.ana);
  // Just Ana's sign-in succeeded. The wrong token may have been refused with another status, and
  // Ben's link must not have been exchanged.
  expect((await backend.control.requests('/auth/token')).filter(({ status }) => status === 200)).toHaveLength(1);

  await desktop.stop();
  const page = await desktop.start(await invitationTo(seeded.bookClub));
  await chatPageOpen(page);
  await expect
    .poll(() => page.locator('app-shared-url').innerText())
    .toMatch(/Book club\s+Created by Cleo Marsh on \d\d\/\d\d\/\d{4}\s+3 Members/);
  await backend.control.switch('status', 500, { match: 'join-group', times: 1 });
  // The message is awaited from before the click, in case it is gone again soon. The invitation
  // has to stay open after the failure, since the same button is pressed once more.
  await Promise.all([page.getByText('Could not join the group').waitFor(), button(page, 'Join Group').click()]);
  await button(page, 'Join Group').click();
  await page.locator('app-shared-url').waitFor({ state: 'detached' });
  await page.keyboard.type('Hello, all'); // nobody but the group may get that
  await page.keyboard.press('Enter');
  await page.locator('chat-thread', { hasText: 'Book club' }).getByText('Hello, all').waitFor();
});

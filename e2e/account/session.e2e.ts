/*
 * Ends sessions in several ways, by the person on one or all devices, by the server, and by a
 * refused renewal of the token, and checks what remains. The pattern is the same throughout:
 * collect the traces while signed in, end the session, read the secrets through the page, stop the
 * desktop and search its files. The back end's switches bring about the lost connections and
 * refusals, and have to be reset before the next step needs the server.
 */
import { Column } from '../support/column';
import { editorOf, send, write } from '../support/composer';
import { holdDatabase } from '../support/database';
import { Sidebar } from '../support/sidebar';
import { conversationsArrived, seeded, signIn, startSignedIn } from '../support/signed-in';
import { askToLogOut, button, logOut, readableOnDisk, row, secretsOf, timeoutTold, welcomeShown } from './screens';

const MESSAGE = 'Meet me at the lighthouse';
const FLOOD = 'Another wave';
const DRAFT = 'Not for Dov';

test('logging out of all devices ends both desktops, however busy, and leaves nothing of the account on their disks', async () => {
  const { backend, desktop: first } = await startSignedIn();
  const { desktop: second } = await startSignedIn({ backend });
  const desktops = [first, second];
  await backend.control.write({ from: seeded.ben, to: seeded.ana, text: MESSAGE });
  for (const { page } of desktops) await row(page, 'Ben Ode').getByText(MESSAGE).waitFor();
  // Gathered now because the secrets can no longer be read once the session is over.
  const traces = [MESSAGE, FLOOD, 'Ben Ode', 'Ana Ruiz', 'All hands', ...(await secretsOf(first)), ...(await secretsOf(second))];
  // Shows that the search does find the account's data while it is there. Without this, the empty
  // results at the end could come from a search that finds nothing at all.
  await expect.poll(() => readableOnDisk(first, ['Ben Ode'])).not.toEqual([]);

  // One desktop is taking messages in; in the other every worker waits for a transaction that never ends.
  const flood = () => backend.control.write({ from: seeded.ben, to: seeded.ana, text: FLOOD, count: 300 });
  await flood();
  // Waits until the flood has begun to show, so that messages are being taken in when the database
  // is held.
  await row(first.page, 'Ben Ode').getByText(FLOOD).waitFor();
  await holdDatabase(first.page);
  await flood();
  // The word of it is lost on the way to the other one, which is refused when its line is back.
  await backend.control.switch('offline', 'broker');
  await logOut(first.page, 'All Devices');
  await welcomeShown(first.page);
  await backend.control.reset('offline');
  await timeoutTold(second.page);
  for (const desktop of desktops) {
    // The page has to be asked before the stop, and the files are searched after it, when the
    // program writes nothing more.
    expect(await secretsOf(desktop)).toEqual([]);
    await desktop.stop();
    expect(readableOnDisk(desktop, traces)).toEqual([]);
  }
});

test('someone else signs in after a logout and sees nothing of the first account; the server can end that session too', async () => {
  const { backend, desktop, page } = await startSignedIn();
  await backend.control.write({ from: seeded.ben, to: seeded.ana, text: MESSAGE });
  for (const text of [MESSAGE, 'Studio']) await page.getByText(text).first().waitFor();
  const sidebar = new Sidebar(page);
  await sidebar.search(MESSAGE);
  await expect.poll(sidebar.results).toEqual(['Messages', 'Ben Ode']);
  await page.keyboard.press('Escape');
  // Weekend is a conversation that Dov has too. The draft would come up again in the same column
  // if it outlived the logout.
  await write((await Column.open(page, seeded.weekend)).root, DRAFT);
  const { root } = await Column.open(page, seeded.ben);

  // With the broker away the message cannot leave, which is what brings up the warning about
  // unsent messages.
  await backend.control.switch('offline', 'broker');
  await send(root, 'Too late');
  await askToLogOut(page);
  await page.getByText('What has not been sent yet will be lost.').waitFor();
  await button(page, 'This Device').click();
  await backend.control.reset('offline');
  await signIn(desktop, seeded.dov);
  await conversationsArrived(page);
  await row(page, 'Book club').waitFor();
  // A draft that had been left behind would stand in this editor, so the page's text is not read
  // before it is there.
  await editorOf((await Column.open(page, seeded.weekend)).root).waitFor();
  expect(await page.locator('app-velmora').innerText()).not.toMatch(new RegExp(`${MESSAGE}|${DRAFT}|Studio|Design|Launch`));
  // Each search has one result of the new account's, so that its answer is known to have come.
  await backend.control.write({ from: seeded.cleo, to: seeded.dov, text: `${MESSAGE} Design` });
  await page.getByText(`${MESSAGE} Design`).first().waitFor();
  for (const text of [MESSAGE, 'Design']) {
    await sidebar.search(text);
    // The exact list matters: a hit left from the first account would add a "Ben Ode" to it.
    await expect.poll(sidebar.results).toEqual(['Messages', 'Cleo Marsh']);
    await page.keyboard.press('Escape');
  }

  const signInPages = async () => (await desktop.state()).opened.length;
  // Compared again after the session has ended, to show that the typed Enter opened no sign-in
  // page.
  const opened = await signInPages();
  await write((await Column.open(page, seeded.weekend)).root, 'I am on my');
  await backend.control.switch('end-session', 'event');
  await page.getByText('Your session timed out.').waitFor();
  // The person is still typing when the dialog comes up. Enter must not close it unread:
  // timeoutTold looks for the text again and presses "Ok" itself.
  await page.keyboard.type(' way');
  await page.keyboard.press('Enter');
  await timeoutTold(page);
  expect(await signInPages()).toBe(opened);
});

test('an expired token is renewed once for all requests; a refused renewal ends the session', async () => {
  const { backend, desktop, page } = await startSignedIn();
  const { control } = backend;
  const statuses = async (path: string) => (await control.requests(path)).map(({ status }) => status);
  // The start's own requests have to be over before the log is cleared, or a late one would be
  // counted below.
  await expect.poll(() => statuses('/auth/api-access-key')).toEqual([200]);

  // A start renews the token, and then asks for these side by side.
  const paths = ['/user/linked', '/sequence'];
  await control.clearLog();
  for (const match of paths) await control.switch('status', 401, { match, times: 1 });
  // Keeps the renewal under way for a second, long enough for the second refusal to arrive while
  // the first one's renewal is still running.
  await control.switch('delay', 1000, { match: '/auth/refresh' });
  // Set up before the reload so that no request is missed. The route then holds each request back
  // until both have been made; otherwise one could be refused and renewed before the other had
  // gone out.
  const asked = Promise.all(paths.map((path) => page.waitForRequest((request) => request.url().includes(path))));
  await page.route(/\/user\/linked|\/sequence/, (route) => asked.then(() => route.continue()));
  await page.reload();
  await row(page, 'Ben Ode').waitFor();
  // Each path is refused once and then asked again with the new token.
  for (const path of paths) await expect.poll(() => statuses(path)).toEqual([401, 200]);
  // One renewal belongs to the start and one to the two refusals together. If each refusal renewed
  // for itself, there would be three.
  expect(await statuses('/auth/refresh')).toEqual([200, 200]);
  expect(await page.getByRole('dialog').count()).toBe(0);

  // Takes the delay away, so that the refusal to come is answered at once.
  await control.reset();
  await control.switch('token-life', 0);
  await control.switch('refuse-refresh', true);
  // Coming back to the window sends a request.
  await desktop.blur().then(desktop.focus);
  await timeoutTold(page);
  expect(await secretsOf(desktop)).toEqual([]);
  await desktop.stop();
  expect(readableOnDisk(desktop, ['Ben Ode'])).toEqual([]);
});

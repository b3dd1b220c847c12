/*
 * Walks the web build through one long browser session against a test backend, then checks that
 * browsers lacking a needed curve are turned away. In the session each step rests on the state
 * left by the one before: signing in by phone number, a second tab waiting its turn, conversations
 * opened by address, reloads with failing scripts, and the log-out that ends it. The curve test
 * shares nothing with it but the helpers, and takes key generation away before the page's own
 * scripts run.
 */
import type { Page, Route } from 'playwright-core';
import { MAIN_PEOPLE } from '../../backend/seed/ids';
import { confirmProfile, seeded, startTestBackend } from '../support/signed-in';
import { inWebBrowser } from '../support/web-browser';
import { button, logOut, row, welcomeShown } from './screens';

test('in a plain browser the user signs in by phone number, in one tab only', async () => {
  const { webUrl, control } = await startTestBackend();
  const [{ phone }] = MAIN_PEOPLE;

  await inWebBrowser(webUrl, async (page) => {
    // The clock has to be installed before the page starts its countdown, because runFor below
    // advances timers created under it.
    await page.clock.install();
    await button(page, 'Agree and Continue').click();

    const number = page.getByPlaceholder('Phone number');
    await number.fill('12');
    await number.blur();
    await page.getByText('You must input a valid phone number.').waitFor();
    expect(await button(page, 'Next').isDisabled()).toBe(true);
    await number.fill('212 555-0199');
    await number.press('Enter');
    await button(page, 'Ok').click();
    await page.getByText('This number is not registered').waitFor();
    await button(page, 'ok').click();
    // The first digit is left out and separators are added: 15550001111 would be typed as ' 555
    // 000-1111'. The confirmation must still show all digits in a row after a plus sign.
    await number.fill(` ${phone.slice(1, 4)} ${phone.slice(4, 7)}-${phone.slice(7)}`);
    await number.press('Enter');
    await page.getByText(`+${phone}`).waitFor();
    await button(page, 'Ok').click();

    await page.getByText(/Try again in 00:\d\d/).waitFor();
    expect(await button(page, 'Text me').count()).toBe(0);
    await page.clock.runFor(59_000);
    await button(page, 'Text me').waitFor();
    await button(page, 'Call me').click();
    await page.getByText(/Try again in 00:\d\d/).waitFor();

    // The x is not taken, so 654321 is what gets refused. Enter must then not send the same code
    // again: the statuses below allow one 400 and one 200.
    await page.getByLabel('Verification code').pressSequentially('65x4321');
    await page.getByText('Incorrect OTP').waitFor();
    await page.keyboard.press('Enter');
    await expect.poll(() => page.locator('input:focus').inputValue()).toBe('654321');
    await page.context().grantPermissions(['clipboard-read', 'clipboard-write']);
    await page.evaluate(() => navigator.clipboard.writeText('123456'));
    await page.keyboard.press('Control+V');
    await confirmProfile(page);
    await row(page, 'Ben Ode').waitFor();
    expect((await control.requests('verify-sms')).map(({ status }) => status)).toEqual([400, 200]);

    const cookies = await page.context().cookies();
    expect(cookies.find(({ name }) => name === 'refresh_token')).toMatchObject({ secure: true, sameSite: 'Strict', path: '/' });

    // The popup is awaited before open runs, or a fast tab could be missed; void keeps the window
    // object from being returned through evaluate.
    const [secondTab] = await Promise.all([
      page.waitForEvent('popup'),
      page.evaluate((url) => void open(url), `${webUrl}auth/welcome`),
    ]);
    const isOpenElsewhere = (tab: Page) => tab.getByText('Velmora is already open in another tab').waitFor();
    await isOpenElsewhere(secondTab);
    await control.write({ from: seeded.cleo, to: seeded.ana, text: 'Only the first tab hears this' });
    const hearsCleo = (tab: Page) => row(tab, 'Cleo Marsh').getByText('Only the first tab hears this').waitFor();
    await hearsCleo(page);
    await page.goto('about:blank'); // the one that waits takes over
    await hearsCleo(secondTab);
    // The roles are swapped now: the second tab is in charge, and this one has to wait until it
    // closes.
    await page.goto(webUrl);
    await isOpenElsewhere(page);
    await secondTab.close();
    await row(page, 'Ben Ode').waitFor();

    await page.goto(`${webUrl}velmora/g/${seeded.design}`);
    await page.locator('chat-thread').getByText('Design', { exact: true }).first().waitFor();
    await page.goto(`${webUrl}velmora/c/${seeded.ben}`);
    await page.locator('chat-thread').getByText('Ben Ode', { exact: true }).first().waitFor();
    expect(await row(page, 'Design').isVisible()).toBe(false);
    await page.goto(`${webUrl}auth/welcome`); // a bookmark from before the sign-in wipes nothing
    await row(page, 'Ben Ode').waitFor();
    // Aborts one matching request and then lets the rest through, so a second attempt can succeed.
    await page.context().route(/worker-.*\.js$/, (route) => route.abort(), { times: 1 });
    await page.reload(); // the database's worker is started anew when it could not be loaded
    await row(page, 'Ben Ode').waitFor();
    expect(page.url()).toBe(`${webUrl}velmora`);

    // Once the list stands, the network is needed for no conversation's code.
    const cutOffOnceListed = async (route: Route) =>
      (await row(page, 'Ben Ode').isVisible()) ? route.abort() : route.continue();
    // Visibility is asked at each request: chunks wanted before Ben's row shows pass, later ones
    // are aborted.
    await page.route(/chunk-.*\.js$/, cutOffOnceListed);
    await page.reload();
    await row(page, 'Ben Ode').click();
    await page.locator('chat-thread').getByText('Ben Ode', { exact: true }).first().waitFor();
    await page.unroute(/chunk-.*\.js$/);

    await logOut(page, 'This Device');
    await welcomeShown(page);
    expect(await page.context().cookies()).toEqual([]);
  });
});

test.each(['X25519', 'Ed25519'])('a browser without %s is called too old before anybody signs in', async (curve) => {
  const { webUrl } = await startTestBackend();
  await inWebBrowser('about:blank', async (page) => {
    // Init scripts run before the page's own on each navigation, hence the start at about:blank.
    await page.addInitScript((missing) => {
      // Bound to its object, since the native method fails when called without it.
      const generateKey = crypto.subtle.generateKey.bind(crypto.subtle) as (...options: unknown[]) => Promise<CryptoKeyPair>;
      const refuse = () => Promise.reject(new DOMException('', 'NotSupportedError'));
      const generate = (name: unknown, ...others: unknown[]) => (name === missing ? refuse() : generateKey(name, ...others));
      Object.assign(crypto.subtle, { generateKey: generate });
    }, curve);
    await page.goto(webUrl);
    await page.getByText('This browser is too old for Velmora').waitFor();
    expect(await button(page, 'Agree and Continue').count()).toBe(0);
  });
});

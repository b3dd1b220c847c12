/*
 * Takes one user through the program on real Electron, against a test backend: sign-in, a message,
 * a restart and a clean exit. Both launches get the same environment and with it the same data
 * folder, which is how the second one finds the session and the message of the first.
 */
import { spawn } from 'node:child_process';
import { _electron } from 'playwright-core';
import { hasScreen } from '../../electron-stand-in/browser/installed-browser.mjs';
import { temporaryFolder } from '../../shell/testing/fixtures';
import { installedElectron } from '../../tools/launcher/electron.mjs';
import { Column } from '../support/column';
import { send } from '../support/composer';
import {
  chatPageOpen,
  confirmProfile,
  conversationsArrived,
  linkOfSignInPage,
  seeded,
  startTestBackend,
} from '../support/signed-in';

const PATIENCE = { timeout: 90_000 };

/** Every other test runs the program on the stand-in, and installers carry Electron. */
it('runs on Electron: somebody signs in, writes, finds it all after a restart, and quits', async ({ skip }) => {
  skip(!installedElectron(), "Electron's binary is not installed");
  skip(!hasScreen, 'Electron needs a screen');

  const backend = await startTestBackend({ manner: 'receives' });
  const env = {
    ...process.env,
    VELMORA_DATA: temporaryFolder(),
    VELMORA_ENVIRONMENT: JSON.stringify(backend.deployment),
  } as Record<string, string>;
  const start = async () => {
    const program = await _electron.launch({ args: ['dist/shell'], env, ...PATIENCE });
    const process = program.process(); // cannot be asked for once it has ended
    // Ends the process even if the test fails before it closes the program.
    onTestFinished(() => void process.kill('SIGKILL'));
    program.context().setDefaultTimeout(PATIENCE.timeout);
    // Playwright dismisses dialogs itself while nobody listens, so even an empty listener changes
    // what happens.
    program.context().on('dialog', () => undefined); // the question before a page is left is the shell's to answer
    return { program, process, page: await program.firstWindow(PATIENCE) };
  };

  const first = await start();
  // Replaces the function in the main process before the click below, so the address is collected
  // instead of opened. The list stays in that process, and each jsonValue call fetches a fresh
  // copy.
  const opened = await first.program.evaluateHandle(({ shell }) => {
    const addresses: string[] = [];
    shell.openExternal = (address) => Promise.resolve(void addresses.push(address));
    return addresses;
  });
  await first.page.getByRole('button', { name: 'Agree and Continue' }).click();
  const address = await vi.waitUntil(async () => (await opened.jsonValue()).at(0), PATIENCE);
  // As `npm start -- LINK` does it: a second program hands the link over to the first, and ends.
  const link = await linkOfSignInPage(address, seeded.ana);
  spawn(first.process.spawnfile, ['--no-sandbox', 'dist/shell', link], { env, stdio: 'ignore' });
  await confirmProfile(first.page);
  await conversationsArrived(first.page);

  const column = await Column.open(first.page, seeded.ben);
  await send(column.root, 'Hello from Electron');
  await expect.poll(() => column.statusOf('Hello from Electron'), PATIENCE).toBe('delivered');
  await first.program.close();

  // No sign-in steps this time: the chat page has to open from what the data folder holds.
  const second = await start();
  await chatPageOpen(second.page);
  await expect.poll((await Column.open(second.page, seeded.ben)).texts).toContain('Hello from Electron');
  await second.program.close();
  // The code would be null had a signal ended the process, so this also rules out a kill.
  expect(second.process.exitCode).toBe(0);
});

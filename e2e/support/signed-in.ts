/**
 * A back end and a desktop that is signed in to it, in one line:
 *
 *     const { backend, desktop, page } = await startSignedIn();  // in a test; ends with the test
 *     const shared = shareSignedIn();                            // at the top of a file; ends after its last test
 */
import type { Page } from 'playwright-core';
import { seeded } from '../../backend/seed/ids';
import { type Backend, type BackendOptions, startBackend } from '../../backend/server';
import { holdings } from './database';
import { type Program, type ProgramOptions, startProgram } from './program';

export { seeded };

export interface SignedInOptions {
  /** A link id; Ana's unless given. */
  person?: string;
  /** An existing back end for one more desktop, or the options of a new one. Cleo greets only when told to. */
  backend?: Backend | BackendOptions;
  program?: ProgramOptions;
  /** Runs before the desktop starts: to fill the account, or to set switches. */
  prepare?: (backend: Backend) => Promise<unknown>;
}

export interface SignedIn {
  backend: Backend;
  desktop: Program;
  /** Until the desktop restarts; `desktop.page` is always the current one. */
  page: Page;
}

type WhenDone = (cleanUp: () => Promise<void>) => void;

/** Done when the chat page is open, the relay connected and the phone's conversations are listed. */
export async function startSignedIn(options: SignedInOptions = {}, whenDone: WhenDone = onTestFinished): Promise<SignedIn> {
  const given = options.backend;
  const backend = given && 'control' in given ? given : await startTestBackend(given, whenDone);
  await options.prepare?.(backend);
  const desktop = await startDesktop(backend, options.program, whenDone);
  await signIn(desktop, options.person);
  await conversationsArrived(desktop.page);
  return { backend, desktop, page: desktop.page };
}

/**
 * The same for all tests of a file or of a `describe`. The fields are filled before the first of them runs. What a test
 * leaves open is closed after it: it would lie over the page of every later one.
 */
export function shareSignedIn(options: SignedInOptions = {}): SignedIn {
  const shared = {} as SignedIn;
  const cleanUps: (() => Promise<void>)[] = [];
  beforeAll(async () => void Object.assign(shared, await startSignedIn(options, (cleanUp) => cleanUps.unshift(cleanUp))));
  afterEach(() => closeOverlays(shared.desktop.page));
  afterAll(async () => {
    for (const cleanUp of cleanUps) await cleanUp();
  });
  return shared;
}

async function closeOverlays(page: Page): Promise<void> {
  const open = page.locator('.app-modal, .app-popover');
  while ((await open.count()) > 0) await page.keyboard.press('Escape');
}

export async function startTestBackend(options: BackendOptions = {}, whenDone: WhenDone = onTestFinished): Promise<Backend> {
  const backend = await startBackend({ cleoGreets: false, ...options });
  whenDone(() => backend.stop());
  return backend;
}

/** A desktop with a data folder of its own, not signed in. */
export async function startDesktop(
  backend: Backend,
  options: ProgramOptions = {},
  whenDone: WhenDone = onTestFinished,
): Promise<Program> {
  const desktop = await startProgram({ ...options, deployment: { ...backend.deployment, ...options.deployment } });
  whenDone(() => desktop.dispose());
  return desktop;
}

/** From the welcome screen to the chat page. */
export async function signIn(desktop: Program, person: string = seeded.ana): Promise<void> {
  await desktop.secondStart(await signInLink(desktop, person));
  await confirmProfile(desktop.page);
}

/** Presses "Agree and Continue", submits the form of the page that opens, and gives the link that it answers with. */
export async function signInLink(desktop: Program, person: string = seeded.ana): Promise<string> {
  return linkOfSignInPage(await openSignInPage(desktop), person);
}

export async function linkOfSignInPage(address: string, person: string): Promise<string> {
  const answer = await fetch(address, { method: 'POST', body: new URLSearchParams({ account: person }) });
  const link = /<code id="link">([^<]+)</.exec(await answer.text())?.[1];
  if (!link) throw new Error(`The sign-in page gave no link (status ${answer.status})`);
  return link;
}

/** Presses "Agree and Continue", and gives the address that the shell is asked to open. */
export async function openSignInPage(desktop: Program): Promise<string> {
  const earlier = (await desktop.state()).opened;
  await desktop.page.getByRole('button', { name: 'Agree and Continue' }).click();
  const isNew = (address: string) => address.includes('/register') && !earlier.includes(address);
  return vi.waitUntil(async () => (await desktop.state()).opened.find(isNew), { timeout: 90_000, interval: 25 });
}

export async function confirmProfile(page: Page): Promise<void> {
  await page.locator('app-profile-modal').getByRole('button', { name: 'Next' }).click();
  await chatPageOpen(page);
}

export async function chatPageOpen(page: Page): Promise<void> {
  await page.locator('app-velmora').waitFor({ state: 'attached' });
}

export async function conversationsArrived(page: Page): Promise<void> {
  await vi.waitUntil(async () => (await holdings(page)).hasConversations, { timeout: 90_000, interval: 50 });
}

/*
 * Runs two desktops signed in as the same person on one backend, and checks that what is done on
 * one reaches the other and what it leaves with Ben, Cleo or Dov. onBoth asks both at once and
 * returns the answers as [here, there], the order in which the expected pairs are written. Both
 * desktops stay in use between tests, so earlier conversations are still around, and a message is
 * found by its text, which has to be distinct within the open chats.
 */
import type { Locator } from 'playwright-core';
import { quoteOf } from '@core/records';
import { acknowledged, badge, row, unreadCount } from '../incoming/screen';
import { Column } from '../support/column';
import { editorOf, send, write } from '../support/composer';
import type { Program } from '../support/program';
import { seeded, shareSignedIn, startSignedIn } from '../support/signed-in';

const { ana, ben, cleo, design, dov, weekend } = seeded;
const shared = shareSignedIn({ backend: { manner: 'receives' } });
/** Both are Ana's. */
let here: Program;
let there: Program;

// The second desktop joins the backend of the first. Its clean-ups are collected instead of being
// tied to one test, and the returned function runs them after the last test, as beforeAll allows.
beforeAll(async () => {
  const cleanUps: (() => Promise<void>)[] = [];
  here = shared.desktop;
  there = (await startSignedIn({ backend: shared.backend }, (cleanUp) => cleanUps.push(cleanUp))).desktop;
  return () => Promise.all(cleanUps.map((cleanUp) => cleanUp()));
});

afterEach(async () => expect(await onBoth((desktop) => desktop.pageErrors())).toEqual([[], []]));

test('reactions are picked from the strip or from all emoji, listed by person and taken back, on both desktops', async () => {
  const { control } = shared.backend;
  const chips = () =>
    onBoth((desktop) => message(desktop, 'Shall we sail?').locator('.vm-reaction[aria-pressed]').allInnerTexts());
  // White space is folded and the chips are sorted, so a chip whose emoji and number stand on two
  // lines reads '👍 1'. The expected texts must be given in sorted order too, and no arguments
  // means no chips on either desktop.
  const expectChips = (...texts: string[]) =>
    expect
      .poll(async () => (await chips()).map((each) => each.map((text) => text.replace(/\s+/g, ' ')).sort()))
      .toEqual([texts, texts]);
  const react = async (desktop: Program, emoji: string) => {
    await quickAction(desktop, 'Shall we sail?', 'Add reaction');
    await desktop.page.locator('app-reaction-strip').getByRole('button', { name: emoji }).click();
  };
  await openOnBoth(ben);
  const [{ messageId }] = await control.write({ from: ben, to: ana, text: 'Shall we sail?' });

  await react(here, '👍');
  await expectChips('👍 1');
  // The same emoji a second time takes the reaction back.
  await react(here, '👍');
  await expectChips();

  await react(there, 'More emoji');
  await there.page.getByRole('combobox', { name: 'Search' }).fill('sailboat');
  await there.page.getByRole('option', { name: /sailboat/ }).click();
  await control.react({ person: ben, messageId, emoji: '😀' });
  await message(here, 'Shall we sail?').getByRole('button', { name: '😀 1' }).click();
  // Ana's click on Ben's chip raises it from 1 to 2; the sailboat chosen on the other desktop
  // stands beside it.
  await expectChips('⛵️ 1', '😀 2');

  await message(there, 'Shall we sail?').getByRole('button', { name: 'Show reactions' }).click();
  const people = there.page.locator('app-person-row');
  // One row per reaction, not per person: Ana has two, so removing the sailboat leaves two of
  // three rows.
  await expect.poll(() => people.locator('.name').allInnerTexts()).toEqual(['You', 'You', 'Ben Ode']);
  await people.filter({ hasText: '⛵' }).getByRole('button', { name: 'Remove reaction' }).click();
  await expect.poll(() => people.count()).toBe(2);
  await there.page.keyboard.press('Escape');
  await expectChips('😀 2');
});

test('a reply and an edit leave, and spare the draft; a deletion takes the message from all others', async () => {
  const { control } = shared.backend;
  const { page } = here;
  const lastAtBen = async () => (await control.received({ person: ben })).at(-1)!;
  await openOnBoth(ben);
  const [question] = await control.write({ from: ben, to: ana, text: 'Which day?' });

  await quickAction(here, 'Which day?', 'Reply');
  await page.getByText('Replying to Ben Ode').waitFor();
  await page.keyboard.type('Fridy');
  await page.keyboard.press('Enter');
  await message(there, 'Fridy').locator('replied').click();
  await there.page.locator(`[data-message-id="${question.messageId}"] .backgroundAnimated`).waitFor({ state: 'attached' });

  await write(page, 'Half a thought');
  await choose(here, 'Fridy', 'Edit');
  await expect.poll(() => editorOf(page).innerText()).toBe('Fridy');
  // The draft gives way to the text being edited and must come back both when the edit is dropped
  // and, below, when it is sent.
  await page.keyboard.press('Escape');
  await expect.poll(() => editorOf(page).innerText()).toBe('Half a thought');
  await choose(here, 'Fridy', 'Edit');
  await page.getByText('Edit Message').waitFor();
  // Fridy loses its y and gets ay, which makes Friday.
  await page.keyboard.press('Backspace');
  await send(page, 'ay');
  await onBoth((desktop) => message(desktop, 'Friday').getByText('Edited').waitFor());
  expect(await editorOf(page).innerText()).toBe('Half a thought');
  await expect.poll(async () => (await lastAtBen()).msg).toBe('Friday');
  // The edit must not lose the reply: its quote still names Ben's question as the source.
  expect(quoteOf(await lastAtBen())).toMatchObject({ quoteType: 'Edited', sourceMessageId: question.messageId });

  await quickAction(there, 'Friday', 'Reply');
  await there.page.getByText('Replying to yourself').waitFor();
  // After this click the deletion is done with keys alone: ArrowRight brings up the menu, ArrowUp
  // from Copy reaches the entry that deletes, and Enter takes it.
  await message(here, 'Friday').getByText('Friday').click();
  await page.keyboard.press('ArrowRight');
  await page.getByRole('menuitem', { name: 'Copy', exact: true }).press('ArrowUp');
  await page.keyboard.press('Enter');
  await page.getByRole('button', { name: 'Yes' }).press('Enter');
  await page.locator('chat-thread').getByText('Message was deleted').waitFor();
  await message(there, 'Friday').waitFor({ state: 'detached' });
  // The reply begun on the other desktop loses its subject, so its bar has to go as well.
  await there.page.locator('replying').waitFor({ state: 'detached' });
  await expect.poll(async () => quoteOf(await lastAtBen()).quoteType).toBe('Deleted');
});

test('a message marked unread counts on both desktops although it is on screen, over a restart, until it is read again', async () => {
  const counts = () => onBoth(async (desktop) => [await unreadCount(desktop, cleo), await badge(desktop)]);
  await onBoth((desktop) => desktop.focus());
  // The other desktop is kept on Ben, so that it does not read Cleo's messages itself.
  await Column.open(there.page, ben);
  const column = await Column.open(here.page, cleo);
  const [{ messageId }] = await shared.backend.control.write({ from: cleo, to: ana, text: 'For later' });
  // Waits for the read receipt before anything is marked, so the count of 0 is a settled one and
  // the later 1 comes from the marking.
  await expect.poll(() => acknowledged(shared.backend, 'read')).toContain(messageId);
  await row(there, cleo).getByText('For later').waitFor();
  await expect.poll(counts).toEqual([
    [0, 0],
    [0, 0],
  ]);

  await choose(here, 'For later', 'Mark as unread');
  await message(here, 'For later').getByText('New Messages').waitFor();
  // Writing into the chat must not count as reading it: the count stays 1.
  await send(column.root, 'Not now');
  await row(there, cleo).getByText('Not now').waitFor();
  await expect.poll(counts).toEqual([
    [1, 1],
    [1, 1],
  ]);
  await onBoth((desktop) => desktop.restart());
  await expect.poll(counts).toEqual([
    [1, 1],
    [1, 1],
  ]);

  await there.focus();
  await Column.open(there.page, cleo);
  await expect.poll(counts).toEqual([
    [0, 0],
    [0, 0],
  ]);
});

test("a member's name leads to a new chat; a chat is deleted for oneself, or for the peer too, also when the program quits", async () => {
  const { control } = shared.backend;
  const textsAt = async (person: string, conversation: string) =>
    (await control.history({ person, conversation })).map(({ msg }) => msg);
  const deleteChat = async (id: string, option?: string) => {
    const { page } = here;
    await row(here, id).click({ button: 'right' });
    await page.getByRole('menuitem', { name: 'Delete chat', exact: true }).click();
    if (option) await page.getByRole('checkbox', { name: option }).check();
    await page.getByRole('button', { name: 'Yes' }).click();
    // The restart follows the confirmation at once, before the chat is seen to go, so the deletion
    // has to survive the quitting.
    if (option) await here.restart();
    await onBoth((desktop) => new Column(desktop.page, id).root.waitFor({ state: 'detached' }));
  };
  const sendToDov = async (text: string) => {
    await send(new Column(here.page, dov).root, text);
    // With it the row comes to the top, and one that moves under the pointer is not clicked.
    await row(there, dov).getByText(text).waitFor();
    const column = await Column.open(there.page, dov);
    // The new text has to stand alone, so a message deleted before does not come back with the
    // chat.
    await onBoth(({ page }) => expect.poll(new Column(page, dov).texts).toEqual([text]));
    // Delivered before the chat is deleted, so that Dov's side has the message when the checks
    // look at it.
    await expect.poll(() => column.statusOf(text)).toBe('delivered');
  };
  await Column.open(here.page, weekend);
  await control.write({ from: dov, to: weekend, text: 'Write to me' });
  await message(here, 'Write to me').getByText('Dov Lindqvist').click();
  await here.page.getByRole('menuitem', { name: 'Send Message', exact: true }).click();

  await sendToDov('First');
  await deleteChat(dov);
  await expect.poll(() => textsAt(ana, dov)).toEqual([]);

  await Column.open(here.page, dov);
  await sendToDov('Second');
  // Dov still has First: the earlier deletion, made without the option, was for Ana alone.
  expect(await textsAt(dov, ana)).toEqual(['First', 'Second']);
  await deleteChat(dov, 'Also delete for Dov Lindqvist?');
  await expect.poll(() => textsAt(dov, ana)).toEqual([]);
  expect((await control.received({ person: dov })).at(-1)!.msg).toBe('');
  await onBoth(async (desktop) => expect(await (await Column.open(desktop.page, dov)).texts()).toEqual([]));

  // Of this chat the desktops know only the preview.
  const [preview] = (await textsAt(ana, design)).slice(-1);
  await row(there, design).getByText(preview).waitFor();
  await deleteChat(design);
  await onBoth((desktop) => row(desktop, design).getByText(preview).waitFor({ state: 'detached' }));
  await expect.poll(() => textsAt(ana, design)).toEqual([]);
});

/**
 * Builds the pair at each call, since here and there are set in beforeAll; Promise.all keeps the
 * order whichever finishes first.
 */
function onBoth<Result>(act: (desktop: Program) => Promise<Result>): Promise<Result[]> {
  return Promise.all([here, there].map(act));
}

function openOnBoth(conversationId: string): Promise<Column[]> {
  return onBoth(({ page }) => Column.open(page, conversationId));
}

/** By its own text, not by one that it quotes. */
function message({ page }: Program, text: string): Locator {
  return page.locator('app-message-list-row').filter({ has: page.locator('.vm-text').getByText(text, { exact: true }) });
}

async function quickAction(desktop: Program, text: string, name: string): Promise<void> {
  await message(desktop, text).locator('.vm-text').hover();
  await message(desktop, text).getByRole('button', { name, exact: true }).click();
}

async function choose(desktop: Program, text: string, name: string): Promise<void> {
  await message(desktop, text).locator('.vm-text').click({ button: 'right' });
  await desktop.page.getByRole('menuitem', { name, exact: true }).click();
}

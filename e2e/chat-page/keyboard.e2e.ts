import type { Locator, Page, Route } from 'playwright-core';
import { MessageContentType, type RelayJson } from '@core/records';
import { quoting } from '../../backend/device/drafts';
import { clickLastNotification, notifications, watchNotifications } from '../incoming/screen';
import { cellOf, chooseInListMenu, resizeWindow, shownColumns } from '../support/chat-page';
import { Column } from '../support/column';
import { editorOf } from '../support/composer';
import { fillDisk } from '../support/database';
import { drag, moveTo } from '../support/dragging';
import { Sidebar } from '../support/sidebar';
import { seeded, shareSignedIn } from '../support/signed-in';

const { allHands, ana, ben, cleo, design, launch, weekend } = seeded;
const shared = shareSignedIn({
  backend: { manner: 'receives' },
  program: { deployment: { featureFlags: { hideNoteEntry: false } } },
});
let page: Page;
let sidebar: Sidebar;
let column: Column;
/** Written by Ben: a picture, and words with a link. */
let picture: Locator;
let words: Locator;

const button = (name: string, within: Page | Locator = page) => within.getByRole('button', { name, exact: true });
const menuEntry = (name: string) => page.getByRole('menuitem', { name, exact: true });
const escape = () => page.keyboard.press('Escape');

async function write(text: string, more: object = {}): Promise<Locator> {
  const [{ messageId }] = await shared.backend.control.write({ from: ben, to: allHands, text, ...more });
  return column.root.locator(`app-message-list-row[data-message-id="${messageId}"]`);
}

const textsIn = async (conversation: string): Promise<string[]> => {
  const history: RelayJson[] = await shared.backend.control.history({ person: ana, conversation });
  return history.map(({ msg }) => msg);
};

beforeAll(async () => {
  page = shared.page;
  sidebar = new Sidebar(page);
  await resizeWindow(page, 1920);
  await shared.backend.control.write({ from: ben, to: ana, text: 'The heron is back' });
  await Column.open(page, weekend);
  column = await Column.open(page, allHands);
  picture = await write('', { attach: 'picture' });
  words = await write('Look at https://example.org/boats today');
  await words.waitFor();
});
afterEach(async () => expect(await shared.desktop.pageErrors()).toEqual([]));

describe('whoever writes on in the same chat is heard there after', () => {
  const cases: Record<string, () => Promise<unknown>> = {
    "an entry of another row's menu": async () => {
      await sidebar.row(ben).click({ button: 'right' });
      await menuEntry('Pin chat').click();
    },
    'the same menu by its button, closed by Escape': async () => {
      await sidebar.row(ben).hover();
      await button('More', sidebar.row(ben)).click();
      const row = (await sidebar.row(ben).boundingBox())!;
      expect((await menuEntry('Mute chat').boundingBox())!.y).toBeGreaterThan(row.y);
      await escape();
    },
    'the own profile, closed by Escape in the text beside it': async () => {
      await chooseInListMenu(page, 'Profile');
      await editorOf(column.root).click();
      await escape();
      await page.locator('user-profile').waitFor({ state: 'detached' });
    },
    'the own profile, opened from another chat and closed by its button': async () => {
      await cellOf(page, weekend).click();
      await chooseInListMenu(page, 'Profile');
      await cellOf(page, allHands).click();
      await button('Back', page.locator('user-profile')).click();
    },
    'a section of the list': () => sidebar.root.locator('app-section-label button').first().click(),
    'a switch on the top edge': () => button('Mute conversation notifications', cellOf(page, allHands)).click(),
    'focus mode, and the way out': async () => {
      await button('Focus Column', cellOf(page, allHands)).click();
      await button('Exit Focus', cellOf(page, allHands)).click();
    },
    "the header's menu, closed by Escape": async () => {
      await button('Menu', column.root).click();
      await page.getByRole('menuitem').first().waitFor();
      await escape();
    },
    'a picture, closed by Escape': async () => {
      await button('Photo', picture).click();
      await page.locator('app-image-modal').waitFor();
      await escape();
    },
    'a picture, closed by its button': async () => {
      await button('Photo', picture).click();
      await button('Close', page.locator('app-image-modal')).click();
    },
    'a link': () => words.getByRole('link').first().click(),
    'the words of a message': () => words.locator('.vm-text__line').click({ position: { x: 3, y: 5 } }),
    'arrow keys, which lead through the messages': async () => {
      await words.locator('.vm-text__line').click({ position: { x: 3, y: 5 } });
      await page.keyboard.press('ArrowUp');
      await picture.getByRole('article').and(page.locator(':focus')).waitFor();
    },
    'the space among the messages': () => column.list.click({ position: { x: 3, y: 3 } }),
    'the space in the bar below the text': () => column.root.locator('.vm-composer__bar').click({ position: { x: 2, y: 2 } }),
    '"Add reaction", closed by Escape': async () => {
      await words.locator('.vm-bubble').hover();
      await button('Add reaction', words).click();
      await page.locator('.app-popover').waitFor();
      await escape();
    },
    'the end of a search that led elsewhere': async () => {
      await sidebar.search('heron');
      await sidebar.panel.getByText('The heron is back').click();
      await new Column(page, ben).landed();
      await cellOf(page, allHands).click();
      await button('Cancel search').click();
    },
    'a search that was thought better of, left by Escape': async () => {
      await sidebar.box.click();
      await page.keyboard.type('her');
      await escape();
      await sidebar.row(allHands).and(page.locator(':focus')).waitFor();
      await escape();
    },
    'the same, from the row where that leaves the keyboard': async () => {
      await sidebar.box.click();
      await escape();
      await sidebar.row(allHands).and(page.locator(':focus')).waitFor();
    },
    'a drop on the row of a chat without a column': async () => {
      await drag(words, sidebar.row(cleo));
      await button('Forward', page.getByRole('alertdialog')).click();
    },
    'Escape, and Enter to come back': async () => {
      await escape();
      await sidebar.row(allHands).and(page.locator(':focus')).waitFor();
      await page.keyboard.press('Enter');
    },
    'a ban on writing that was taken back': async () => {
      const restrict = (access_preset: string) =>
        shared.backend.control.request({ person: cleo, method: 'PUT', path: `/v2/group/${allHands}`, body: { access_preset } });
      await restrict('restricted');
      await page.getByText('Only the owner and admins can send messages here').waitFor();
      await restrict('');
      await editorOf(column.root).waitFor();
    },
  };

  test.each(Object.entries(cases))('%s', async (name, press) => {
    await editorOf(column.root).click();
    await press();
    await page.locator('.app-modal, .app-popover').waitFor({ state: 'detached' });
    const lines = [`first after ${name}`, `and then`];
    for (const line of lines) {
      await page.keyboard.type(line);
      await page.keyboard.press('Enter');
    }
    await expect.poll(async () => (await textsIn(allHands)).slice(-2)).toEqual(lines);
  });
});

describe('the caret stays within a begun message', () => {
  const chooseInMenuOf = async (target: Locator, entry: string) => {
    await target.click({ button: 'right' });
    await menuEntry(entry).click();
  };
  const openers: Record<string, () => Promise<unknown>> = {
    'the emoji picker': () => button('Emoji', column.root).click(),
    'the menu of attachments': () => button('Attach file', column.root).click(),
    'the address of a link': () => button('Link', column.root).click(),
    'a picture': () => button('Photo', picture).click(),
    '"Forward"': () => chooseInMenuOf(words.locator('.vm-meta'), 'Forward'),
    '"Add to note"': () => chooseInMenuOf(words.locator('.vm-meta'), 'Add to note'),
    'the question after "Delete chat"': () => chooseInMenuOf(sidebar.row(ben), 'Delete chat'),
    '"New group"': async () => {
      await page.locator('#convo_list_menu_button').click();
      await menuEntry('New group').click();
    },
  };
  test.each(Object.entries(openers))('while %s is open', async (_, open) => {
    const editor = editorOf(column.root);
    await editor.fill('The boat at nine');
    await editor.click();
    // Not by way of the start: the editor takes back a caret that goes there within 200 ms of the focus.
    await page.keyboard.press('End');
    for (let step = 0; step < 8; step++) await page.keyboard.press('ArrowLeft');
    await open();
    await page.locator('.app-modal, .app-popover').last().waitFor();
    await escape();
    await page.locator('.app-modal, .app-popover').waitFor({ state: 'detached' });
    await page.keyboard.type(' leaves');
    await expect.poll(() => editor.innerText()).toBe('The boat leaves at nine');
    await editor.fill('');
  });
});

test('words that follow a click at once press nothing: they go into the field that it has opened, or else on in the text', async () => {
  const browser = await page.context().newCDPSession(page);
  await browser.send('Emulation.setCPUThrottlingRate', { rate: 6 });
  const text = column.root.locator('.vm-editor');
  const field = page.locator('.app-popover input');
  for (const [press, reader] of [
    [() => words.locator('.vm-text__line').click({ button: 'right', position: { x: 3, y: 5 } }), text],
    [() => button('Add reaction', words).click(), text],
    [() => button('Attach file', column.root).click(), text],
    [() => button('Emoji', column.root).click(), field],
    [() => button('Link', column.root).click(), field],
  ] as const) {
    await text.click();
    await words.locator('.vm-bubble').hover();
    await press();
    await page.keyboard.type('to be sure');
    await expect
      .poll(() => reader.evaluate((element) => ('value' in element ? element.value : element.textContent)))
      .toBe('to be sure');
    if (reader === field) await escape();
    await page.locator('.app-popover').waitFor({ state: 'detached' });
    await text.fill('');
  }
  await browser.detach();
  expect(await words.locator('.vm-reaction').count()).toBe(0);
});

test.each<[string, string, () => Locator]>([
  ['a dimmed column', weekend, () => cellOf(page, weekend)],
  ["a chat's row", ben, () => sidebar.row(ben)],
])('a press beside a menu goes to %s, and so do the words that follow', async (_, id, place) => {
  await Column.open(page, allHands);
  await words.locator('.vm-meta').click({ button: 'right' });
  await menuEntry('Forward').waitFor();
  // The menu's backdrop lies over it.
  await place().click({ force: true });
  await page.keyboard.type('For you alone\n');
  await expect.poll(async () => (await textsIn(id)).at(-1)).toBe('For you alone');
  await Column.open(page, allHands);
});

test('a press beside a menu brings the caret to the words that it hit, and presses no button', async () => {
  const text = column.root.locator('.vm-editor');
  const more = sidebar.row(ben).locator('.vm-row__more');
  await text.fill('The boat leaves');
  for (const beside of [more, column.root.locator('[aria-label="Menu"]'), text]) {
    await sidebar.row(ben).hover();
    await more.click();
    await menuEntry('Delete chat').waitFor();
    await beside.click({ force: true, position: beside === text ? { x: 40, y: 12 } : undefined });
    await text.and(page.locator(':focus')).waitFor();
  }
  await page.keyboard.type('|');
  await expect.poll(() => text.innerText()).toMatch(/^T.*\|.*boat leaves$/);
  await text.fill('');

  await page.keyboard.press('Control+u');
  await menuEntry('Photo').waitFor();
  await moveTo(text);
  await page.mouse.down();
  await moveTo(sidebar.row(cleo));
  await page.mouse.up();
  await text.and(page.locator(':focus')).waitFor();

  await page.keyboard.press('Control+u');
  await menuEntry('Photo').waitFor();
  await sidebar.root.locator('input').click({ force: true });
  await page.keyboard.type('her');
  expect(await sidebar.box.inputValue()).toBe('her');
  await escape();
});

test('a link is dragged into the text, where the keyboard stays', async () => {
  const editor = editorOf(column.root);
  await editor.click();
  await page.keyboard.type('See ');
  await words.getByRole('link').hover();
  await page.mouse.down();
  await moveTo(editor);
  await page.mouse.up();
  await expect.poll(() => editor.innerText()).toBe('See https://example.org/boats');
  await page.keyboard.press('End');
  await page.keyboard.press('Enter');
  await expect.poll(async () => (await textsIn(allHands)).at(-1)).toBe('See https://example.org/boats');
});

test.each(['closed', 'beside'])(
  'whoever chooses a chat by Enter, and presses that twice, does not send its draft: %s',
  async (where) => {
    const chat = await Column.open(page, cleo);
    await editorOf(chat.root).fill('Half a');
    if (where === 'closed') await button('Close conversation column (Ctrl+W)', cellOf(page, cleo)).click();
    else await Column.open(page, allHands);
    await page.keyboard.press('Control+k');
    await page.getByRole('dialog').waitFor();
    await page.keyboard.type('Cleo');
    await page.getByRole('dialog').getByText('Cleo Marsh').waitFor();
    for (let press = 0; press < 2; press++) await page.keyboard.press('Enter');
    await editorOf(chat.root).and(page.locator(':focus')).waitFor();
    expect(await editorOf(chat.root).innerText()).toBe('Half a');
    await page.keyboard.type(' thought');
    await page.keyboard.press('Enter');
    await expect.poll(async () => (await textsIn(cleo)).at(-1)).toBe('Half a thought');
    await Column.open(page, allHands);
  },
);

test('an Enter that is held once it has chosen a name does not send the message', async () => {
  const editor = editorOf(column.root);
  await editor.click();
  await page.keyboard.type('For @be');
  await page.getByRole('option', { name: /Ben/ }).waitFor();
  for (let time = 0; time < 3; time++) await page.keyboard.down('Enter');
  await page.keyboard.up('Enter');
  expect((await editor.innerText()).trim()).toBe('For @Ben Ode');
  await editor.fill('');
});

test('letters typed at the row of another chat begin a search', async () => {
  await sidebar.row(allHands).focus();
  await page.keyboard.press('ArrowDown');
  await sidebar.row(allHands).and(page.locator(':focus')).waitFor({ state: 'detached' });
  await page.keyboard.type('her');
  expect(await sidebar.box.inputValue()).toBe('her');
  await escape();
});

test('a key that comes right after a click goes where that has led, before anything is drawn', async () => {
  const keyHolderAfter = (target: Locator) =>
    target.evaluate((element: HTMLElement) => {
      element.click();
      document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', { key: 'a', bubbles: true }));
      return document.activeElement!.closest<HTMLElement>('chat-thread')?.dataset['conversationId'];
    });
  await editorOf(column.root).click();
  expect(await keyHolderAfter(sidebar.row(cleo))).toBe(cleo);
  const [, neighbour] = await shownColumns(page);
  expect(await keyHolderAfter(button('Close conversation column (Ctrl+W)', cellOf(page, cleo)))).toBe(neighbour);
  expect(await keyHolderAfter(sidebar.row(allHands))).toBe(allHands);
});

test.each([
  ['chat', 'app-conversation-cell'],
  ['thread', 'thread-view-host'],
])('a key that comes right after the click on a notification goes to its %s, before anything is drawn', async (kind, place) => {
  const { backend, desktop } = shared;
  await watchNotifications(desktop);
  const [root] = await backend.control.write({ from: ben, to: ana });
  const threadId = kind === 'thread' ? root.messageId : undefined;
  await backend.control.write({ from: ben, to: ana, threadId, text: 'Quick question' });
  await expect.poll(() => notifications(desktop)).toContainEqual(expect.stringContaining('Quick question'));
  await editorOf(column.root).click();
  const keyHolder = await page.evaluate(() => {
    shownNotifications!.at(-1)!.dispatchEvent(new Event('click'));
    document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', { key: 'a', bubbles: true }));
    const { dataset, parentElement, textContent } = document.activeElement!.closest<HTMLElement>('chat-thread')!;
    return [dataset['conversationId'], parentElement!.localName, textContent.includes('not on this device')];
  });
  expect(keyHolder).toEqual([ben, place, false]);
  if (threadId) await escape();
  await page.locator('thread-view-host').waitFor({ state: 'detached' });
  await Column.open(page, allHands);
});

test('a dialog has the keyboard before the next key can come', async () => {
  // Nothing that the browser gets to do in between may be needed.
  const placeOfNextKey = (target: Locator) =>
    target.evaluate(async (element: HTMLElement) => {
      element.click();
      for (let step = 0; step < 100; step++) await Promise.resolve();
      document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', { key: 'a', bubbles: true }));
      return document.activeElement!.closest('.vm-dialog')?.localName;
    });
  const openers: [dialog: string, opener: () => Promise<unknown>, entry: string][] = [
    ['forward-modal', () => words.locator('.vm-meta').click({ button: 'right' }), 'Forward'],
    ['app-notes-modal', () => button('Attach file', column.root).click(), 'Note'],
    ['app-add-participants-modal', () => page.locator('#convo_list_menu_button').click(), 'New group'],
  ];
  for (const [dialog, open, entry] of openers) {
    await open();
    expect(await placeOfNextKey(menuEntry(entry))).toBe(dialog);
    await escape();
    await page.locator(dialog).waitFor({ state: 'detached' });
  }
});

test('the second half of a double click presses nothing that the first has brought up or uncovered', async () => {
  const opened = () => page.getByRole('dialog').evaluateAll((dialogs) => dialogs.map(({ ariaLabel }) => ariaLabel));
  const columns = await shownColumns(page);
  const [own] = await shared.backend.control.write({ from: ana, to: allHands, text: 'Written by mistake' });
  const chooseInMenu = async (entry: string) => {
    await column.row(own.msg).locator('.vm-bubble').click({ button: 'right' });
    await menuEntry(entry).dblclick();
  };
  for (const [open, title] of [
    [() => chooseInMenu('Forward'), 'Forward to'],
    [() => chooseInMenu('Delete'), expect.stringContaining('delete this message')],
    [() => page.locator('#contactIcon').dblclick(), 'New chat'],
    [() => button('Menu', column.root).dblclick(), 'Menu'],
  ] as const) {
    await open();
    await expect.poll(opened).toEqual([title]);
    await escape();
    await expect.poll(opened).toEqual([]);
  }
  await column.row(own.msg).waitFor();
  expect(await shownColumns(page)).toEqual(columns);
});

test('a click among the messages leaves the text its Enter, its caret and the syllables that an input method composes', async () => {
  const browser = await page.context().newCDPSession(page);
  const editor = editorOf(column.root);
  const clickBeside = () => words.locator('.vm-text__line').click({ position: { x: 3, y: 5 } });
  await editor.fill('Sent by Enter');
  await clickBeside();
  await page.keyboard.press('Enter');
  await expect.poll(async () => (await textsIn(allHands)).at(-1)).toBe('Sent by Enter');

  await editor.fill('<>');
  await page.keyboard.press('ArrowLeft');
  await clickBeside();
  await editor.and(page.locator(':focus')).waitFor();
  const compose = async () => {
    const begun = { key: 'Process', code: 'KeyG', windowsVirtualKeyCode: 229 };
    await browser.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...begun });
    for (const text of ['ㅎ', '하', '한'])
      await browser.send('Input.imeSetComposition', { text, selectionStart: 1, selectionEnd: 1 });
    await expect.poll(() => editor.innerText()).toContain('한');
    await browser.send('Input.insertText', { text: '한' });
  };
  await compose();
  await expect.poll(() => editor.innerText()).toBe('<한>');

  // Elsewhere there is no text to begin them in.
  const leaveText: Record<string, () => Promise<unknown>> = {
    'to a message': async () => {
      await clickBeside();
      await page.keyboard.press('ArrowUp');
      await picture.getByRole('article').and(page.locator(':focus')).waitFor();
    },
    'for words to be marked': () => words.locator('.vm-text__line').dblclick({ position: { x: 3, y: 5 } }),
    'to the row of the chat': async () => {
      await sidebar.box.click();
      await escape();
      await sidebar.row(allHands).and(page.locator(':focus')).waitFor();
    },
  };
  // An input method's window knows of a new place only once that is drawn.
  const leaveAndSee = async (leave: () => Promise<unknown>) => {
    await editor.fill('');
    await leave();
    await page.waitForFunction(() => !!(document.activeElement as { editContext?: object } | null)?.editContext);
    await page.evaluate(() => new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(drawn))));
  };
  for (const leave of Object.values(leaveText)) {
    await leaveAndSee(leave);
    for (const text of ['ㅁ', '']) await browser.send('Input.imeSetComposition', { text, selectionStart: 0, selectionEnd: 0 });
    await compose();
    await page.keyboard.press('Space');
    await compose();
    await editor.and(page.locator(':focus')).waitFor();
    expect(await editor.innerText()).toBe('한 한');
    await leaveAndSee(leave);
    await compose();
    // Nobody presses anything when a notification opens another chat.
    await sidebar.row(weekend).evaluate((row: HTMLElement) => row.click());
    await editorOf(cellOf(page, weekend)).and(page.locator(':focus')).waitFor();
    expect(await editor.innerText()).toBe('한');
    expect((await editorOf(cellOf(page, weekend)).innerText()).trim()).toBe('');
    await cellOf(page, allHands).click();
    await leaveAndSee(leave);
    await compose();
    await page.keyboard.press('Enter');
    await expect.poll(async () => (await textsIn(allHands)).at(-1)).toBe('한');
    await page.keyboard.type('and on');
    await page.keyboard.press('Enter');
    await expect.poll(async () => (await textsIn(allHands)).at(-1)).toBe('and on');
    await leaveAndSee(leave);
    await compose();
    await escape();
    await sidebar.row(allHands).and(page.locator(':focus')).waitFor();
    expect(await editor.innerText()).toBe('한');
    await page.keyboard.press('Enter');
    await editor.and(page.locator(':focus')).waitFor();
  }
  await editor.fill('');
  await browser.detach();
});

test('on a keyboard without Latin letters, shortcuts go by the place of their keys', async () => {
  const browser = await page.context().newCDPSession(page);
  const pressWithCtrl = async (key: string, code: string, windowsVirtualKeyCode = code.charCodeAt(3)) => {
    const event = { key, code, modifiers: 2, windowsVirtualKeyCode };
    await browser.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...event });
    await browser.send('Input.dispatchKeyEvent', { type: 'keyUp', ...event });
  };
  const editor = editorOf(column.root);
  await words.locator('.vm-text__line').dblclick({ position: { x: 3, y: 5 } });
  for (let step = 0; step < 3; step++) await page.keyboard.press('Shift+ArrowRight');
  await pressWithCtrl('с', 'KeyC');
  await editor.fill('');
  await pressWithCtrl('м', 'KeyV');
  await expect.poll(() => editor.innerText()).toBe('Look at');
  await pressWithCtrl('я', 'KeyZ');
  // What was emptied right before the paste may come back in the same step.
  await expect.poll(() => editor.innerText()).not.toContain('Look at');
  await editor.fill('');
  await pressWithCtrl('г', 'KeyU');
  await menuEntry('Photo').waitFor();
  await escape();
  // A Hebrew keyboard has signs among its letters, as one with Latin letters in another order has.
  await column.landed();
  await pressWithCtrl(',', 'KeyW', 188);
  await pressWithCtrl("'", 'KeyW');
  await column.root.waitFor({ state: 'detached' });
  await browser.detach();
  await Column.open(page, allHands);
});

async function createGroup(name: string): Promise<void> {
  await chooseInListMenu(page, 'New group');
  await page.getByRole('option', { name: /^Cleo/ }).click();
  await page.getByRole('button', { name: 'Next (1)' }).click();
  await page.keyboard.type(name);
  await button('Create', page.getByRole('dialog')).click();
}

test('the first words for a new group go there, however soon they come, and their Enter sends them', async () => {
  await editorOf(column.root).click();
  await shared.backend.control.switch('delay', 1000, { match: '/group', times: 1 });
  await createGroup('Rowers');
  await page.keyboard.type('Hi all');
  await page.keyboard.press('Shift+Enter');
  await page.keyboard.type('Rowing is on\nOn ');
  await page.locator('new-group').waitFor({ state: 'detached' });
  await page.keyboard.type('Sunday?');
  await page.keyboard.press('Enter');
  const lines = page.locator('chat-thread:visible', { hasText: 'Rowers' }).locator('app-message-text');
  await expect.poll(() => lines.allInnerTexts()).toEqual(expect.arrayContaining(['Hi all\nRowing is on', 'On Sunday?']));
});

/** The first question about the next new group is answered only when the returned function is called. */
async function holdGroup(): Promise<() => void> {
  let answer!: () => void;
  const isAnswered = new Promise<void>((resolve) => (answer = resolve));
  await page.route('**/v2/group/*-*', (route) => isAnswered.then(() => route.continue()), { times: 1 });
  return answer;
}

test('whoever closes the form of a new group writes on in its chat, and what Enter has ended is sent beside that', async () => {
  const group = page.locator('chat-thread:visible', { hasText: 'Divers' });
  const answer = await holdGroup();
  await createGroup('Divers');
  await page.keyboard.type('Hi all\nOn Sun');
  await group.waitFor();
  await escape();
  await page.keyboard.type('day, at');
  answer();
  await group.locator('app-message-text', { hasText: 'Hi all' }).waitFor();
  await page.keyboard.type(' nine');
  expect(await editorOf(group).innerText()).toBe('On Sunday, at nine');
  await editorOf(group).fill('');
});

test("whoever writes on in a team's new group keeps every letter, though it has been given another id", async () => {
  const group = page.locator('chat-thread:visible', { hasText: 'Judges' });
  const renameGroup = async (route: Route) => {
    const { groups } = route.request().postDataJSON() as { groups: object[] };
    await route.continue({ postData: JSON.stringify({ groups: [{ ...groups[0], group_id: crypto.randomUUID() }] }) });
  };
  await page.route('**/v2/team/t/*/groups', renameGroup, { times: 1 });
  const answer = await holdGroup();
  await button('Team options').click();
  await menuEntry('Create Group').click();
  await button('Next').click();
  await page.keyboard.type('Judges\n');
  await group.waitFor();
  await escape();
  await page.keyboard.type('We');
  answer();
  await page.keyboard.type(' meet at the boathouse', { delay: 50 });
  expect(await editorOf(group).innerText()).toBe('We meet at the boathouse');
  await editorOf(group).fill('');
});

test('what Enter has ended for a new group is sent only together with its removal from the stored draft', async () => {
  const group = page.locator('chat-thread:visible', { hasText: 'Anglers' });
  const freeSpace = await fillDisk(page, 'drafts');
  await shared.backend.control.switch('delay', 1000, { match: '/group', times: 1 });
  await createGroup('Anglers');
  await page.keyboard.type('Hi all\nOn Sunday');
  await page.locator('new-group').waitFor({ state: 'detached' });
  expect(await editorOf(group).innerText()).toMatch(/^Hi all\s+On Sunday$/);
  await freeSpace();
  await editorOf(group).fill('');
});

describe('whoever goes on in another chat keeps the keyboard there', () => {
  const writeWhile = async (answer: () => Promise<unknown>) => {
    await cellOf(page, allHands).click();
    await page.keyboard.type('I know no');
    await answer();
    await page.keyboard.type('thing');
    expect(await editorOf(column.root).innerText()).toBe('I know nothing');
    await editorOf(column.root).fill('');
  };

  test('while the phone looks for a quoted message', async () => {
    const { control } = shared.backend;
    const history: RelayJson[] = await control.history({ person: ana, conversation: weekend });
    const quoted = history.find(({ from, contentType }) => from !== ana && contentType === MessageContentType.text)!;
    await control.write({ from: ben, to: weekend, fields: quoting(quoted, 'As you said') });
    await Column.open(page, allHands);
    const chat = await Column.open(page, weekend);
    await control.switch('hold', true);
    await chat.row('As you said').getByText(quoted.msg).click();
    await writeWhile(async () => {
      await control.switch('hold', 'in-order');
      await expect.poll(chat.idsOnScreen).toContain(quoted.messageId);
    });
  });

  test("while a long chat is deleted in its person's profile", async () => {
    await Column.open(page, allHands);
    const group = await Column.open(page, weekend);
    await shared.backend.control.write({ from: cleo, to: weekend, text: 'Guess who' });
    await group.row('Guess who').getByText('Cleo Marsh').click();
    await menuEntry('Profile').click();
    await button('Delete Chat').click();
    // In one step, since a short chat takes no longer than the way to the next press.
    const goOn = (yes: HTMLElement, row: unknown) => [yes, row as HTMLElement].forEach((pressed) => pressed.click());
    await button('Yes').evaluate(goOn, await sidebar.row(allHands).elementHandle());
    await group.root.waitFor();
    await page.keyboard.type('I know nothing');
    expect(await editorOf(column.root).innerText()).toBe('I know nothing');
    await editorOf(column.root).fill('');
  });

  test('while a group is made whose form they have closed', async () => {
    await Column.open(page, allHands);
    await shared.backend.control.switch('delay', 2000, { match: '/group', times: 1 });
    await createGroup('Skaters');
    await escape();
    await writeWhile(() => sidebar.root.getByText('Skaters', { exact: true }).first().waitFor());
  });

  test('to which a notification has led them while a group is made', async () => {
    const { backend, desktop } = shared;
    await Column.open(page, allHands);
    await watchNotifications(desktop);
    await backend.control.write({ from: ben, to: ana, text: 'Are you there?' });
    await expect.poll(() => notifications(desktop)).toContainEqual(expect.stringContaining('Are you there?'));
    await backend.control.switch('delay', 2000, { match: '/group', times: 1 });
    await createGroup('Climbers');
    await escape();
    await clickLastNotification(desktop);
    await sidebar.root.getByText('Climbers', { exact: true }).first().waitFor();
    await page.keyboard.type('For you alone');
    const { root } = new Column(page, ben);
    expect(await editorOf(root).innerText()).toBe('For you alone');
    await editorOf(root).fill('');
  });

  test('while a group is made, and nobody hears the rest once theirs is deleted', async () => {
    const { control } = shared.backend;
    const asBen = (path: string, body: object) => control.request({ person: ben, method: 'POST', path, body });
    const group_id = crypto.randomUUID();
    await asBen('/v2/group', { group_id, group_name: 'Regatta', group_category: 'small' });
    await asBen(`/v2/group/add-group-member/${group_id}`, { members: [ana] });
    await Column.open(page, allHands);
    await Column.open(page, group_id);
    const answerLate = async (route: Route) => {
      await cellOf(page, group_id).waitFor({ state: 'detached' });
      await route.continue();
    };
    await page.route('**/v2/group/', answerLate, { times: 1 });
    await createGroup('Sledgers');
    await escape();
    await page.keyboard.type('I know no');
    await control.deleteGroup({ group: group_id });
    await page.getByText('Group created.').waitFor();
    await page.keyboard.type('thing of that', { delay: 100 });
    expect((await editorOf(page).allInnerTexts()).join('').trim()).toBe('');
  });
});

test.each([
  ['sent', launch, 'I do\n'],
  ['begun', design, 'I do'],
])('whoever writes on while the phone looks for a quoted message stays with their words: %s', async (_, id, words) => {
  const { control } = shared.backend;
  await control.addHistory({ conversation: id, count: 60 });
  const [quoted]: RelayJson[] = await control.history({ person: ana, conversation: id });
  await control.write({ from: ben, to: id, fields: quoting(quoted, 'Do you remember?') });
  const chat = await Column.open(page, id);
  await control.switch('hold', true);
  await chat.row('Do you remember?').getByText(quoted.msg).click();
  await chat.root.getByText('Connecting to your phone...').waitFor();
  await page.keyboard.type(words);
  await control.switch('hold', 'in-order');
  await chat.row('History 60').waitFor();
  expect(await chat.texts()).toContain('Do you remember?');
  await editorOf(chat.root).fill('');
});

test.each([[['Enter']], [['ArrowDown', 'Enter']]])(
  'words that follow a forwarded message at once go where that went: %s',
  async (keys) => {
    await Column.open(page, allHands);
    const forecast = await write('Dry until Sunday');
    await forecast.locator('.vm-meta').click({ button: 'right' });
    await menuEntry('Forward').click();
    await page.keyboard.type('Cleo');
    await page.getByRole('dialog').getByText('Cleo Marsh').waitFor();
    for (const key of keys) await page.keyboard.press(key);
    const line = `Shall we? ${keys.length}`;
    await page.keyboard.type(line);
    await editorOf(new Column(page, cleo).root).and(page.locator(':focus')).waitFor();
    await page.keyboard.press('Enter');
    await expect.poll(async () => (await textsIn(cleo)).at(-1)).toBe(line);
  },
);

describe('words to somebody whom only the back end knows go to nobody else, however slow it is', () => {
  const ways: Record<string, (stranger: string) => Promise<unknown>> = {
    'somebody whom a message names': async (stranger) => {
      const name = await write(`Ask @[${stranger}]`, { fields: { mentionUsers: { [stranger]: { name: 'Rosa' } } } });
      await name.getByText('@Rosa').click();
      await menuEntry('Send Message').click();
    },
    'somebody whose number one has': async (stranger) => {
      const order = { person: stranger, method: 'GET', path: `/v2/user/${stranger}` };
      const { body } = await shared.backend.control.request(order);
      await button('Open a new chat (shortcut Ctrl+K)').click();
      await button('Find by Phone Number').click();
      await page.keyboard.type((body as { success: { phone: string } }).success.phone);
      await page.keyboard.press('Enter');
      await page.locator('#direct_search_result').click();
    },
  };
  test.each(Object.entries(ways))('%s', async (_, meet) => {
    const { control } = shared.backend;
    await Column.open(page, allHands);
    const [stranger] = (await control.fill({ conversations: 1 })).conversationIds;
    await control.switch('delay', 1000, { match: stranger });
    await meet(stranger);
    await page.keyboard.type('Between us');
    await page.keyboard.press('Enter');
    await expect.poll(() => textsIn(stranger)).toContain('Between us');
  });
});

test('words that follow a note for another chat at once go there, while its files are made ready', async () => {
  await Column.open(page, allHands);
  await button('Attach file', column.root).click();
  await menuEntry('Note').click();
  const note = page.locator('app-notes-modal');
  await note.getByRole('group', { name: 'Create in' }).getByRole('button').click();
  await page.keyboard.type('Cleo');
  await page.locator('contact-list').getByText('Cleo Marsh').click();
  await note.locator('input[type=file]').setInputFiles('backend/samples/lake.jpg');
  await button('Save', note).click();
  await page.keyboard.type('The lake, as promised');
  await page.keyboard.press('Enter');
  await expect.poll(() => textsIn(cleo)).toContain('The lake, as promised');
});

test('a reply beside a picture is not broken off when that turns out to be lost', async () => {
  const { control } = shared.backend;
  const chat = await Column.open(page, allHands);
  await control.switch('hold', true);
  const [{ messageId, contentUrls }]: RelayJson[] = await control.write({ from: ben, to: allHands, attach: 'picture', text: '' });
  const failLate = async (route: Route) => {
    await editorOf(page.locator('app-image-modal')).getByText('It is').waitFor();
    await route.fulfill({ status: 500 });
  };
  await page.route(`**${new URL(contentUrls![0]).pathname}*`, failLate);
  await control.switch('hold', 'in-order');
  await button('Photo', chat.root.locator(`[data-message-id="${messageId}"]`)).click();
  const viewer = page.locator('app-image-modal');
  await button('Show chat', viewer).click();
  await editorOf(viewer).and(page.locator(':focus')).waitFor();
  await page.keyboard.type('It is lovely, and I would go there again', { delay: 50 });
  expect(await editorOf(viewer).innerText()).toBe('It is lovely, and I would go there again');
  await button('Ok').click();
  await viewer.waitFor({ state: 'detached' });
});

test('the browser, which a slow server opens late, waits until a sentence to somebody is written', async () => {
  const { desktop } = shared;
  const answerLate = async (route: Route) => {
    await editorOf(column.root).getByText('Nobody else').waitFor();
    await route.continue();
  };
  await page.route('**/auth/authorize', answerLate, { times: 1 });
  await button('Team options').click();
  await menuEntry('Manage Team').click();
  await editorOf(column.root).click();
  await page.keyboard.type('Nobody else needs to know', { delay: 60 });
  expect((await desktop.state()).opened.join()).not.toContain('velmora-auth');
  await desktop.opened(/velmora-auth/);
  await page.keyboard.press('Enter');
});

test('without a list beside it, a column keeps the keyboard on Escape', async () => {
  await Column.open(page, allHands);
  await resizeWindow(page, 560);
  await editorOf(column.root).click();
  await escape();
  await page.keyboard.type('still here');
  await expect.poll(() => editorOf(column.root).innerText()).toBe('still here');
});

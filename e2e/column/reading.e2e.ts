import { MessagePayloadType } from '@core/records';
import type { Locator } from 'playwright-core';
import { cellOf } from '../support/chat-page';
import { Column } from '../support/column';
import { editorOf, send, write as type } from '../support/composer';
import { seeded, shareSignedIn } from '../support/signed-in';
import { Thread } from '../support/thread';

const shared = shareSignedIn({ backend: { manner: 'receives' } });
const { ana, ben, cleo, dov, design, weekend, allHands, launch } = seeded;

const numbered = (text: string, count: number) => Array.from({ length: count }, (_, index) => `${text} ${index + 1}`);

async function write(from: string, to: string, text: string, count?: number): Promise<string[]> {
  return (await shared.backend.control.write({ from, to, text, count })).map(({ messageId }) => messageId);
}

/** The receipts of that kind which the person's phone has got from Ana's desktop. */
async function acknowledged(person: string, type: MessagePayloadType): Promise<string[]> {
  const receipts = await shared.backend.control.receipts({ person });
  const fromDesktop = receipts.filter((receipt) => receipt.fromLinkId === ana && receipt.from !== ana && receipt.type === type);
  return [...new Set(fromDesktop.map(({ messageId }) => messageId))].sort();
}

/** A receipt for a later message proves that none is still on its way for an earlier one. */
async function receiptsHaveArrived(): Promise<void> {
  const [probe] = await write(cleo, design, 'Probe');
  await expect.poll(() => acknowledged(cleo, MessagePayloadType.ackDeliver)).toContain(probe);
}

test('"read" goes out only for what was on a focused screen', async () => {
  const { page, desktop } = shared;
  const readByAna = () => acknowledged(cleo, MessagePayloadType.ackRead);
  const unreadBadge = page.locator(`[id="unread_${cleo}"]`).first();
  const ids = await write(cleo, ana, 'Waiting', 60);
  await expect.poll(() => unreadBadge.textContent()).toBe('60');
  expect(await readByAna()).toEqual([]);

  const column = await Column.open(page, cleo);
  await column.row('Waiting 1').getByText('New Messages').waitFor();
  await expect.poll(async () => (await column.idsOnScreen()).sort().join() === (await readByAna()).join()).toBe(true);
  const seenAtOpening = await readByAna();
  expect(seenAtOpening).toEqual(ids.slice(0, seenAtOpening.length).sort());
  await expect.poll(() => unreadBadge.textContent()).toBe(String(60 - seenAtOpening.length));
  expect(await column.latestButton.textContent()).toBe('9+ New messages');

  async function expectNothingMoreRead() {
    await receiptsHaveArrived();
    expect(await readByAna()).toEqual(seenAtOpening);
  }

  await desktop.blur();
  await page.waitForFunction(() => localStorage.getItem('browser_window') === 'blur');
  await expect.poll(() => column.scrollTo('bottom').then(column.idsOnScreen)).toContain(ids.at(-1));
  await expectNothingMoreRead();

  await page.keyboard.press('Escape');
  await page.locator('.disabled-ct').waitFor();
  await desktop.focus();
  await expectNothingMoreRead();

  await Column.open(page, cleo);
  await expect.poll(readByAna).toContain(ids.at(-1));
  expect(await readByAna()).not.toContain(ids[30]);

  const [live] = await write(cleo, ana, 'While she looks');
  await expect.poll(readByAna).toContain(live);
  expect(await column.idsOnScreen()).toContain(live);

  // A sender's name at the lower edge is not yet the message. From the end she would be taken to it.
  await write(ana, cleo, 'In between');
  await column.row('In between').waitFor();
  await column.list.evaluate((list) => list.scrollBy(0, -100));
  await desktop.blur();
  await page.waitForFunction(() => localStorage.getItem('browser_window') === 'blur');
  const [below] = await write(cleo, ana, 'Below the edge');
  const bubble = column.rows.filter({ hasText: 'Below the edge' }).locator('.vm-bubble');
  await bubble.evaluate((bubble) => {
    const list = bubble.closest('app-message-list')!;
    list.scrollBy(0, bubble.getBoundingClientRect().top - list.getBoundingClientRect().bottom);
  });
  await desktop.focus();
  await receiptsHaveArrived();
  expect(await readByAna()).not.toContain(below);
  await column.scrollTo('bottom');
  await expect.poll(readByAna).toContain(below);
});

test('nothing counts as read in a conversation that something covers, until it is uncovered', async () => {
  const { page, backend } = shared;
  const readByAna = () => acknowledged(dov, MessagePayloadType.ackRead);
  const [{ messageId }] = await backend.control.write({ from: dov, to: ana, text: 'A lake', attach: 'picture' });
  const column = await Column.open(page, dov);
  await expect.poll(readByAna).toContain(messageId);
  const escape = () => page.keyboard.press('Escape');
  const covers = {
    'app-image-modal': () => column.row('A lake').getByRole('button', { name: 'Photo', exact: true }).click(),
    'thread-view-float-shell app-thread-hero': () => Thread.openFrom(column.row('A lake')),
    'app-information-cell:not(.app-column--offscreen)': () => column.root.locator('app-column-header .subject').click(),
  };

  for (const [selector, cover] of Object.entries(covers)) {
    await cover();
    await page.locator(selector).waitFor();
    const [covered] = await write(dov, ana, 'Covered');
    await column.root.locator(`app-message-list-row[data-message-id="${covered}"]`).waitFor({ state: 'attached' });
    await column.scrollTo('bottom');
    await receiptsHaveArrived();
    expect(await readByAna(), selector).not.toContain(covered);
    await escape();
    await expect.poll(readByAna, { message: selector }).toContain(covered);
  }

  // The thread within the viewer is not covered by it, and reads while it shows.
  await covers['app-image-modal']();
  await page.getByRole('button', { name: 'Show chat' }).click();
  await page.locator('app-preview-thread app-thread-view[aria-busy="false"]').waitFor();
  await page.getByRole('button', { name: 'Hide chat' }).click();
  const [reply] = await backend.control.write({ from: dov, to: ana, text: 'Beside it', threadId: messageId });
  await page.locator('app-preview-thread').getByText('Beside it').waitFor({ state: 'attached' });
  await receiptsHaveArrived();
  expect(await readByAna()).not.toContain(reply.messageId);
  await page.getByRole('button', { name: 'Show chat' }).click();
  await expect.poll(readByAna).toContain(reply.messageId);
  await escape();
  await page.locator('app-image-modal').waitFor({ state: 'detached' });
});

test('the button for the latest messages stops at the first unread one, and then leads on', async () => {
  const { page, backend } = shared;
  const column = await Column.open(page, ben);
  const ids = await write(ben, ana, 'Old', 40);
  await expect.poll(column.idsOnScreen).toContain(ids.at(-1));
  await backend.control.read({ person: ana, conversation: ben });
  await page.locator(`[id="unread_${ben}"]`).waitFor({ state: 'detached' });
  const marked = column.root.locator(`app-message-list-row[data-message-id="${ids[5]}"]`);
  await column.scrollTo('top');
  await backend.control.markUnread({ person: ana, messageId: ids[20] });
  await column.latestButton.getByText('1 New message').waitFor();

  await column.latestButton.evaluate((button: HTMLElement) => [button.click(), button.click()]);
  await expect.poll(column.idsOnScreen).toContain(ids[20]);
  await receiptsHaveArrived();
  expect(await column.idsOnScreen()).toContain(ids[20]);

  await marked.scrollIntoViewIfNeeded();
  await backend.control.markUnread({ person: ana, messageId: ids[5] });
  await column.latestButton.getByText('1 New message').click();
  await expect.poll(column.idsOnScreen).toContain(ids.at(-1));
  await backend.control.read({ person: ana, conversation: ben });
});

test.each<[string, () => unknown, () => unknown]>([
  ['the line was dead', () => shared.backend.control.switch('offline', 'broker'), () => shared.backend.control.reset('offline')],
  [
    'the computer slept',
    () => shared.desktop.sleep(),
    // A shorter sleep can't be told from a busy moment.
    () => new Promise((isLong) => setTimeout(isLong, 7000)).then(() => shared.desktop.wake()),
  ],
  [
    'the program was off',
    () => shared.desktop.stop(),
    async () => {
      shared.page = await shared.desktop.start();
      await Column.open(shared.page, design);
    },
  ],
])(
  'whoever watches a conversation at its end is led to the first of forty that were written while %s',
  async (_, leave, comeBack) => {
    const watched = await Column.open(shared.page, design);
    const before = await write(ben, design, 'Before', 25);
    await expect.poll(() => watched.scrollTo('bottom').then(watched.idsOnScreen)).toContain(before.at(-1));
    await leave();
    const ids = await write(ben, design, 'Meanwhile', 40);
    await comeBack();

    const column = new Column(shared.page, design);
    await column.latestButton.getByText('9+ New messages').waitFor();
    const first = column.root.locator(`app-message-list-row[data-message-id="${ids[0]}"]`);
    await first.getByText('New Messages').waitFor();
    await receiptsHaveArrived();
    const onScreen = await column.idsOnScreen();
    expect(onScreen).toContain(ids[0]);
    const read = async () => (await acknowledged(ben, MessagePayloadType.ackRead)).filter((id) => ids.includes(id));
    await expect.poll(read).toEqual(ids.filter((id) => onScreen.includes(id)).sort());
    await shared.backend.control.read({ person: ana, conversation: design });
    // Where the next case finds it.
    await expect.poll(() => column.scrollTo('bottom').then(column.idsOnScreen)).toContain(ids.at(-1));
  },
);

test('whoever has read on on the phone while the line was dead is led to what is still unread', async () => {
  const { control } = shared.backend;
  const column = await Column.open(shared.page, design);
  const before = await write(ben, design, 'Before', 25);
  await expect.poll(() => column.scrollTo('bottom').then(column.idsOnScreen)).toContain(before.at(-1));
  await control.switch('offline', 'broker');
  const readThere = await write(ben, design, 'Read there', 40);
  const heldThere = async () => (await control.history({ person: ana, conversation: design })).map(({ messageId }) => messageId);
  await expect.poll(heldThere).toContain(readThere.at(-1));
  await control.read({ person: ana, conversation: design });
  const ids = await write(ben, design, 'Unread', 40);
  await control.reset('offline');

  await expect.poll(column.idsOnScreen).toContain(ids[0]);
  await column.row('Unread 1').getByText('New Messages').waitFor();
  await receiptsHaveArrived();
  expect(await acknowledged(ben, MessagePayloadType.ackRead)).not.toContain(ids.at(-1));
  await control.read({ person: ana, conversation: design });
  await expect.poll(() => column.scrollTo('bottom').then(column.idsOnScreen)).toContain(ids.at(-1));
});

test('whoever writes while sixty messages of the meantime come in stays with their words', async () => {
  const { control } = shared.backend;
  const column = await Column.open(shared.page, design);
  const before = await write(ben, design, 'Before', 25);
  await expect.poll(() => column.scrollTo('bottom').then(column.idsOnScreen)).toContain(before.at(-1));
  await control.switch('offline', 'broker');
  const ids = await write(ben, design, 'Meanwhile', 60);
  await send(column.root, 'I am back', 'What is new?');
  await control.reset('offline');

  const lastInSight = async () => {
    const [texts, messageIds, onScreen] = [await column.texts(), await column.messageIds(), await column.idsOnScreen()];
    return texts.filter((_, index) => onScreen.includes(messageIds[index])).slice(-3);
  };
  await expect.poll(lastInSight).toEqual(['Meanwhile 60', 'I am back', 'What is new?']);
  await column.latestButton.getByText('9+ New messages').waitFor();
  await receiptsHaveArrived();
  expect(await acknowledged(ben, MessagePayloadType.ackRead)).not.toContain(ids[30]);
  await control.read({ person: ana, conversation: design });
});

const windowIs = (state: string) =>
  shared.page.waitForFunction((state) => localStorage.getItem('browser_window') === state, state);

test.each<[string, () => Promise<unknown>, () => Promise<unknown>]>([
  ['another window', () => shared.desktop.blur().then(() => windowIs('blur')), () => shared.desktop.focus()],
  ['a dialog', () => shared.page.keyboard.press('ControlOrMeta+k'), () => shared.page.keyboard.press('Escape')],
])('whoever left a conversation at its end for %s comes back to what was written since', async (_, leave, comeBack) => {
  const column = await Column.open(shared.page, ben);
  const before = await write(ana, ben, 'Before', 25);
  await expect.poll(column.idsOnScreen).toContain(before.at(-1));
  await leave();
  const [answer] = await write(ben, ana, 'An answer');
  await column.latestButton.getByText('1 New message').waitFor();
  await comeBack();
  await expect.poll(() => acknowledged(ben, MessagePayloadType.ackRead)).toContain(answer);
  expect(await column.idsOnScreen()).toContain(answer);

  // Unless they have looked for something further up meanwhile.
  await leave();
  const [another] = await write(ben, ana, 'Another');
  await column.latestButton.getByText('1 New message').waitFor();
  await column.scrollTo('top');
  await comeBack();
  const [probe] = await write(ben, ana, 'Probe');
  await expect.poll(() => acknowledged(ben, MessagePayloadType.ackDeliver)).toContain(probe);
  expect(await column.idsOnScreen()).not.toContain(another);
  await column.latestButton.click();
  // The next case counts what is new from here on.
  await expect.poll(() => acknowledged(ben, MessagePayloadType.ackRead)).toEqual(expect.arrayContaining([another, probe]));
});

describe('the button for new messages', () => {
  /** Presses it for as long as it is offered. */
  async function expectButtonToShowAll(root: Locator, writer: string, ids: string[]): Promise<void> {
    const button = root.locator('.latest-messages-button');
    const unread = async () => {
      // It may go of itself under the pointer. A click on the locator would wait for the next one.
      for (const shown of await button.elementHandles()) await shown.click().catch(() => undefined);
      const read = await acknowledged(writer, MessagePayloadType.ackRead);
      return ids.filter((id) => !read.includes(id));
    };
    await expect.poll(unread).toEqual([]);
    // At the end of the column, where the next case finds it. What comes in below while one scrolls leaves the end further down.
    const list = root.locator('.chat-thread-content');
    const toEnd = () => list.evaluate((list) => list.scrollTo(0, list.scrollHeight));
    await expect.poll(() => toEnd().then(() => button.count())).toBe(0);
  }

  test.each<[string, string, () => Promise<unknown>, () => Promise<unknown>]>([
    ['the window', launch, () => shared.desktop.blur().then(() => windowIs('blur')), () => shared.desktop.focus()],
    ['the column', design, () => shared.page.keyboard.press('Escape'), () => cellOf(shared.page, design).click()],
  ])('leads whoever has left %s to each of forty', async (_, group, leave, comeBack) => {
    const column = await Column.open(shared.page, group);
    const before = await write(ben, group, 'Before', 25);
    await expect.poll(column.idsOnScreen).toContain(before.at(-1));
    await leave();
    const ids = await write(ben, group, 'Meanwhile', 40);
    await column.latestButton.getByText('9+ New messages').waitFor();
    await comeBack();
    await expectButtonToShowAll(column.root, ben, ids);
    await shared.page.locator(`[id="unread_${group}"]`).waitFor({ state: 'detached' });
  });

  test('leads from the first unread message to the newest, and then back up to those between', async () => {
    const ids = await write(ben, launch, 'Many', 60);
    await shared.page.locator(`[id="unread_${launch}"]`).getByText('60').waitFor();
    const column = await Column.open(shared.page, launch);
    await expect.poll(column.idsOnScreen).toContain(ids[0]);
    await column.latestButton.getByText('9+ New messages').click();
    await expect.poll(column.idsOnScreen).toContain(ids.at(-1));
    expect(await acknowledged(ben, MessagePayloadType.ackRead)).not.toContain(ids[30]);

    // A small step up stays one, and from further up the button leads down again, as its arrow says.
    await column.root.locator('.has-news-above').waitFor();
    const end = await column.list.evaluate((list) => (list.scrollBy(0, -35), list.scrollTop));
    await receiptsHaveArrived();
    expect(await column.list.evaluate((list) => list.scrollTop)).toBe(end);
    await column.list.evaluate((list) => list.scrollBy(0, -300));
    await column.root.locator('.messages:not(.has-news-above)').waitFor();
    await column.latestButton.click();
    await expect.poll(column.idsOnScreen).toContain(ids.at(-1));
    await expectButtonToShowAll(column.root, ben, ids);
  });

  test('leads back up to those that were scrolled past', async () => {
    const ids = await write(cleo, weekend, 'Passed', 100);
    await shared.page.locator(`[id="unread_${weekend}"]`).getByText('99+').waitFor();
    const column = await Column.open(shared.page, weekend);
    await expect.poll(() => column.scrollTo('bottom').then(column.idsOnScreen)).toContain(ids.at(-1));
    await expectButtonToShowAll(column.root, cleo, ids);
  });

  test('does so in a thread', async () => {
    const column = await Column.open(shared.page, weekend);
    const [threadId] = await write(ben, weekend, 'Which boat?');
    const thread = await Thread.openFrom(column.row('Which boat?'));
    const reply = async (text: string, count: number) =>
      (await shared.backend.control.write({ from: ben, to: weekend, threadId, text, count })).map(({ messageId }) => messageId);
    await reply('Before', 25);
    await thread.row('Before 25').waitFor();
    await shared.desktop.blur();
    await windowIs('blur');
    const ids = await reply('Meanwhile', 40);
    await thread.root.getByText('9+ New messages').waitFor();
    await shared.desktop.focus();
    await expectButtonToShowAll(thread.root, ben, ids);
    await shared.page.keyboard.press('Escape');
  });
});

test('what passes through a watched column at its bottom is read, also when the machine is busy', async () => {
  const { page } = shared;
  // With nothing unread, so the column opens at its end.
  const column = await Column.open(page, dov);
  const session = await page.context().newCDPSession(page);
  await session.send('Emulation.setCPUThrottlingRate', { rate: 4 });
  // Pictures, cards and reactions make the list grow between two frames, just when the next message comes.
  const growth = await column.rows.first().evaluate((row) => {
    let height = 0;
    return Number(setInterval(() => (row.style.paddingTop = `${(height += 12)}px`), 1));
  });
  const ids = await write(dov, ana, 'Burst', 60);
  await expect.poll(column.idsOnScreen).toContain(ids.at(-1));
  await page.evaluate(clearInterval, growth);
  await session.send('Emulation.setCPUThrottlingRate', { rate: 1 });
  await expect.poll(() => acknowledged(dov, MessagePayloadType.ackRead)).toEqual(expect.arrayContaining(ids));

  // The reaction to the last message makes room for itself.
  await column.list.evaluate((list) => list.scrollBy(0, -20));
  await column.row('Burst 60').locator('.vm-bubble').hover();
  await column.row('Burst 60').getByRole('button', { name: 'Add reaction' }).click();
  await page.locator('app-reaction-strip').getByRole('button', { name: '👍' }).click();
  const reaction = column.row('Burst 60').locator('.vm-reaction').first();
  const isWhole = () =>
    reaction.evaluate(
      (chip) => chip.getBoundingClientRect().bottom <= chip.closest('app-message-list')!.getBoundingClientRect().bottom,
    );
  await expect.poll(isWhole).toBe(true);
});

test.each([
  ['side by side', true],
  ['in one column', false],
])(
  'six conversations clicked through fast %s, while someone writes in one, each show their own',
  async (name, isSplitView) => {
    const { desktop } = shared;
    if (!isSplitView) {
      await desktop.page.evaluate(() =>
        localStorage.setItem('velmora:preferences', JSON.stringify({ isActivateMultipleThread: false })),
      );
      await desktop.page.reload();
    }
    const { page } = desktop;
    const quiet: string[] = [ana, dov, weekend, allHands, seeded.launch];
    for (const id of quiet) await write(id === dov ? dov : ana, id === dov ? ana : id, `${id} ${name}`, 3);
    await page.locator(`[id="convo_${dov}"]`).first().waitFor();
    const drafts = new Map<string, string>([
      [dov, 'Dear Dov'],
      [weekend, 'Dear all'],
    ]);
    for (const [id, draft] of drafts) await type((await Column.open(page, id)).root, draft);
    await Column.open(page, ben);

    const writing = (async () => {
      for (const text of numbered(name, 20)) await write(ben, ana, text);
    })();
    const strays = await page.evaluate(
      async (ids) => {
        const strays = new Set<string>();
        for (let click = 0; click < 48; click++) {
          document.getElementById(`convo_${ids[click % ids.length]}`)!.click();
          for (let frame = click % 5; frame > 0; frame--) {
            await new Promise(requestAnimationFrame);
            for (const bubble of document.querySelectorAll('.vm-text__line')) {
              const owner = ids.find((id) => bubble.textContent.includes(id));
              if (owner && !bubble.closest(`[data-conversation-id="${owner}"]`)) strays.add(bubble.textContent);
            }
          }
        }
        return [...strays];
      },
      [...quiet, ben],
    );
    await writing;
    expect(strays).toEqual([]);

    const written = await new Column(page, ben).landed();
    await expect.poll(() => written.scrollTo('bottom').then(written.texts)).toContain(`${name} 20`);
    await expect.poll(() => written.scrollTo('top').then(written.texts)).toContain(`${name} 1`);
    expect((await written.texts()).slice(-20)).toEqual(numbered(name, 20));
    for (const id of quiet) {
      const column = await Column.open(page, id);
      await expect.poll(async () => (await column.texts()).slice(-3)).toEqual(numbered(`${id} ${name}`, 3));
      await expect.poll(() => editorOf(column.root).textContent()).toBe(drafts.get(id) ?? '');
      // The next case starts with what was begun here.
      await editorOf(column.root).press('ControlOrMeta+A');
      await page.keyboard.press('Delete');
    }
    expect(await desktop.pageErrors()).toEqual([]);
  },
  300_000,
);

import type { Locator } from 'playwright-core';
import { contentOf, MessageLayout, type MessageContent, quoteOf, QuoteType, type RelayJson } from '@core/records';
import { editOf, note } from '../../backend/device/drafts';
import { barriersIn } from '../support/accessibility';
import { Column } from '../support/column';
import { editorOf } from '../support/composer';
import { fillDisk, storedRow } from '../support/database';
import { seeded, shareSignedIn } from '../support/signed-in';
import { Thread } from '../support/thread';

const { allHands, ana, ben, cleo, design, weekend } = seeded;
const shared = shareSignedIn({ program: { deployment: { featureFlags: { hideNoteEntry: false } } } });

const noteWindow = () => shared.page.locator('app-notes-modal');
const hero = () => shared.page.locator('app-note-hero');
const button = (within: Locator, name: string) => within.getByRole('button', { name, exact: true });
const title = (within: Locator) => within.getByRole('textbox', { name: 'Title' });
const description = (within: Locator) => within.getByRole('textbox', { name: 'Add description' });
const choose = (name: string) => shared.page.getByRole('menuitem', { name, exact: true }).click();
const press = (key: string) => shared.page.keyboard.press(key);
const type = (text: string) => shared.page.keyboard.type(text);
const heldBy = (person: string, conversation: string) => shared.backend.control.history({ person, conversation });

afterEach(async () => expect(await shared.desktop.pageErrors()).toEqual([]));

async function receiveTask(content: MessageContent & { title: string }, more: Partial<RelayJson> = {}): Promise<RelayJson> {
  const fields = note(
    { details: 'For four, from **six**.', noteType: 'Task', ...content },
    { linkId: ana, fullName: 'Ana Ruiz' },
  );
  const [task] = await shared.backend.control.write({ from: ben, to: design, text: '', fields: { ...fields, ...more } });
  return task;
}

async function cleosCopyOf({ messageId }: RelayJson): Promise<MessageContent> {
  return contentOf((await heldBy(cleo, design)).find((message) => message.messageId === messageId) ?? {});
}

function cleosNoteWithAttachments(conversation: string, noteTitle: string): Promise<[RelayJson, RelayJson[]]> {
  return vi.waitFor(async () => {
    const messages = await heldBy(cleo, conversation);
    const root = messages.find((message) => contentOf(message).title === noteTitle)!;
    const attachments = messages.filter(({ threadId, layout }) => threadId === root.messageId && layout === MessageLayout.note);
    expect(attachments).not.toEqual([]);
    return [root, attachments];
  }, 90_000);
}

async function openTask(taskTitle: string): Promise<void> {
  await button((await Column.open(shared.page, design)).root, taskTitle).click();
  await description(hero()).waitFor();
}

async function openBlankNote(column: Locator): Promise<void> {
  await button(column, 'Attach file').click();
  await choose('Note');
  await description(noteWindow()).waitFor();
}

it('shows a received task as a card with its properties and attachments', async () => {
  const { page, backend } = shared;
  const column = await Column.open(page, design);
  const task = await receiveTask({
    title: 'Book the boat',
    priority: 'HIGH',
    allDay: 20260305,
    assignedTo: cleo,
    labels: ['trip'],
  });
  const attach = { from: ben, to: design, threadId: task.messageId, fields: { layout: MessageLayout.note } };
  await backend.control.write({ ...attach, text: 'Quote', count: 5 });
  await backend.control.write({ ...attach, text: '', attach: 'file' });
  const [picture] = await backend.control.write({ ...attach, text: '', attach: 'picture' });

  const card = column.row('Book the boat');
  const places = () => card.getByRole('listitem').allTextContents();
  await expect.poll(async () => (await places()).at(-1)).toMatch(/\+2 more/);
  await card.getByRole('listitem').first().locator('img').waitFor();
  expect(await barriersIn(page)).toEqual([]);
  expect((await card.locator('.vm-chip').allInnerTexts()).map((text) => text.trim())).toEqual(['High', 'Mar 05, 2026', 'trip']);
  await backend.control.delete({ person: ben, messageId: picture.messageId });
  await expect.poll(async () => (await places()).at(-1)).toMatch(/Quote 1/);
});

it('lets a task be toggled and edited at the top of its thread, for every member', async () => {
  const { page, backend } = shared;
  const column = await Column.open(page, design);
  const task = await receiveTask({ title: 'Book a boat', priority: 'HIGH', labels: ['trip'] });
  await column.row('Book a boat').locator('app-note-details-preview').click();
  await description(hero()).waitFor();
  await press('Escape');
  await column.row('Book a boat').locator('app-note-kind').click();
  await description(hero()).waitFor();
  await hero().getByRole('checkbox', { name: 'Done' }).click();
  await button(hero(), 'Remove trip').click();
  await button(hero(), 'Add date').click();
  await page.locator('app-day-picker').waitFor();
  await press('Escape');
  await button(hero(), 'Add Labels').click();
  await hero().getByLabel('Add label').fill('sea');
  await press('Enter');
  await press('Tab');
  await expect
    .poll(() => cleosCopyOf(task))
    .toMatchObject({ taskStatus: 1, labels: ['sea'], priority: 'HIGH', title: 'Book a boat' });
  const edit = (await backend.control.received({ person: cleo })).findLast(({ messageId }) => messageId === task.messageId)!;
  expect([edit.fromLinkId, quoteOf(edit).quoteType, edit.target]).toEqual([ana, 'Edited', [ana]]);

  // Somebody else's change arrives in the middle of a sentence: neither is lost.
  await description(hero()).click();
  await press('Control+End');
  await type(' Bring');
  const fields = editOf(edit, { contentJson: { ...contentOf(edit), title: 'Book the ferry' } });
  await backend.control.write({ from: ben, to: design, text: '', fields });
  await expect.poll(() => title(hero()).inputValue()).toBe('Book the ferry');
  await type(' towels.');
  await press('Escape');
  await expect
    .poll(() => cleosCopyOf(task))
    .toMatchObject({ title: 'Book the ferry', details: 'For four, from **six**. Bring towels.' });

  // And so is what both have written into the same list.
  const rewrite = async (details: string) => {
    const label = details.split('- ').at(-1)!;
    const contentJson = { ...(await cleosCopyOf(task)), details, labels: [label] };
    await backend.control.write({ from: ben, to: design, text: '', fields: editOf(edit, { contentJson }) });
    await button(hero(), `Remove ${label}`).waitFor();
  };
  await rewrite('- Bread');
  await description(hero()).click();
  await press('Control+End');
  await press('Enter');
  await type('Cheese');
  await rewrite('- Bread\n- Wine');
  await press('Escape');
  await expect.poll(async () => (await cleosCopyOf(task)).details).toBe('*   Bread\n*   Wine\n*   Cheese');
  // The arrows move the caret, although the note is a message among others.
  await description(hero()).getByText('Wine').click();
  await press('ArrowUp');
  await press('End');
  await rewrite('- Bread\n- Wine\n- Cheese\n- Salt');
  await type(' rolls');
  await press('Escape');
  await expect.poll(async () => (await cleosCopyOf(task)).details).toBe('*   Bread rolls\n*   Wine\n*   Cheese\n*   Salt');

  // Escape has only left the editor. What is typed when the thread closes is saved too.
  await description(hero()).click();
  await press('Control+End');
  await type(' And');
  await button(hero(), 'Remove Salt').click();
  await type(' hats.');
  await hero().getByLabel('Add label').click();
  await type('cold');
  await press('Control+w');
  await hero().waitFor({ state: 'detached' });
  const saved = { details: expect.stringMatching(/Salt And hats\.$/) as string, labels: ['cold'] };
  await expect.poll(() => cleosCopyOf(task)).toMatchObject(saved);
  await column.row('Book the ferry').locator('app-note-kind.is-done').waitFor();

  for (const field of [title, description]) {
    await openTask('Book the ferry');
    await field(hero()).click();
    await press('Escape');
    await field(hero()).and(page.locator(':not(:focus)')).waitFor();
    await press('Escape');
    await hero().waitFor({ state: 'detached' });
  }
});

it('writes a task from nothing, and Escape in its pickers never closes the window', async () => {
  const { page } = shared;
  const column = await Column.open(page, design);
  await receiveTask({ title: 'Paint the shed', labels: ['garden', 'Autumn'] });
  await openBlankNote(column.root);
  const form = noteWindow();
  await page.keyboard.insertText('Rake\nthe leaves');
  await button(form, 'Note').click();
  await choose('Task');
  await button(form, 'More Properties').click();
  await button(form, 'Add date').click();
  await page.locator('.mat-calendar-body-cell', { hasText: /^\s*15\s*$/ }).click();

  const pickers: [open: () => Promise<unknown>, shown: string][] = [
    [() => form.getByRole('button', { name: /^\w{3} 15/ }).click(), 'app-day-picker'],
    [() => button(form, 'Add time').click(), 'app-time-picker'],
    [() => button(form, 'Add priority').click(), 'app-menu'],
    [() => button(form, 'Add people').click(), 'participant-list-modal'],
    [() => button(form, 'Add Labels').click(), '.mat-mdc-autocomplete-visible'],
    [() => description(form).pressSequentially('Ask @'), 'app-mention-list'],
  ];
  for (const [open, shown] of pickers) {
    await open();
    await page.locator(shown).waitFor();
    await press('Escape');
    await page.locator(shown).waitFor({ state: 'detached' });
    expect(await title(form).inputValue(), shown).toBe('Rake the leaves');
  }

  await press('Backspace');
  await type('or @');
  await page.locator('app-mention-list').waitFor();
  await press('Enter');
  await type('first\n- front\nback');
  await button(form, 'Add time').click();
  await page.locator('app-time-picker').getByLabel('Time').fill('14:07');
  await press('Enter');
  await button(form, 'Add priority').click();
  await choose('Low');
  await button(form, 'Add assignee').click();
  await page.getByRole('option', { name: /Ben Ode/ }).click();
  await form.getByLabel('Add label').pressSequentially('aut');
  await expect.poll(() => page.locator('mat-option:visible').allInnerTexts()).toEqual(['Autumn']);
  // The list forgets which one was marked when it has just been drawn.
  const markFirst = () => press('ArrowDown').then(() => page.locator('.mat-mdc-option-active').count());
  await expect.poll(markFirst).toBe(1);
  await press('Enter');
  await button(form, 'Remove Autumn').waitFor();
  await type('dry');
  // Out of the field, and out of the window, which keeps what was written.
  await press('Escape');
  await button(form, 'Remove dry').waitFor();
  await press('Escape');
  await form.waitFor({ state: 'detached' });
  await openBlankNote(column.root);
  await button(form, 'Add Labels').click();
  await type('outdoors');
  const file = (text: string) => ({ name: 'list.txt', mimeType: 'text/plain', buffer: Buffer.from(text) });
  await form.locator('input[type=file]').setInputFiles([file('not this one'), file('rake')]);
  await form.locator('app-file-tile').first().getByRole('button', { name: 'Remove' }).click();
  await button(form, 'Save').click();

  await column.row('Rake the leaves').locator('app-attachment-card').waitFor();
  const [task, attachments] = await cleosNoteWithAttachments(design, 'Rake the leaves');
  expect(contentOf(task)).toEqual({
    title: 'Rake the leaves',
    details: expect.stringMatching(new RegExp(`^Ask or @\\[${ben}\\] first\\s+\\* +front\\n\\* +back$`)) as string,
    noteType: 'Task',
    taskStatus: 0,
    timestamp: new Date(new Date().setDate(15)).setHours(14, 7, 0, 0),
    priority: 'LOW',
    assignedTo: ben,
    followers: [ana, ben],
    labels: ['Autumn', 'dry', 'outdoors'],
    includes: { [task.from]: task.modifyAt },
    changes: [expect.objectContaining({ from: task.from, modifyAt: task.modifyAt })],
  });
  expect(task.target).toEqual([ana, ben]);
  expect(attachments.map((attachment) => contentOf(attachment).size)).toEqual([4]);
});

it('attaches a note to a task, where it stays when it is edited', async () => {
  const { page, backend } = shared;
  const column = await Column.open(page, design);
  const task = await receiveTask({ title: 'Mend the fence' });
  const card = column.row('Mend the fence');
  await button(column.root, 'Mend the fence').click();
  const thread = page.locator('chat-thread:has(app-thread-hero)');
  await description(hero()).waitFor();
  await button(thread, 'Add attachment').hover();
  await choose('Inline composer');
  await openBlankNote(thread);
  await title(noteWindow()).fill('Nails');
  await press('Shift+Tab');
  await type('Rust');
  await button(noteWindow(), 'Save').click();
  const [, [attached]] = await cleosNoteWithAttachments(design, 'Mend the fence');

  await thread.locator('app-rail-tile').click();
  await expect.poll(() => title(hero()).inputValue()).toBe('Nails');
  await title(hero()).fill('Long nails');
  await press('Tab');
  // Not to the chat around the note.
  await type('proof');
  await press('Escape');
  await expect.poll(() => cleosCopyOf(attached)).toMatchObject({ title: 'Long nails', details: 'Rustproof' });
  await press('Control+w');
  await card.locator('app-attachment-card', { hasText: 'Long nails' }).waitFor();
  await thread.waitFor({ state: 'detached' });

  const place = { threadId: attached.messageId, fields: { layout: MessageLayout.note } };
  const [picture] = await backend.control.write({ from: ben, to: design, text: '', attach: 'picture', ...place });
  await card.locator('.vm-bubble').click({ button: 'right' });
  await choose('Delete');
  await page.getByRole('checkbox', { name: 'Include attachments?', checked: true }).waitFor();
  await page.getByRole('button', { name: 'Yes' }).click();
  const deleted = async () =>
    (await backend.control.received({ person: cleo }))
      .filter((message) => quoteOf(message).quoteType === QuoteType.deleted)
      .map(({ messageId }) => messageId);
  const ids = [task, attached, picture].map(({ messageId }) => messageId);
  await expect.poll(deleted).toEqual(expect.arrayContaining(ids));
});

it('makes a note of a message in another conversation, and keeps it through a full disk', async () => {
  const { page, backend } = shared;
  const column = await Column.open(page, design);
  const gateCode = 'The gate code is on the board';
  const receive = async (text: string) => (await backend.control.write({ from: ben, to: design, text }))[0].messageId;
  const addToNote = async (text: string) => {
    await column.row(text).locator('.vm-bubble').click({ button: 'right' });
    await choose('Add to note');
    await noteWindow().getByText(text).waitFor();
  };
  const leave = async () => {
    await press('Escape');
    await noteWindow().waitFor({ state: 'detached' });
  };
  await openBlankNote(column.root);
  await type('Oil the hinges');
  await leave();
  const messageIds = [await receive('The key is under the mat'), await receive(gateCode)];
  await addToNote('The key is under the mat');
  await type('Bad place');
  await leave();
  await addToNote(gateCode);
  await type('Never mind');
  await leave();
  await addToNote(gateCode);
  await expect.poll(() => title(noteWindow()).inputValue()).toBe('Never mind');

  // What is written outlasts its message, in the window and behind it, and takes no other note's place.
  for (const messageId of messageIds) await backend.control.delete({ person: ben, messageId });
  await noteWindow().getByText(gateCode).waitFor({ state: 'detached' });
  await leave();
  for (const written of ['Never mind', 'Oil the hinges', 'Bad place', '']) {
    await openBlankNote(column.root);
    expect(await title(noteWindow()).inputValue()).toBe(written);
    await button(noteWindow(), 'Close Modal').click();
    await noteWindow().waitFor({ state: 'detached' });
  }

  await receive(gateCode);
  await addToNote(gateCode);
  await title(noteWindow()).fill('Getting in');
  await button(noteWindow(), 'Add people').click();
  await page.getByRole('option', { name: /Ben Ode/ }).click();
  await page.getByRole('button', { name: /^Done/ }).click();
  await button(noteWindow(), 'Remove Ben Ode').waitFor();
  await noteWindow().getByRole('group', { name: 'Create in' }).getByRole('button').click();
  await page.locator('contact-list').getByRole('searchbox').fill('Week');
  await page.locator('contact-list').getByText('Weekend', { exact: true }).click();
  const freeSpace = await fillDisk(page, 'messages');
  await button(noteWindow(), 'Save').click();
  const refusal = page.getByText('Could not save the note');
  await refusal.waitFor();
  // Whoever writes on in it is no longer offered to send it as it was.
  await Column.open(page, design);
  await addToNote(gateCode);
  expect(await refusal.count()).toBe(0);
  await button(noteWindow(), 'Save').click();
  await refusal.hover();
  await freeSpace();
  await button(page.locator('app-toasts'), 'Try again').click();

  await new Column(page, weekend).row('Getting in').locator('app-attachment-card').waitFor();
  const [saved, attachments] = await cleosNoteWithAttachments(weekend, 'Getting in');
  expect(contentOf(saved).followers).toEqual([ana]);
  expect(attachments.map(({ msg }) => msg)).toEqual([gateCode]);
  expect((await heldBy(cleo, design)).map((message) => contentOf(message).title)).not.toContain('Never mind');
});

it('lets a plain member write a note in a thread where only threads are open to all', async () => {
  const { page, backend } = shared;
  const setAccess = (access_preset: string) =>
    backend.control.request({ person: cleo, method: 'PUT', path: `/v2/group/${allHands}`, body: { access_preset } });
  const [{ messageId }] = await backend.control.write({ from: ben, to: allHands, text: 'Who brings what?' });
  const column = await Column.open(page, allHands);
  await setAccess('restricted');
  await column.row('Who brings what?').getByRole('button', { name: 'Open replies: Reply' }).click();
  const thread = page.locator('chat-thread:has(app-thread-hero)');
  await openBlankNote(thread);
  await title(noteWindow()).fill('I bring salad');
  await button(noteWindow(), 'Save').click();
  const isSalad = (message: RelayJson) => contentOf(message).title === 'I bring salad';
  await expect.poll(async () => (await heldBy(cleo, allHands)).find(isSalad)?.threadId).toBe(messageId);
  await setAccess('');
  await press('Control+w');
  await thread.waitFor({ state: 'detached' });
});

it('draws only the first of thousands of labels, and edits such a task whole, in its own wire form', async () => {
  const many = Array.from({ length: 3000 }, (_, index) => `n${index}`);
  const task = await receiveTask(
    { title: 'Count the stars', labels: many, followers: many, allDay: '20260305' },
    { nopush: true },
  );
  await openTask('Count the stars');
  expect(await shared.page.locator('.vm-chip').count()).toBeLessThan(200);
  await button(hero(), 'Remove n0').click();

  await expect.poll(async () => (await cleosCopyOf(task)).labels).toEqual(many.slice(1));
  const edit = (await shared.backend.control.received({ person: cleo })).findLast(
    ({ messageId }) => messageId === task.messageId,
  )!;
  expect(edit.contentJson).toMatchObject({ allDay: 20260305, followers: many, title: 'Count the stars' });
  expect(edit).not.toHaveProperty('nopush');
  await press('Control+w');
  await hero().waitFor({ state: 'detached' });
});

it('leaves what one was writing in a note to its thread, when somebody deletes the note', async () => {
  const task = await receiveTask({ title: 'Sweep the deck' });
  await openTask('Sweep the deck');
  await description(hero()).click();
  await press('Control+End');
  await type('\nTwo brooms are enou');
  await shared.backend.control.delete({ person: ben, messageId: task.messageId });
  await hero().waitFor({ state: 'detached' });
  await type('gh\n');
  const composer = editorOf(new Thread(shared.page).root);
  await expect.poll(() => composer.textContent()).toBe('Two brooms are enou');
  await composer.fill('');
  await press('Control+w');
});

it('keeps text that a full disk refused, and text that is being typed when the program quits or is killed', async () => {
  const [task, saved] = [await receiveTask({ title: 'Oil the gate' }), await receiveTask({ title: 'Grease the lock' })];
  await openTask('Grease the lock');
  const freeSpace = await fillDisk(shared.page, 'messages');
  const refusal = shared.page.getByText('Could not save the note');
  await title(hero()).fill('Grease both locks');
  await press('Control+w');
  await refusal.waitFor();
  await refusal.waitFor({ state: 'detached' });

  await openTask('Oil the gate');
  await title(hero()).fill('Oil both gates');
  await description(hero()).click();
  await refusal.waitFor();
  await freeSpace();
  await press('Control+End');
  await type(' Today.');
  expect(await title(hero()).inputValue()).toBe('Oil both gates');

  shared.page = await shared.desktop.restart();
  await expect
    .poll(() => cleosCopyOf(task))
    .toMatchObject({ title: 'Oil both gates', details: 'For four, from **six**. Today.' });
  await expect.poll(() => cleosCopyOf(saved)).toMatchObject({ title: 'Grease both locks' });

  await openTask('Oil both gates');
  await description(hero()).click();
  await press('Control+End');
  await type(' Or now.');
  const details = 'For four, from **six**. Today. Or now.';
  await expect
    .poll(() => storedRow(shared.page, 'drafts', task.messageId))
    .toMatchObject({ noteTexts: { details, isSaved: false } });
  await shared.desktop.kill();
  const bensChange = async (change: Partial<MessageContent>) => {
    const edit = (await heldBy(cleo, design)).find(({ messageId }) => messageId === task.messageId)!;
    const fields = editOf(edit, { contentJson: { ...contentOf(edit), ...change } });
    await shared.backend.control.write({ from: ben, to: design, text: '', fields });
  };
  await bensChange({ details: 'Bring rags.\n\nFor four, from **six**. Today.' });
  shared.page = await shared.desktop.start();
  await openTask('Oil both gates');
  await description(hero()).getByText('Bring rags.').waitFor();
  await bensChange({ title: 'Oil all gates' });
  await expect.poll(() => title(hero()).inputValue()).toBe('Oil all gates');
  expect(await description(hero()).textContent()).toContain('Today. Or now.');
  await press('Control+w');
  await expect.poll(() => cleosCopyOf(task)).toMatchObject({ title: 'Oil all gates', details: `Bring rags.\n\n${details}` });
  await expect.poll(() => storedRow(shared.page, 'drafts', task.messageId)).toBeUndefined();
});

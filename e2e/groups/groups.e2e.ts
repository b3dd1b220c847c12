import type { Locator, Page } from 'playwright-core';
import type { DraftRecord, GroupListPage, Success } from '@core/records';
import { storedRows } from '../relay/observations';
import { chooseInListMenu, shownColumns } from '../support/chat-page';
import { Column } from '../support/column';
import { editorOf, send } from '../support/composer';
import { rememberToasts, toastShown } from '../support/moments';
import { Sidebar } from '../support/sidebar';
import { seeded, shareSignedIn, startSignedIn } from '../support/signed-in';

const { ana, ben, cleo, dov, design, launch, weekend } = seeded;
const PHOTO = 'backend/samples/lake-small.jpg';
const PHONE_PHOTO = 'e2e/shell/red-and-blue.heic';
const LOGO = {
  name: 'logo.svg',
  mimeType: 'image/svg+xml',
  buffer: Buffer.from(
    '<svg xmlns="http://www.w3.org/2000/svg" width="400" height="400"><circle cx="200" cy="200" r="99"/></svg>',
  ),
};
const shared = shareSignedIn();

beforeAll(() => rememberToasts(shared.page));

afterEach(async () => {
  await shared.backend.control.reset();
  expect(await shared.desktop.pageErrors()).toEqual([]);
});

const button = (within: Page | Locator, name: string) => within.getByRole('button', { name, exact: true });
const dialog = (page: Page) => page.getByRole('dialog');

async function press(page: Page, ...keys: string[]): Promise<void> {
  for (const key of keys) await page.keyboard.press(key);
}

async function openInformation(page: Page, conversationId: string): Promise<Locator> {
  await (await Column.open(page, conversationId)).root.locator('app-column-header .subject').click();
  await page.locator('thread-info:focus-within').waitFor();
  return page.locator('thread-info');
}

/** "Name Role" for each row that is drawn. */
function peopleIn(within: Locator, list = 'Participants'): () => Promise<string[]> {
  const rows = within.getByRole('listbox', { name: list, exact: true }).getByRole('option');
  return () =>
    rows.evaluateAll((all) =>
      all.map((row) =>
        [...row.querySelectorAll('.vm-row__name, .vm-chip')].map(({ textContent }) => textContent.trim()).join(' '),
      ),
    );
}

async function act(within: Locator, person: string, option: string): Promise<void> {
  await within.getByRole('option', { name: person }).click();
  await within.page().getByRole('menuitem', { name: option, exact: true }).click();
  await button(within.page(), 'Yes').click();
}

async function edit(panel: Locator, field: string, text: string): Promise<void> {
  await button(panel, `Edit ${field}`).click();
  await panel.getByRole('textbox').fill(text);
  await press(panel.page(), 'Tab', 'Enter');
}

async function choosePhoto(within: Locator, photo: string | typeof LOGO = PHOTO): Promise<void> {
  await within.locator('#fileUpload').setInputFiles(photo);
  await button(within.page(), 'Done').and(within.page().locator(':focus')).waitFor();
  await press(within.page(), 'Enter');
  await within.page().locator('app-image-cropper-modal').waitFor({ state: 'detached' });
}

/** Red, green and blue. */
async function cornerOf(picture: Locator): Promise<number[]> {
  return picture.evaluate(async (image: HTMLImageElement) => {
    await image.decode();
    const context = new OffscreenCanvas(1, 1).getContext('2d')!;
    context.drawImage(image, 0, 0);
    return [...context.getImageData(0, 0, 1, 1).data].slice(0, 3);
  });
}

async function createdGroup(page: Page, name: string): Promise<{ id: string; column: Column }> {
  const root = page.locator('chat-thread', { has: page.locator('app-column-header').getByText(name, { exact: true }) });
  const id = (await root.getAttribute('data-conversation-id'))!;
  return { id, column: await new Column(page, id).landed() };
}

async function recordOf(groupId: string): Promise<unknown> {
  const { body } = await shared.backend.control.request({ person: ana, method: 'GET', path: `/v2/group/${groupId}` });
  return (body as { success: unknown }).success;
}

test('a small group is made by keys, a large one in a team; they open at once and reach the members and a second desktop', async () => {
  const { page, backend } = shared;
  const second = new Sidebar((await startSignedIn({ backend })).page);

  await chooseInListMenu(page, 'New group');
  await dialog(page).getByRole('option', { name: 'Dov Lindqvist' }).waitFor();
  await dialog(page).getByRole('searchbox').pressSequentially('ben o');
  await expect.poll(peopleIn(dialog(page), 'People')).toEqual(['Ben Ode']);
  await press(page, 'ArrowDown', 'Enter');
  await button(page, 'Next (1)').press('Enter');
  await page.getByLabel('Group name').press('Enter');
  await page.getByText('Group name is required').waitFor();
  await page.getByLabel('Group name').fill(' Kites ');
  await choosePhoto(page.locator('new-group'), LOGO);
  expect(await cornerOf(page.locator('new-group app-avatar img'))).toEqual([255, 255, 255]);
  await press(page, 'Escape');
  await page.locator('new-group').waitFor({ state: 'detached' });
  await chooseInListMenu(page, 'New group');
  await button(page, 'Next (1)').click();
  expect(await page.getByLabel('Group name').inputValue()).toBe('Kites');
  await button(page, 'Back').click();
  await page.keyboard.type('ben'); // who is ticked, and stays so
  await press(page, 'Enter');
  await dialog(page).getByRole('searchbox').pressSequentially('cleo');
  await dialog(page).getByRole('option', { name: 'Cleo Marsh' }).dblclick();
  await page.keyboard.type('dov');
  await press(page, 'Enter', 'Enter');
  await button(page, 'Next (2)').click();
  await page.getByLabel('Group name').press('Enter');
  for (let press = 0; press < 3; press++) await page.keyboard.press('Enter');
  await page.keyboard.type('Wind '); // for the group, though no chat has been opened so far

  const kites = await createdGroup(page, 'Kites');
  await kites.column.root.locator('[role="textbox"]:focus').waitFor();
  expect(await page.getByRole('menu').count()).toBe(0);
  await kites.column.root.getByText('3 members').first().waitFor();
  await second.row(kites.id).locator('app-avatar img').waitFor();
  await send(kites.column.root, 'is up');
  await second.row(kites.id).getByText('Wind is up').waitFor();
  const textsAtDov = async () => (await backend.control.history({ person: dov, conversation: kites.id })).map(({ msg }) => msg);
  await expect.poll(textsAtDov).toContain('Wind is up');
  expect(await recordOf(kites.id)).toMatchObject({ group_name: 'Kites', category: 'small', owner: ana });
  expect(await backend.control.requests('add-group-member')).toHaveLength(1);

  await button(page, 'Team options').click();
  await page.getByRole('menuitem', { name: 'Create Group', exact: true }).click();
  await button(page, 'Next').click();
  await page.getByLabel('Group name').fill('Notices');
  await press(page, 'Control+k');
  await page.getByRole('switch', { name: 'Unlimited participants' }).click();
  await backend.control.switch('delay', 2000, { match: '/groups', times: 1 });
  await backend.control.switch('status', 500, { match: '/groups', times: 1 });
  await button(page, 'Create').click();
  await page.keyboard.type('First ');
  await toastShown(page, 'Group creation failed.');
  await button(page, 'Create').click();
  await page.keyboard.type('notice\n');
  const notices = await createdGroup(page, 'Notices');
  expect(await recordOf(notices.id)).toMatchObject({ category: 'large', team_id: seeded.team, member_count: 1 });
  await notices.column.root.getByText('First notice').waitFor();
  // A slow machine may listen to the group only after its first words.
  await second.row(notices.id).waitFor();
  await expect
    .poll(async () => {
      await send(notices.column.root, 'Next notice');
      return second.row(notices.id).getByText('Next notice').count();
    })
    .toBe(1);

  // A group that one has left goes from every list with its chat.
  const asAna = (path: string, body: object) => backend.control.request({ person: ana, method: 'POST', path, body });
  await asAna('/v2/group/transfer-ownership', { group_id: kites.id, target_user_id: ben });
  await asAna(`/v2/group/remove-group-member/${kites.id}`, { members: [ana] });
  const row = new Sidebar(page).row(kites.id);
  for (const each of [row, second.row(kites.id)]) await each.getByText('You left').waitFor();
  await row.click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Delete chat', exact: true }).click();
  await button(page, 'Yes').click();
  for (const each of [row, second.row(kites.id)]) await each.waitFor({ state: 'detached' });
});

test('a group that is begun while another one is being made has people of its own, and a refused one is there again', async () => {
  const { page, backend } = shared;
  const order = async (person: string, name: string) => {
    await chooseInListMenu(page, 'New group');
    await dialog(page).getByRole('option', { name: person }).click();
    await button(page, 'Next (1)').click();
    await page.getByLabel('Group name').fill(name);
    await button(page, 'Create').click();
  };
  await backend.control.switch('delay', 3000, { match: '/v2/group', times: 1 });
  await order('Cleo Marsh', 'Surprise for Ben');
  await press(page, 'Escape');
  await order('Ben Ode', 'Lunch with Ben');
  const rowOf = (name: string) => new Sidebar(page).root.getByText(name, { exact: true }).first();
  for (const name of ['Lunch with Ben', 'Surprise for Ben']) await rowOf(name).waitFor();
  const memberships = async () => {
    const { body } = await backend.control.request({ person: ana, method: 'GET', path: '/v2/group/group-list' });
    const groups = (body as Success<GroupListPage>).success.group_list;
    return groups
      .filter(({ group_name }) => group_name.endsWith(' Ben'))
      .map(({ group_name, members }) => [group_name, members])
      .sort();
  };
  await expect.poll(memberships).toEqual([
    ['Lunch with Ben', expect.arrayContaining([ben])],
    ['Surprise for Ben', expect.arrayContaining([cleo])],
  ]);
  expect((await memberships())[1][1]).not.toContain(ben);

  await backend.control.switch('delay', 1000, { match: '/v2/group' });
  await backend.control.switch('status', 500, { match: '/v2/group' });
  await order('Ben Ode', 'Rafts');
  await press(page, 'Escape');
  await chooseInListMenu(page, 'New group');
  await toastShown(page, 'Group creation failed.');
  await button(page, 'Cancel').click();
  await chooseInListMenu(page, 'New group');
  await button(page, 'Next (1)').click();
  await button(page, 'Create').click();
  await page.keyboard.type('Who brings the wood?', { delay: 80 }); // words for the group, and not for its name
  await page.getByLabel('Message to the new group').waitFor({ state: 'detached' });
  expect(await page.getByLabel('Group name').inputValue()).toBe('Rafts');
  await button(page, 'Back').click();
  await button(page, 'Cancel').click();
});

test('somebody is found by their address, and nobody stands there for another one', async () => {
  const { page } = shared;
  const found = page.locator('#direct_search_result');
  await page.locator('#contactIcon').click();
  await button(page, 'Find by Email').click();
  await page.getByLabel('Email address').fill('ben@example.org');
  await press(page, 'Enter');
  await found.getByText('Ben Ode').waitFor();
  await page.getByLabel('Email address').fill('dov@example.org');
  await found.waitFor({ state: 'detached' });
  await press(page, 'Enter');
  await found.getByText('Dov Lindqvist').waitFor();
  await press(page, 'ArrowDown', 'Enter');
  await new Column(page, dov).landed();
});

test("the owner's changes show on a member's desktop, whose rights follow their role", async () => {
  const { page, backend } = shared;
  const { page: cleos, desktop: cleosDesktop } = await startSignedIn({ backend, person: cleo });
  const [mine, hers] = [await openInformation(page, design), await openInformation(cleos, design)];
  const controls = hers.getByRole('button', { name: /^(Edit|Add|Update|Banned)/ }).or(hers.getByRole('switch'));
  await expect.poll(peopleIn(mine)).toEqual(['You Owner', 'Ben Ode', 'Cleo Marsh']);
  expect(await controls.count()).toBe(0);

  await edit(mine, 'group name', '  ');
  await toastShown(page, 'Please provide group name');
  await mine.getByRole('textbox').fill(' Shapes ');
  await press(page, 'Enter');
  await edit(mine, 'group description', '<b>Sheets</b> at https://example.org/a, and https://example.org/b');
  await edit(mine, 'announcement', 'Review at noon');
  await choosePhoto(mine, PHONE_PHOTO);
  await mine.getByRole('switch', { name: 'Allow Threads Only' }).click();
  await mine.getByRole('switch', { name: 'Allow Threads Only', checked: true }).waitFor();
  await mine.getByRole('switch', { name: 'Optimized View Counts' }).click();
  await button(page, 'Yes').click();
  for (const text of ['Shapes', '<b>Sheets</b> at', 'Review at noon']) await hers.getByText(text).waitFor();
  await hers.locator('.portrait img').waitFor();
  await mine.getByRole('link').first().click();
  expect(await shared.desktop.opened(/example/)).toBe('https://example.org/a');

  await act(mine, 'Cleo Marsh', 'Change role to Admin');
  await expect.poll(() => hers.getByRole('switch', { checked: true }).count()).toBe(2);
  await button(mine, 'Add Participants').click();
  await dialog(page).getByRole('option', { name: 'Dov Lindqvist' }).click();
  expect(await peopleIn(dialog(page), 'People')()).not.toContain('Ben Ode');
  await button(page, 'Add (1)').click();
  await toastShown(page, '1 Participant added!');

  await act(hers, 'Dov Lindqvist', 'Ban from Group');
  await expect.poll(peopleIn(mine, 'Banned participants')).toEqual(['Dov Lindqvist']);
  await button(mine, 'Banned participants').click();
  await act(dialog(page), 'Dov Lindqvist', 'Unban from Group');
  await page.getByText('No participant found!').waitFor();
  await button(dialog(page), 'Close').click();

  // A menu closes when its person goes.
  await mine.getByRole('option', { name: 'Ben Ode' }).click();
  await page.getByRole('menu').waitFor();
  await act(hers, 'Ben Ode', 'Remove');
  await page.getByRole('menu').waitFor({ state: 'detached' });

  await button(mine, 'Leave Group').click();
  await page.getByText('You must transfer your ownership').waitFor();
  await button(page, 'Ok').click();
  await act(mine, 'Cleo Marsh', 'Change role to Owner');
  await expect.poll(peopleIn(mine)).toEqual(['You Admin', 'Cleo Marsh Owner']);
  await button(mine, 'Leave Group').click();
  await button(page, 'Yes').click();
  await expect.poll(peopleIn(hers)).toEqual(['You Owner']);
  await expect.poll(async () => (await mine.innerText()).split(/\n+/)).toEqual(['Group info', 'Group Name', 'Shapes']);
  await button(mine, 'Close').click();

  // A large group's topic brings only what is written after the entry has been heard of; her phone has the rest.
  await backend.control.behave({ person: cleo, manner: 'receives' });
  // Beside that, she has just pressed "Add" and "Create", and the back end is slow.
  await backend.control.switch('delay', 60_000, { match: 'add-group-member' });
  await button(hers, 'Add Participants').click();
  await dialog(cleos).getByRole('option', { name: 'Dov Lindqvist' }).click();
  await button(cleos, 'Add (1)').click();
  await chooseInListMenu(cleos, 'New group');
  await dialog(cleos).getByRole('option', { name: 'Dov Lindqvist' }).click();
  await button(cleos, 'Next (1)').click();
  await cleos.locator('new-group').getByLabel('Group name').fill('Crew');
  await cleos.locator('new-group').getByLabel('Group name').press('Enter');
  const crew = await createdGroup(cleos, 'Crew');
  await backend.control.switch('delay', 60_000, { match: '/v2/group' });
  await chooseInListMenu(cleos, 'New group');
  await dialog(cleos).getByRole('option', { name: 'Dov Lindqvist' }).click();
  await button(cleos, 'Next (1)').click();
  await cleos.locator('new-group').getByLabel('Group name').fill('Deck');
  await cleos.locator('new-group').getByLabel('Group name').press('Enter');
  await cleos.getByLabel('Message to the new group').and(cleos.locator(':focus')).waitFor();
  await cleos.keyboard.type('All aboard');
  await expect.poll(async () => (await storedRows<DraftRecord>(cleos, 'drafts')).map(({ msg }) => msg)).toContain('All aboard');
  await cleosDesktop.kill();
  await backend.control.reset();
  const fleet = { group_id: crypto.randomUUID(), group_name: 'Fleet', group_category: 'large' };
  const asAna = (path: string, body: object) => backend.control.request({ person: ana, method: 'POST', path, body });
  await asAna('/v2/group', fleet);
  await asAna(`/v2/group/add-group-member/${fleet.group_id}`, { members: [cleo] });
  await expect.poll(() => backend.control.history({ person: cleo, conversation: fleet.group_id })).not.toEqual([]);
  await backend.control.write({ from: ana, to: fleet.group_id, text: 'Cast off', count: 2 });
  const sidebar = new Sidebar(await cleosDesktop.start());
  await sidebar.row(fleet.group_id).waitFor();
  await backend.control.write({ from: ana, to: fleet.group_id, text: 'Under way' });
  await expect.poll(() => sidebar.row(fleet.group_id).innerText()).toMatch(/^3\n[^]*Under way$/);
  const { root } = await Column.open(cleosDesktop.page, fleet.group_id);
  const lines = () => root.locator('app-message-list app-message-text').allInnerTexts();
  await expect.poll(lines).toEqual(['You were added', 'Cast off 1', 'Cast off 2', 'Under way']);
  await sidebar.root.getByText('Deck').first().click();
  const deck = await createdGroup(cleosDesktop.page, 'Deck');
  await expect.poll(() => editorOf(deck.column.root).innerText()).toBe('All aboard');
  for (const id of [crew.id, design]) await expect.poll(() => recordOf(id)).toMatchObject({ member_count: 2 });
  await new Sidebar(page).row(design).getByText('You left').waitFor();
});

test('a refusing server leaves everything as it was, and says so', async () => {
  const { page, backend } = shared;
  const panel = await openInformation(page, launch);
  await backend.control.switch('status', 500, { match: '/group/' });

  await edit(panel, 'group name', 'Refused');
  await toastShown(page, 'Could not change the group');
  await panel.locator('input:focus').waitFor();
  await page.keyboard.type('!');
  expect(await panel.getByRole('textbox').inputValue()).toBe('Refused!');
  await panel.getByRole('textbox').press('Escape');
  await act(panel, 'Ben Ode', 'Remove');
  await toastShown(page, 'Removing the member from the group failed');
  await choosePhoto(panel);
  await toastShown(page, 'Group photo setting failed.');
  await button(panel, 'Add Participants').click();
  await dialog(page).getByRole('option', { name: 'Cleo Marsh' }).click();
  await button(page, 'Add (1)').click();
  await toastShown(page, '1 Participant could not be added!');

  await backend.control.reset();
  await backend.control.switch('body', {}, { match: `/group/${launch}` });
  await panel.getByRole('switch', { name: 'Allow Threads Only' }).click();
  await toastShown(page, 'Could not change the group');
  expect(await panel.getByRole('switch', { checked: true }).count()).toBe(0);
  expect(await peopleIn(panel)()).toEqual(['You Owner', 'Ben Ode']);
  expect(await panel.locator('.name').innerText()).toMatch(/^Launch\s+Studio$/);
  await button(panel, 'Close').click();
});

test('a late answer undoes neither a newer change nor what is being typed', async () => {
  const { page, backend } = shared;
  const panel = await openInformation(page, launch);
  const waiting: (() => void)[] = [];
  await page.route(`**/v2/group/${launch}`, async (route) => {
    if (route.request().method() !== 'PUT') return route.continue();
    const response = await route.fetch();
    await new Promise<void>((letGo) => waiting.push(letGo));
    await route.fulfill({ response });
  });
  onTestFinished(() => page.unrouteAll());
  const answerAll = async (count: number) => {
    await expect.poll(() => waiting.length).toBe(count);
    for (const letGo of waiting.splice(0)) letGo();
  };

  await edit(panel, 'group name', 'Earlier');
  await panel.getByText('Earlier').waitFor();
  await expect.poll(() => waiting.length).toBe(1);
  await backend.control.request({ person: ana, method: 'PUT', path: `/v2/group/${launch}`, body: { group_name: 'Later' } });
  await panel.getByText('Later').waitFor();
  await answerAll(1);

  await backend.control.switch('status', 500, { match: `/group/${launch}` });
  await edit(panel, 'announcement', 'Refused');
  await edit(panel, 'group description', 'Refused too');
  await button(panel, 'Edit announcement').click();
  await panel.locator('textarea:focus').fill('Second');
  await answerAll(2);
  await panel.getByRole('textbox', { name: 'Group Description' }).waitFor();
  await page.keyboard.type(' thought');
  expect(await panel.getByRole('textbox', { name: 'Announcement' }).inputValue()).toBe('Second thought');
  expect(await panel.locator('.name b').innerText()).toBe('Later');

  // Whoever leaves is asked about both texts.
  await backend.control.reset();
  await button(panel, 'Close').click();
  for (const [label, answer] of [
    ['announcement', 'Yes'],
    ['description', 'No'],
  ])
    await button(dialog(page).filter({ hasText: `save the changed ${label}?` }), answer).click();
  await answerAll(1);
  await openInformation(page, launch);
  await panel.getByText('Second thought').waitFor();
  expect(await panel.getByText('Refused').count()).toBe(0);
  await button(panel, 'Close').click();
});

test('people are ticked one right after the other, though each line of chips takes room above the list', async () => {
  const { page } = shared;
  await chooseInListMenu(page, 'New group');
  const boxOf = async (name: string) => (await dialog(page).getByRole('option', { name }).boundingBox())!;
  const tickAll = async (names: string[]) => {
    for (const { x, y, height } of await Promise.all(names.map(boxOf)))
      await page.mouse.click(x + 100, y + height / 2, { delay: 50 });
  };
  const [few, more] = [
    ['Dov Lindqvist', 'Elif Costa', 'Elif Eze'],
    ['Ben Ode', 'Cleo Marsh'],
  ];
  await dialog(page).getByRole('searchbox').fill('li');
  await expect.poll(() => dialog(page).getByRole('option').count()).toBe(3);
  // The dialog is still on its way to its place at the first press, and there once that is drawn.
  await dialog(page).evaluate(({ style }) => {
    style.transform = 'translateY(1px)';
    addEventListener('click', () => (style.transform = ''), { once: true });
  });
  await tickAll(few);
  await dialog(page).getByRole('searchbox').fill('');
  await dialog(page).getByRole('option', { name: 'Ben Ode' }).waitFor();
  await tickAll(more);
  await expect.poll(() => dialog(page).locator('#selected-participants .vm-cut').allTextContents()).toEqual([...few, ...more]);
});

test('a text that was saved with the mouse is not opened again by the next blank', async () => {
  const panel = await openInformation(shared.page, launch);
  await button(panel, 'Edit announcement').click();
  await panel.getByRole('textbox').fill('Sails are up');
  await button(panel, 'Save announcement').click();
  await panel.getByText('Sails are up').waitFor();
  await shared.page.locator('group-info:focus').waitFor();
  await button(panel, 'Close').click();
});

test('what an admin has open closes with the role', async () => {
  const { page, backend } = shared;
  const panel = await openInformation(page, weekend);
  const setRole = (change_role: string) => {
    const body = { group_id: weekend, change_role, target_user_id: ana };
    return backend.control.request({ person: ben, method: 'POST', path: '/v2/group/change-role', body });
  };
  const dov = panel.getByRole('option', { name: 'Dov Lindqvist' });
  const cases: [open: () => Promise<void>, opened: Locator][] = [
    [() => button(panel, 'Edit announcement').click(), panel.getByRole('textbox')],
    [() => button(panel, 'Add Participants').click(), dialog(page)],
    [() => panel.locator('#fileUpload').setInputFiles(PHOTO), dialog(page)],
    [() => dov.click(), page.getByRole('menuitem', { name: 'Remove', exact: true })],
  ];
  for (const [open, opened] of cases) {
    await open();
    await opened.waitFor();
    await setRole('member');
    await opened.waitFor({ state: 'detached' });
    await setRole('admin');
    await button(panel, 'Edit announcement').waitFor();
  }
  await button(panel, 'Close').click();
});

test("a writer's profile opens in the group's column and acts on that person; keys lead from a member to their chat", async () => {
  const { page, backend } = shared;
  const column = await Column.open(page, weekend);
  const panel = page.locator('thread-info');
  await backend.control.write({ from: ben, to: ana, text: 'Between us' });
  const words = new Sidebar(page).row(ben).getByText('Between us');
  await words.waitFor();
  await backend.control.write({ from: ben, to: weekend, text: 'Who is this' });
  await column.row('Who is this').getByText('Ben Ode').click();
  await page.getByRole('menuitem', { name: 'Profile', exact: true }).click();
  await panel.getByText('+12025550102').waitFor();
  await button(panel, 'Block').click();
  await button(panel, 'Unblock').click();
  await button(panel, 'Block').waitFor();
  await button(panel, 'Delete Chat').click();
  await button(page, 'Yes').click();
  await panel.waitFor({ state: 'detached' });
  await column.row('Who is this').waitFor();
  expect(await words.count()).toBe(0);

  await button(column.root, 'Menu').click();
  await page.getByRole('menuitem', { name: 'Group info', exact: true }).click();
  await page.locator('group-info:focus').press('Escape');
  await editorOf(column.root).and(page.locator(':focus')).waitFor();
  await column.root.locator('app-column-header .subject').press('Enter');
  await page.locator('group-info:focus').waitFor();
  await press(page, 'ArrowDown', 'ArrowDown', 'End', 'Enter');
  await page.locator(':focus', { hasText: 'Send Message' }).press('Enter');
  await expect.poll(() => shownColumns(page)).toContain(dov);
  expect(await shownColumns(page)).not.toContain(weekend);
});

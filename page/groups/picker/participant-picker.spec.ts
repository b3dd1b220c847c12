/*
 * Tests the picker through the dialogs it really opens: people are put into the user state, a pick
 * is started, and elements are found in the document by their text and clicked. A pick's promise
 * settles only when its dialog closes, so the tests keep the promise, do their clicks and await it
 * last.
 */
import { ApplicationRef } from '@angular/core';
import { TestBed } from '@angular/core/testing';
import { FakeBackend, provideFakeBackend } from '@account/testing/fake-backend';
import type { Conversation } from '@core/conversations/conversation';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import { getUserInformationFromUserObject, GroupCategory, type User } from '@core/records';
import { UserState } from '@core/state/user-state';
import { DbOperationService } from '@db/db-operation.service';
import { Overlays } from '@ui/overlays';
import { GroupMembers } from '../members/group-members';
import { ParticipantPicker } from './participant-picker';

let backend: FakeBackend;
let users: UserState;
let picker: ParticipantPicker;

beforeEach(() => {
  backend = new FakeBackend();
  TestBed.configureTestingModule({
    providers: [
      provideFakeBackend(backend),
      { provide: DbOperationService, useValue: {} },
      { provide: GroupMembers, useValue: {} },
    ],
  });
  users = TestBed.inject(UserState);
  picker = TestBed.inject(ParticipantPicker);
  users.setCurrentUserId('me');
  for (const id of ['me', 'zoe', 'al', 'stranger']) know({ id });
  // A second account with the link id and name of al, so that the group holds two accounts for one
  // person.
  know({ id: 'al-desktop', linkId: 'al', fullName: 'al' });
});
// A dialog left open would make the next pick of the same kind end at once without an answer,
// since the picker refuses a second dialog with an id that is open.
afterEach(() => TestBed.inject(Overlays).closeAllModal());

/**
 * The given fields are spread last, so they override the defaults; the name is the id unless
 * stated.
 */
function know(user: Partial<User> & { id: string }): void {
  users.setOrUpdateUserInState(user.id, getUserInformationFromUserObject({ fullName: user.id, isSignedUp: 1, ...user }));
}

/**
 * Always uses the id 'g', so that a later call reaches the group that an open dialog is following.
 */
function group(fields: Partial<Conversation> = {}): Conversation {
  return TestBed.inject(ConversationListModel).addOrUpdate({
    id: 'g',
    type: 'group',
    members: ['zoe', 'al', 'al-desktop', 'me'],
    ...fields,
  });
}

/**
 * The tick brings the document up to date with the signals before it is searched.
 */
function shown(selector: string): HTMLElement[] {
  TestBed.inject(ApplicationRef).tick();
  return [...document.querySelectorAll<HTMLElement>(selector)];
}

const names = () => shown('.vm-row__name').map(({ textContent }) => textContent);
/**
 * Dialogs appear asynchronously, so this keeps looking until an element contains the text, for at
 * most 45 seconds.
 */
const click = async (selector: string, text: string) =>
  (await vi.waitUntil(() => shown(selector).find(({ textContent }) => textContent.includes(text)), 45_000)).click();

it('offers each person once, and oneself only where several are picked', async () => {
  const one = picker.pickPerson({ threadInfo: group() });
  await expect.poll(names).toEqual(['al', 'zoe']);
  await click('[role=option]', 'zoe');
  expect((await one)?.id).toBe('zoe');

  // Zoe starts ticked. Select All adds me and al, the click takes zoe off again, and removing al
  // from the group drops him from the selection too, which leaves one: me.
  const several = picker.pickPeople({ threadInfo: group(), selectedMembers: [users.getUserFromState('zoe')!] });
  await expect.poll(names).toEqual(['me (You)', 'al', 'zoe']);
  await click('button', 'Select All');
  await click('[role=option]', 'zoe');
  group().removeGroupMembers('al');
  await click('button', 'Done (1)');
  expect((await several)?.map(({ id }) => id)).toEqual(['me']);
});

it('closes without an answer when the user is put out of the group', async () => {
  const several = picker.pickPeople({ threadInfo: group() });
  await click('button', 'Select All');
  group().removeGroupMembers('me');
  expect(await several).toBeUndefined();
});

// With one person added, a small group of 99 reaches 100 and fits, while one of 100 would reach
// 101 and doesn't. A large group of 100 still takes one more.
it.each([
  [GroupCategory.small, 99, true],
  [GroupCategory.small, 100, false],
  [GroupCategory.large, 100, true],
])('lets one more into a %s group of %i: %s', async (groupCategory, memberCount, fits) => {
  // Not awaited, because in the case that doesn't fit the dialog stays open beneath the alert and
  // the promise stays unsettled.
  void picker.pickNewMembers(group({ groupCategory, memberCount, groupOwner: 'me' }));
  await click('[role=option]', 'stranger');
  await click('button', 'Add (1)');
  const openDialogs = () =>
    TestBed.inject(Overlays)
      .stack()
      .map(({ id }) => id);
  await expect.poll(openDialogs).toEqual(fits ? [] : ['add-participants-modal', 'alert-group-capacity']);
});

/*
 * Checks the shared account state through the real services: how records of one person's devices
 * combine, and that signing out empties users, conversations, teams and waiting jumps.
 */
import { TestBed } from '@angular/core/testing';
import { ConversationListModel } from '../conversations/conversation-list.model';
import { getUserInformationFromUserObject as user } from '../records';
import { DataShareService } from './data-share.service';
import { MessageJumps } from './message-jumps';
import { TeamState } from './team-state';
import { UserState } from './user-state';

afterEach(() => localStorage.clear());

it("lets a person's desktop rename the phone's record without touching its keys", () => {
  const users = TestBed.inject(UserState);
  users.setOrUpdateUserInState(
    'ben',
    user({ id: 'ben', fullName: 'Ben', phone: '1555', device_id: 7, identity_public_key: 'phone' }),
  );
  // The `linkId` ties this record to "ben", so its name reaches the phone's record, while
  // `device_id` and the identity key there stay the phone's own.
  users.setOrUpdateUserInState(
    'desk',
    user({ id: 'desk', linkId: 'ben', fullName: 'Ben Ode', device_id: 8, identity_public_key: 'desk' }),
  );
  users.setOrUpdateUserInState('guest', user({ id: 'guest', userRole: 'web_user' }));

  expect(users.getUserFromState('ben')).toMatchObject({
    fullName: 'Ben Ode',
    phone: '1555',
    device_id: 7,
    identity_public_key: 'phone',
  });
  expect(users.getLinkedUserIds('ben')).toEqual(['ben', 'desk']);
  // "desk" and "ben" both lead to "ben", which is listed once; the web user and the unknown id
  // yield nothing.
  expect(users.idListToLinkIdlist(['desk', 'guest', 'unknown', 'ben'])).toEqual(['ben']);
  users.removeUserFromState('desk');
  expect(users.getLinkedUserIds('ben')).toEqual(['ben']);
});

it('keeps nothing of an account after it signed out', () => {
  const [users, teams] = [TestBed.inject(UserState), TestBed.inject(TeamState)];
  const conversations = TestBed.inject(ConversationListModel);
  const [state, jumps] = [TestBed.inject(DataShareService), TestBed.inject(MessageJumps)];
  users.setOrUpdateUserInState('ben', user({ id: 'ben' }));
  conversations.addOrUpdate({ id: 'ben' });
  teams.teamListMapById.set({ t: { id: 't', teamId: 't', teamName: 'Coast' } });
  jumps.fetchAndScrollToMessage({ messageId: 'm', conversationRefId: 'ben' });

  // `init` holds no reference to the jumps. `signedOut$` replays nothing to late subscribers, so
  // whoever relies on it must exist before this call.
  state.init();
  expect([users.getUserFromState('ben'), conversations.getConversationById('ben')]).toEqual([undefined, undefined]);
  expect(teams.teamListMapById()).toEqual({});
  // The predicate accepts every request, so an empty result means that none was left.
  expect(jumps.consumeFetchAndScrollRequests(() => true)).toEqual([]);
});

import { TestBed } from '@angular/core/testing';
import { ConversationListModel } from '../conversations/conversation-list.model';
import { getUserInformationFromUserObject as user } from '../records';
import { UtilityService } from '../utility.service';
import { DataShareService } from './data-share.service';
import { Drafts } from './drafts';
import { MessageJumps } from './message-jumps';
import { UserState } from './user-state';

afterEach(() => localStorage.clear());

it("lets a person's desktop rename the phone's record without touching its keys", () => {
  const users = TestBed.inject(UserState);
  users.setOrUpdateUserInState(
    'ben',
    user({ id: 'ben', fullName: 'Ben', phone: '1555', device_id: 7, identity_public_key: 'phone' }),
  );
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
  expect(users.idListToLinkIdlist(['desk', 'guest', 'unknown', 'ben'])).toEqual(['ben']);
  users.removeUserFromState('desk');
  expect(users.getLinkedUserIds('ben')).toEqual(['ben']);
});

it('keeps nothing of an account after it signed out', () => {
  const [users, conversations] = [TestBed.inject(UserState), TestBed.inject(ConversationListModel)];
  const [state, drafts, jumps] = [TestBed.inject(DataShareService), TestBed.inject(Drafts), TestBed.inject(MessageJumps)];
  users.setOrUpdateUserInState('ben', user({ id: 'ben' }));
  conversations.addOrUpdate({ id: 'ben' });
  state.teamListMapById.set({ t: { id: 't', teamId: 't', teamName: 'Coast' } });
  drafts.setDraft('ben', { msg: 'secret' });
  jumps.fetchAndScrollToMessage({ messageId: 'm', conversationRefId: 'ben' });

  state.init();
  expect([users.getUserFromState('ben'), conversations.getConversationById('ben')]).toEqual([undefined, undefined]);
  expect(state.teamListMapById()).toEqual({});
  expect(drafts.getMsgDraftFromMap('ben').msg).toBe('');
  expect(jumps.consumeFetchAndScrollRequests(() => true)).toEqual([]);
});

it.each([
  ['android_2.10.0', true],
  ['android_2.4.41', false],
  ['ios_2.4.42', false],
  ['ios_2.4.44', true],
  [undefined, false],
])('judges the phone version %s', (mobileAppVersion, isCompatible) => {
  TestBed.inject(DataShareService).velmoraJson.set({ android_min_version: '2.4.42', ios_min_version: '2.4.44' });
  expect(TestBed.inject(UtilityService).callVersionCompatibilityCheck({ mobileAppVersion })).toBe(isCompatible);
});

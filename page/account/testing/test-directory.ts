import { InteractivityChecker } from '@angular/cdk/a11y';
import { TestBed } from '@angular/core/testing';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import type { RestUser } from '@core/records';
import { DataShareService } from '@core/state/data-share.service';
import { UserState } from '@core/state/user-state';
import { DbOperationService } from '@db/db-operation.service';
import { provideTestDatabase } from '@db/testing/test-database';
import { vi } from 'vitest';
import { directoryProviders } from '../start-up/account.providers';
import { FakeBackend, provideFakeBackend } from './fake-backend';

/** The real directory services over a fake back end and an empty database, signed in as the desktop of "ana". */
export function setUpDirectory() {
  const backend = new FakeBackend();
  TestBed.configureTestingModule({ providers: [provideFakeBackend(backend), provideTestDatabase(), directoryProviders] });
  // Without a layout no element has a size, which the focus trap of every dialog would complain of.
  vi.spyOn(TestBed.inject(InteractivityChecker), 'isVisible').mockReturnValue(true);
  const userState = TestBed.inject(UserState);
  userState.setCurrentUserId('ana-desk');
  userState.setCurrentUserLinkId('ana');
  return {
    backend,
    userState,
    conversations: TestBed.inject(ConversationListModel),
    dataShare: TestBed.inject(DataShareService),
    db: TestBed.inject(DbOperationService),
  };
}

/** "ben" is the phone of Ben, "ben-desk" his desktop. */
export function restUser(id: string, fields: Partial<RestUser> = {}): RestUser {
  return {
    user_id: id,
    link_id: id.split('-')[0],
    full_name: 'Server Name',
    device_id: 1,
    identity_public_key: 'key',
    ...fields,
  };
}

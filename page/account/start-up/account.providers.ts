/*
 * Binds the injection tokens that the relay and the file transfer ask for to the account's own
 * services, and bundles those bindings with a start-up check of the local storage and the HTTP
 * token interceptor. The bindings use `useExisting`, so a token and its service resolve to one
 * shared instance; with `useClass` a second copy with separate state would arise.
 */
import { HTTP_INTERCEPTORS } from '@angular/common/http';
import { type EnvironmentProviders, inject, provideEnvironmentInitializer, type Provider } from '@angular/core';
import { FileAddresses } from '@core/files/attachment-transfer';
import { ProtectedStorage } from '@core/shell/protected-storage';
import {
  ContactDirectory,
  Directory,
  GroupDirectory,
  GroupMemberDirectory,
  PreferenceDirectory,
  RelayCredentials,
  TeamDirectory,
} from '@relay/directory';
import { AuthService } from '../auth/auth.service';
import { TokenInterceptor } from './token.interceptor';
import { ChatService } from '../directory/chat.service';
import { ContactService } from '../directory/contact.service';
import { GroupMemberSyncService } from '../directory/group-member-sync.service';
import { GroupService } from '../directory/group.service';
import { TeamService } from '../directory/team.service';
import { UserService } from '../directory/user.service';
import { matchLocalStorage } from '../local-storage-owner';

/** What the relay needs of the account. */
export const directoryProviders: Provider[] = [
  { provide: Directory, useExisting: UserService },
  { provide: ContactDirectory, useExisting: ContactService },
  { provide: GroupDirectory, useExisting: GroupService },
  { provide: GroupMemberDirectory, useExisting: GroupMemberSyncService },
  { provide: TeamDirectory, useExisting: TeamService },
  { provide: PreferenceDirectory, useExisting: ChatService },
  { provide: FileAddresses, useExisting: ChatService },
  { provide: RelayCredentials, useExisting: AuthService },
];

/**
 * Angular flattens the nested array. The initializer runs while the environment injector is
 * created, in an injection context, which is why it may call `inject`. `multi: true` adds the
 * interceptor to the list instead of claiming the token alone.
 */
export const accountProviders: (Provider | EnvironmentProviders)[] = [
  provideEnvironmentInitializer(() => matchLocalStorage(inject(ProtectedStorage))),
  directoryProviders,
  { provide: HTTP_INTERCEPTORS, useClass: TokenInterceptor, multi: true },
];

/*
 * Turns operations on groups, preferences, files and links into calls to the back end or the
 * shell. Paths under the API base go through `BackendApi`, which brings its timeout and, for
 * changes, the short hold on quitting. Addresses under the handler base and complete file
 * addresses go to `HttpClient` directly and get neither from here. Methods that return a promise
 * send at once, while a stream sends again for each subscription. The class keeps no data between
 * calls.
 */
import { HttpClient } from '@angular/common/http';
import { inject, Injectable } from '@angular/core';
import { environment } from '@core/environment';
import {
  type GroupCategory,
  type Preferences,
  type PreferenceTarget,
  type RestGroup,
  type Success,
  tryParse,
  type UrlMetaData,
} from '@core/records';
import { ShellBridge } from '@core/shell/shell-bridge';
import type { PreferenceDirectory } from '@relay/directory';
import { firstValueFrom, type Observable } from 'rxjs';
import { BackendApi, path } from '../backend-api';

export interface NewGroup {
  /** Made by the page. */
  group_id: string;
  group_admin: string;
  group_name: string;
  photo: string;
  group_category: GroupCategory;
}

/**
 * Any subset of these five fields makes a valid body; the photo and the category cannot be changed
 * by this type.
 */
export type GroupUpdate = Partial<
  Pick<RestGroup, 'group_name' | 'description' | 'announcement' | 'access_preset' | 'ack_enabled'>
>;

/** Callers look for `success`, since a refusal may come without an error status. */
type Answer<Body = unknown> = Partial<Success<Body>>;

/**
 * The requests that change groups and preferences, and those about files and links. People are named by link id.
 * What gives a stream goes out when it is subscribed to; failures reach the caller unchanged.
 */
@Injectable({ providedIn: 'root' })
export class ChatService implements PreferenceDirectory {
  private readonly api = inject(BackendApi);
  private readonly http = inject(HttpClient);
  private readonly shellBridge = inject(ShellBridge);

  createGroupV2(body: NewGroup): Observable<Answer<RestGroup>> {
    return this.api.request('POST', '/v2/group/', { body });
  }

  createGroupForTeam(
    body: { groups: (NewGroup & { group_type: 'private' })[] },
    teamId: string,
  ): Observable<Answer<{ added_groups: { group_id: string }[] }>> {
    // The `path` tag encodes each value, so an id like "a/b" becomes "a%2Fb" and stays a single
    // segment. Ids must therefore be passed in unencoded.
    return this.api.request('PUT', path`/v2/team/t/${teamId}/groups`, { body });
  }

  updateGroup(body: GroupUpdate, groupId: string): Observable<Answer<RestGroup>> {
    return this.api.request('PUT', path`/v2/group/${groupId}`, { body });
  }

  /**
   * Goes out on the call itself, unlike `updateGroup`, and cannot be cancelled by unsubscribing.
   */
  addGroupMemberV2(body: { members: string[] }, groupId: string): Promise<Answer<{ added: string[] }>> {
    return this.api.post(path`/v2/group/add-group-member/${groupId}`, body);
  }

  /** Removing oneself is leaving. */
  removeGroupMemberV2(body: { members: string[] }, groupId: string): Promise<Answer> {
    return this.api.post(path`/v2/group/remove-group-member/${groupId}`, body);
  }

  changeGroupMemberRoleV2(groupId: string, role: 'owner' | 'admin' | 'member', linkId: string): Promise<Answer> {
    // Ownership has an address of its own, so "owner" never reaches the change-role request below.
    if (role === 'owner') return this.transferGroupOwnershipV2(groupId, linkId);
    return this.api.post('/v2/group/change-role', { group_id: groupId, change_role: role, target_user_id: linkId });
  }

  transferGroupOwnershipV2(groupId: string, linkId: string): Promise<Answer> {
    return this.api.post('/v2/group/transfer-ownership', { group_id: groupId, target_user_id: linkId });
  }

  /**
   * Shares its address with `unbanUsersFromGroup`; only `action` in the body tells the two apart.
   */
  banUsersFromGroup(members: string[], groupId: string): Observable<Answer> {
    return this.api.request('POST', path`/v2/group/${groupId}/ban-member`, { body: { members, action: 'ban' } });
  }

  unbanUsersFromGroup(members: string[], groupId: string): Observable<Answer> {
    return this.api.request('POST', path`/v2/group/${groupId}/ban-member`, { body: { members, action: 'unban' } });
  }

  getUserPreferencesV2(id: string, type: PreferenceTarget): Promise<Success<Preferences>> {
    return this.api.get(preferencesPath(id, type));
  }

  setUserPreferencesV2(id: string, type: PreferenceTarget, prefs: Preferences): Promise<Answer<boolean>> {
    return this.api.post(preferencesPath(id, type), { prefs });
  }

  resetUserPreferencesV2(id: string, type: PreferenceTarget, flags: (keyof Preferences)[]): Promise<Answer<boolean>> {
    return this.api.delete(path`/v2/userpref/${type}/${id}`, { pref_keys: flags });
  }

  /** A new read address in place of an expired one. The back end answers with a record or with the bare address. */
  async regenerateFileUrl(conversationId: string, remoteFileId: string): Promise<{ url: string }> {
    // `BackendApi` puts the API base before every path, so it cannot reach this address.
    const address = environment.handlerApiBaseUrl + path`/helpers/regenerate-file-readonly-url/${conversationId}`;
    // Asked for as text, because Angular's default JSON parsing would fail on a bare address.
    const { value } = tryParse(
      await firstValueFrom(this.http.post(address, { filename: remoteFileId }, { responseType: 'text' })),
    );
    // Wraps a bare address, so that both forms of answer reach the caller as a record with `url`.
    return typeof value === 'string' ? { url: value } : (value as { url: string });
  }

  /**
   * Takes a complete address and puts no base before it. The whole file is held in memory before
   * the stream gives its single value.
   */
  download(url: string): Observable<ArrayBuffer> {
    return this.http.get(url, { responseType: 'arraybuffer' });
  }

  subscriber(userId: string): Observable<unknown> {
    return this.http.post(`${environment.handlerApiBaseUrl}/relay/subscribe`, { userId });
  }

  /**
   * The payload is sent as it is given; its shape is a matter between the caller and the relay.
   */
  relayPublisher(payload: object): Observable<unknown> {
    return this.http.post(`${environment.handlerApiBaseUrl}/relay`, payload);
  }

  /** Asks the shell, since the page may not fetch foreign addresses. Nothing in a browser. */
  getUrlMetaData(url: string): Promise<UrlMetaData | undefined> {
    return this.shellBridge.bridge.invoke('get-url-meta-data', { url, userAgent: navigator.userAgent });
  }
}

/**
 * "oneToOne" is called "user" in the address, and other targets keep their names: "oneToOne" with
 * the id "42" gives "/v2/userpref/user/42". Reading and setting both build their address here, so
 * they meet at the same record.
 */
function preferencesPath(id: string, type: PreferenceTarget): string {
  return path`/v2/userpref/${type === 'oneToOne' ? 'user' : type}/${id}`;
}

import { inject, Injectable } from '@angular/core';
import { LoggerService } from '@core/logging/logger.service';
import type {
  AckChannelConfig,
  AckPayload,
  RegisterInfoRequest,
  RegisterInfoResponse,
  RelayJson,
  RelayPayload,
  RestUser,
  Success,
  TypingPayload,
  User,
} from '@core/records';
import { UserState } from '@core/state/user-state';
import type { Directory } from '@relay/directory';
import type { Observable } from 'rxjs';
import { BackendApi, path, statusOf } from '../backend-api';
import { UserRecords } from './user-records.service';

export type UserSearch = { user_phone: string } | { user_email: string };
export type FoundUser = Pick<RestUser, 'link_id' | 'full_name' | 'photo'>;

/** Tells whose registration a user id is, from memory or else from the back end, and to which conversation a payload belongs. */
@Injectable({ providedIn: 'root' })
export class UserService implements Directory {
  private readonly api = inject(BackendApi);
  private readonly records = inject(UserRecords);
  private readonly users = inject(UserState);
  private readonly logger = inject(LoggerService);

  getLinkedUserIds(linkId: string): string[] {
    return this.users.getLinkedUserIds(linkId);
  }

  /** All known registrations of a person, the phone first. */
  getLinkedUsersDetails(linkId: string): User[] {
    const users = this.getLinkedUserIds(linkId).flatMap((id) => this.users.getUserFromState(id) ?? []);
    return users.sort((a, b) => Number(b.id === linkId) - Number(a.id === linkId));
  }

  /** One record for each known person other than oneself. */
  getOnlyLinkedUsersInfoListFromUserState(contactsOnly: boolean): User[] {
    const ownLinkId = this.users.getCurrentUserLinkId();
    return this.users
      .getAllUsersFromStateAsArray()
      .filter(({ id, linkId, hasInContact }) => id === linkId && id !== ownLinkId && (!contactsOnly || hasInContact));
  }

  /** Leaves out who is unknown or nameless. */
  getUserInfoListFromLinkedIdList(ids: readonly string[]): User[] {
    return ids.map((id) => this.users.getUserFromState(id)).filter(hasName);
  }

  async getUserDetails(id: string, mayFetch = true): Promise<User | null> {
    if (!id) return null;
    return this.users.getUserFromState(id) ?? (mayFetch ? this.getUserById(id) : null);
  }

  async getLinkIdFromUserId(userId: string): Promise<string> {
    const user = await this.getUserDetails(userId);
    if (!user) this.logger.log('UserService: Link Id not found for userId', userId);
    return user?.linkId ?? userId;
  }

  async isSameLinkId(firstUserId: string, secondUserId: string): Promise<boolean> {
    const [first, second] = await Promise.all([firstUserId, secondUserId].map((id) => this.getLinkIdFromUserId(id)));
    return !!first && first === second;
  }

  /** The record to show for a registration: one that carries the address book's name, else its person's. */
  async getUserInfoForUI(userId: string): Promise<User | null> {
    const linkId = await this.getLinkIdFromUserId(userId);
    const person = await this.getUserDetails(linkId);
    const registrations = this.getLinkedUsersDetails(linkId).sort((a, b) => a.id.localeCompare(b.id));
    return registrations.findLast(({ hasInContact }) => hasInContact) ?? person;
  }

  async getUserInfoListForUI(userIds: readonly string[]): Promise<User[]> {
    return (await Promise.all(userIds.map((id) => this.getUserInfoForUI(id)))).filter(hasName);
  }

  async getUserById(id: string, sharePreKey = false): Promise<User | null> {
    try {
      return await this.fetchUser(id, sharePreKey);
    } catch (error) {
      this.logger.error('UserService: error in fetching user details', id, error);
      return null;
    }
  }

  async fetchUser(id: string, sharePreKey = false): Promise<User | null> {
    const isBlocked = () => !!this.users.getUserFromState(id)?.blocked;
    const wasBlocked = isBlocked();
    try {
      const { success } = await this.api.get<Partial<Success<RestUser>>>(path`/v2/user/${id}?share-prekey=${sharePreKey}`);
      if (!success) throw new Error('The answer holds no user');
      // An id from a peer can name another resource, such as "linked".
      if (success.user_id !== id) return null;
      // Whoever was blocked while the answer was on its way stays so.
      if (isBlocked() !== wasBlocked) success.preferences = { ...success.preferences, blocked: isBlocked() };
      const [user] = await this.records.takeAnswers([success], sharePreKey);
      return user ?? null;
    } catch (error) {
      if (statusOf(error) !== 404) throw error;
      await this.records.remove(id);
      return null;
    }
  }

  removeUser(id: string): Promise<void> {
    return this.records.remove(id);
  }

  /** Null when there is nobody, or the request fails. */
  async getUserByPhoneOrEmail(search: UserSearch): Promise<Success<FoundUser> | null> {
    try {
      const { success } = await this.api.post<Partial<Success<FoundUser>>>('/v2/user/search', search);
      return success ? { success } : null;
    } catch (error) {
      this.logger.error('UserService: error in fetching user by phone or email', error);
      return null;
    }
  }

  /** The devices of the own account. */
  getSelfLinkedUsers(): Promise<Success<{ users: { device_type?: string }[] }>> {
    return this.api.get('/v2/user/linked');
  }

  /** User ids of the registrations that no longer exist; none when the request fails. */
  async getDeletedConnections(): Promise<string[]> {
    try {
      return (await this.api.get<Partial<Success<{ users?: string[] }>>>('/v2/user/deleted-connections')).success?.users ?? [];
    } catch (error) {
      this.logger.error('UserService:- error in getting deleted connections', error);
      return [];
    }
  }

  async removeDeletedUsersFromDb(): Promise<void> {
    const known = (await this.getDeletedConnections()).filter((id) => this.users.hasInUserState(id));
    await Promise.all(known.map((id) => this.records.remove(id)));
  }

  registerUserInfo(body: RegisterInfoRequest): Observable<RegisterInfoResponse> {
    return this.api.request('POST', '/user/register-info', { body });
  }

  updateUserProfile(body: Partial<Pick<RestUser, 'full_name' | 'announcement'>>): Observable<unknown> {
    return this.api.request('POST', '/user/update-profile', { body });
  }

  getWebsocketConfig(): Promise<Success<AckChannelConfig>> {
    return this.api.get('/v2/config/');
  }

  async getConversationRefIdFromRelayPayload(payload: RelayPayload): Promise<string | undefined> {
    const named = payload.groupRefId || payload.conversationRefId || payload.groupId;
    if (named) return named;
    const message = (payload.payloads as RelayJson[] | undefined)?.[0];
    return message && this.getConversationRefIdFromMessagePayload(message, payload.receivers?.[0]);
  }

  async getConversationRefIdFromMessagePayload(message: RelayJson, receiverId?: string | null): Promise<string | undefined> {
    const named = message.conversationRefId || message.groupId;
    if (named) return named;
    if (message.from && message.fromLinkId !== this.users.getCurrentUserLinkId()) return this.senderOf(message);

    const receiver = receiverId || message.receivers?.[0];
    if (receiver) return this.getLinkIdFromUserId(receiver);
    this.logger.warn('UserService: No receivers in payload', message.messageId);
    return undefined;
  }

  async getConversationRefIdFromMsgStatusPayload(receipt: AckPayload): Promise<string> {
    if (receipt.groupId) return receipt.groupId;
    if (receipt.fromLinkId !== this.users.getCurrentUserLinkId()) return this.senderOf(receipt);
    return receipt.msgOriginatorLinkId || this.getLinkIdFromUserId(receipt.msgOriginator);
  }

  /** Whether the notice is for this conversation's main line or, given a root message, for that thread. */
  async isTypingPayloadBelongsToCurrentThread(
    conversationId: string,
    rootMessageId: string | null | undefined,
    notice: TypingPayload,
  ): Promise<boolean> {
    const sender = await this.senderOf(notice);
    if (sender === this.users.getCurrentUserLinkId()) return false;
    if (notice.messageThreadId) return notice.messageThreadId === rootMessageId;
    return !rootMessageId && (notice.groupId || sender) === conversationId;
  }

  private async senderOf({ from, fromLinkId }: { from: string; fromLinkId?: string }): Promise<string> {
    return fromLinkId || this.getLinkIdFromUserId(from);
  }
}

function hasName(user: User | null | undefined): user is User {
  return !!user?.fullName;
}

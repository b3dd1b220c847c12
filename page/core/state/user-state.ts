import { inject, Injectable, signal, untracked } from '@angular/core';
import { Subject } from 'rxjs';
import {
  getUserInformationFromUserObject,
  type MentionUsers,
  NO_SIGNAL_BUNDLE,
  type RelayJson,
  sentMentionName,
  updateUserInfo,
  type User,
  WEB_USER_ROLE,
} from '../records';
import { ProtectedStorage } from '../shell/protected-storage';

/** Who is signed in, and every registration known in memory. All that is read here is tracked as a signal. */
@Injectable({ providedIn: 'root' })
export class UserState {
  /** A known user changed. */
  readonly userUpdate = new Subject<User>();

  private readonly session = inject(ProtectedStorage);
  private readonly currentUserId = signal(this.session.getItem('user_id') ?? '');
  private readonly currentUserLinkId = signal(this.session.getItem('user_link_id') ?? '');
  private readonly users = new Map<string, User>();
  private readonly registrationsByLinkId = new Map<string, Set<string>>();
  private readonly revision = signal(0);

  /** The own account has a phone. */
  readonly hasMobileDevice = signal(false);

  updateUserMobileDeviceAvailability(devices: { device_type?: string }[]): void {
    if (devices.some(({ device_type }) => /^(ios|android)$/i.test(device_type ?? ''))) this.hasMobileDevice.set(true);
  }

  /** Empty while signed out. */
  getCurrentUserId(): string {
    return this.currentUserId();
  }

  setCurrentUserId(id: string): void {
    this.currentUserId.set(id);
  }

  getCurrentUserLinkId(): string {
    return this.currentUserLinkId();
  }

  setCurrentUserLinkId(id: string): void {
    if (!id) return;
    this.currentUserLinkId.set(id);
    this.session.setItem('user_link_id', id);
  }

  /** The own device among the account's, as the encryption numbers them. 0 before it is registered. */
  getSignalDeviceId(): number {
    return Number(this.session.getItem('signal_device_id'));
  }

  getCurrentUserInfo(): User | undefined {
    return this.getUserFromState(this.currentUserId());
  }

  /** The message came from a device of the own account. */
  isMe({ from, fromLinkId }: Partial<Pick<RelayJson, 'from' | 'fromLinkId'>>): boolean {
    return this.isCurrentUser(fromLinkId || from);
  }

  /** Takes a link id or a user id. */
  isCurrentUser(id: string | undefined): boolean {
    if (!id) return false;
    const linkId = this.getUserFromState(id)?.linkId ?? id;
    return id === this.currentUserId() || linkId === this.currentUserLinkId();
  }

  getUserFromState(id: string | null | undefined): User | undefined {
    this.revision();
    return id ? this.users.get(id) : undefined;
  }

  /** The name under which the person is known here, else the one that the message brings along. */
  senderNameOf({ fromLinkId, from, senderName }: RelayJson): string {
    return this.getUserFromState(fromLinkId || from)?.fullName || senderName || '';
  }

  hasInUserState(id: string): boolean {
    return !!this.getUserFromState(id);
  }

  getAllUsersFromStateAsArray(): User[] {
    this.revision();
    return [...this.users.values()];
  }

  /** The user ids of all known registrations of a person. */
  getLinkedUserIds(linkId: string): string[] {
    this.revision();
    return [...(this.registrationsByLinkId.get(linkId) ?? [])];
  }

  /** The people behind these registrations, each once. Unknown ones and guests of web meetings are skipped. */
  idListToLinkIdlist(ids: readonly string[]): string[] {
    const users = ids.map((id) => this.getUserFromState(id));
    return [...new Set(users.flatMap((user) => (user && user.userRole !== WEB_USER_ROLE ? [user.linkId] : [])))];
  }

  /** The name known here, else the one that the message brought along. */
  getMentionName(id: string, mentionUsers?: MentionUsers): string | undefined {
    const user = this.getUserFromState(id);
    return user ? (user.fullName ?? id) : sentMentionName(mentionUsers, id);
  }

  /** Merges the user into the held record. A desktop's record also keeps one under its person's link id up to date. */
  setOrUpdateUserInState(id: string, user: User, copyUnderLinkId = true): void {
    untracked(() => {
      this.merge(id, user);
      if (id === this.currentUserId()) this.adoptIdentity(user);
      if (copyUnderLinkId && user.linkId !== id) this.copyToPerson(user);
    });
  }

  removeUserFromState(id: string): void {
    const user = this.users.get(id);
    if (!user) return;
    this.users.delete(id);
    this.registrationsByLinkId.get(user.linkId)?.delete(id);
    this.touch();
  }

  /** The link id stays until the next sign-in sets it. */
  clear(): void {
    this.hasMobileDevice.set(false);
    this.currentUserId.set('');
    this.users.clear();
    this.registrationsByLinkId.clear();
    this.touch();
  }

  private merge(id: string, user: User): void {
    const held = this.users.get(id);
    const merged = held ? updateUserInfo(held, user) : user;
    if (merged === held) return;
    if (held && held.linkId !== merged.linkId) this.registrationsByLinkId.get(held.linkId)?.delete(id);
    this.users.set(id, merged);
    this.registrationsByLinkId.set(merged.linkId, (this.registrationsByLinkId.get(merged.linkId) ?? new Set<string>()).add(id));
    this.touch();
    if (held) this.userUpdate.next(merged);
  }

  private adoptIdentity({ linkId, device_id }: User): void {
    this.setCurrentUserLinkId(linkId);
    // The id drawn at registration holds: a record that names another is from an earlier or a later sign-in.
    if (device_id && !this.getSignalDeviceId()) this.session.setItem('signal_device_id', String(device_id));
  }

  /** The record under the link id is also the phone's, so it keeps its keys and loses nothing. */
  private copyToPerson(registration: User): void {
    const given = Object.entries({ ...registration, ...NO_SIGNAL_BUNDLE }).filter(([, value]) => value);
    const person = { ...this.users.get(registration.linkId), ...Object.fromEntries(given), id: registration.linkId };
    this.merge(person.id, getUserInformationFromUserObject(person));
  }

  private touch(): void {
    this.revision.update((count) => count + 1);
  }
}

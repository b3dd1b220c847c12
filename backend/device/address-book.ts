import type { ContactsPage, GroupListPage, RestGroup, RestUser } from '@core/records';
import type { RestClient } from './rest-client';

/** A conversation and the devices in it, without the asking one. */
export interface Audience {
  group?: RestGroup;
  userIds: string[];
}

/** What a device knows of other devices and of its groups, all of it from the REST API. */
export class AddressBook {
  private readonly users = new Map<string, RestUser>();
  /** By whose they are, since every receipt asks for somebody's. */
  private readonly deviceIds = new Map<string, Set<string>>();
  private readonly groups = new Map<string, RestGroup>();
  /** Whoever has been in a group since this device knows it, until the event that tells of their end. */
  private readonly members = new Map<string, Set<string>>();

  constructor(
    private readonly rest: RestClient,
    private readonly own: { userId: string; linkId: string },
  ) {}

  get knownGroups(): RestGroup[] {
    return [...this.groups.values()];
  }

  /** As last fetched; nothing when this device is not in it. */
  knownGroup(id: string): RestGroup | undefined {
    return this.groups.get(id);
  }

  async loadGroups(): Promise<void> {
    for (let page = 1, last = 1; page <= last; page++) {
      const { group_list, total_page } = await this.rest.get<GroupListPage>(`/v2/group/group-list?page=${page}`);
      for (const group of group_list) this.keep(group);
      last = total_page;
    }
  }

  async fetchGroup(id: string): Promise<RestGroup | undefined> {
    const group = await this.rest.find<RestGroup>(`/v2/group/${id}`);
    if (group?.members?.length) this.keep(group);
    else this.groups.delete(id);
    return group;
  }

  /** By what has come from the relay so far, so that last words count. */
  async isMember(groupId: string, linkId: string): Promise<boolean> {
    const isKnown = () => !!this.members.get(groupId)?.has(linkId);
    if (!isKnown()) await this.fetchGroup(groupId);
    return isKnown();
  }

  forgetMembers(groupId: string, linkIds: string[]): void {
    for (const linkId of linkIds) this.members.get(groupId)?.delete(linkId);
  }

  async fetchUser(userId: string, withPreKey = false): Promise<RestUser | undefined> {
    const user = await this.rest.find<RestUser>(`/v2/user/${userId}?share-prekey=${withPreKey}`);
    if (user) this.keepUser(user);
    return user;
  }

  async user(userId: string): Promise<RestUser | undefined> {
    return this.users.get(userId) ?? this.fetchUser(userId);
  }

  /** Asks afresh, so that a device which registered a moment ago is not left out. */
  async audienceOf(conversationId: string): Promise<Audience> {
    const group = this.users.has(conversationId) ? undefined : await this.fetchGroup(conversationId);
    let contacts = await this.fetchContacts();
    if (group) return { group, userIds: (group.members ?? []).filter((userId) => userId !== this.own.userId) };
    if (conversationId !== this.own.linkId && !contacts.some(({ link_id }) => link_id === conversationId)) {
      if (!(await this.fetchUser(conversationId, true))) throw new Error('no such person or group');
      contacts = await this.fetchContacts();
    }
    const devices = contacts.filter(({ link_id }) => link_id === conversationId || link_id === this.own.linkId);
    return { userIds: devices.map(({ user_id }) => user_id) };
  }

  /** The person's devices as last fetched, without the asking one. */
  knownDevicesOf(linkId: string): string[] {
    return [...(this.deviceIds.get(linkId) ?? [])].filter((userId) => userId !== this.own.userId);
  }

  /** The whole list takes the place of all that was known, which is how a signed-out device is forgotten. */
  async fetchContacts(): Promise<RestUser[]> {
    const { contacts } = await this.rest.get<ContactsPage>('/v2/user/contacts?contact_version=0');
    this.users.clear();
    this.deviceIds.clear();
    for (const user of contacts) this.keepUser(user);
    return contacts;
  }

  private keepUser(user: RestUser): void {
    this.users.set(user.user_id, user);
    const ids = this.deviceIds.get(user.link_id) ?? new Set();
    this.deviceIds.set(user.link_id, ids.add(user.user_id));
  }

  private keep(group: RestGroup): void {
    this.groups.set(group.group_id, group);
    this.members.set(group.group_id, new Set([...(this.members.get(group.group_id) ?? []), ...(group.members ?? [])]));
  }
}

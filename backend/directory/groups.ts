import type { GroupCategory, GroupMembersPage, GroupRoles } from '@core/records';
import { refuse } from '../http/exchange';
import { randomSecret } from '../secrets';
import type { Store, Table } from '../store';
import type { Accounts } from './accounts';

/** People are named by link id, save in `roster`. */
export interface Group {
  id: string;
  name: string;
  category: GroupCategory;
  description: string;
  announcement: string;
  /** The id of a stored picture, or empty. */
  photo: string;
  owner: string;
  admins: string[];
  members: string[];
  banned: string[];
  /** Empty while the invitation is switched off. */
  shareId: string;
  accessPreset: string;
  ackEnabled: boolean;
  teamId: string | null;
  /** Its 3-D world, if it has one. */
  worldId?: string;
  createdAt: number;
  editedAt: number;
  version: number;
  /** Every registration that is or was in the group, with the version at which it came or went. */
  roster: Record<string, { version: number; isMember: boolean }>;
}

export type NewGroup = Pick<Group, 'id' | 'name' | 'category' | 'owner'> & Partial<Group>;

export function rolesOf(group: Group): GroupRoles {
  return { groupOwner: group.owner, groupAdmins: group.admins, access_preset: group.accessPreset };
}

export function newShareId(): string {
  return randomSecret(9);
}

/** The groups as data. Rights and events are the business of `GroupActions`. */
export class Groups {
  private readonly groups: Table<Group>;

  constructor(
    store: Store,
    private readonly accounts: Accounts,
  ) {
    this.groups = store.table('groups');
  }

  create(given: NewGroup): Group {
    const now = Date.now();
    return this.save({
      description: '',
      announcement: '',
      photo: '',
      admins: [],
      members: [given.owner],
      banned: [],
      shareId: newShareId(),
      accessPreset: '',
      ackEnabled: true,
      teamId: null,
      createdAt: now,
      editedAt: now,
      version: 0,
      roster: {},
      ...given,
    });
  }

  update(id: string, changes: Partial<Group>): Group {
    return this.save({ ...this.get(id), ...changes, editedAt: Date.now() });
  }

  delete(id: string): void {
    this.groups.delete(id);
  }

  find(id: string): Group | undefined {
    return this.groups.get(id);
  }

  get(id: string): Group {
    return this.find(id) ?? refuse(404, 'no such group');
  }

  withShareId(shareId: string): Group {
    return this.groups.values().find((group) => group.shareId === shareId) ?? refuse(404, 'no such invitation');
  }

  of(linkId: string): Group[] {
    return this.groups.values().filter((group) => group.members.includes(linkId));
  }

  /** To be called when a device of the person came or went. */
  refreshRostersOf(linkId: string): void {
    for (const group of this.of(linkId)) this.save(group);
  }

  /** What changed after that version; all members when it is 0. */
  membersSince(group: Group, version: number): GroupMembersPage {
    const changed = Object.entries(group.roster).filter(([, entry]) => entry.version > version);
    const ids = (isMember: boolean) => changed.filter(([, entry]) => entry.isMember === isMember).map(([userId]) => userId);
    return { members: ids(true), removed_members: version ? ids(false) : [], group_version: Math.max(version, group.version) };
  }

  private save(group: Group): Group {
    const present = new Set(group.members.flatMap((linkId) => this.accounts.devicesOf(linkId).map(({ userId }) => userId)));
    const moved = [...new Set([...present, ...Object.keys(group.roster)])].filter(
      (userId) => present.has(userId) !== !!group.roster[userId]?.isMember,
    );
    const version = group.version + Math.sign(moved.length);
    const entries = moved.map((userId) => [userId, { version, isMember: present.has(userId) }] as const);
    return this.groups.set(group.id, { ...group, version, roster: { ...group.roster, ...Object.fromEntries(entries) } });
  }
}

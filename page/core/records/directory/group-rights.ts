/** Who may do what in a group. People are named by link id; without a group every rule fails. */
import type { ConversationRecord } from './conversation';

export type GroupRoles = Pick<ConversationRecord, 'groupOwner' | 'groupAdmin' | 'groupAdmins' | 'access_preset'>;
type Group = GroupRoles | null | undefined;

export enum GroupRank {
  member,
  admin,
  owner,
}

/** People, not registrations. */
export const SMALL_GROUP_CAPACITY = 100;
/** In UTF-16 code units. */
export const GROUP_TEXT_LIMITS = { group_name: 50, description: 500, announcement: 200 } as const;
export const RESTRICTED_PRESET = 'restricted';

export function groupRankOf(group: Group, linkId: string): GroupRank {
  if (!group || !linkId) return GroupRank.member;
  if (group.groupOwner === linkId) return GroupRank.owner;
  return group.groupAdmin === linkId || group.groupAdmins?.includes(linkId) ? GroupRank.admin : GroupRank.member;
}

export function isGroupOwnerOrAdmin(group: Group, linkId: string): boolean {
  return groupRankOf(group, linkId) >= GroupRank.admin;
}

/** Settings, removals and bans take the owner or a listed admin: being named in `groupAdmin` alone is not enough. */
export function canManageGroup(group: Group, actor: string): boolean {
  return groupRankOf(group, actor) === GroupRank.owner || !!group?.groupAdmins?.includes(actor);
}

/** One admin may unmake another. */
export function canChangeRoleToMember(group: Group, actor: string, target: string): boolean {
  return isGroupOwnerOrAdmin(group, actor) && groupRankOf(group, target) === GroupRank.admin;
}

export function canChangeRoleToAdmin(group: Group, actor: string, target: string): boolean {
  return isGroupOwnerOrAdmin(group, actor) && groupRankOf(group, target) === GroupRank.member;
}

export function canChangeRoleToOwner(group: Group, actor: string, target: string): boolean {
  return groupRankOf(group, actor) === GroupRank.owner && target !== actor;
}

/** Also the rule for banning. */
export function canRemoveMember(group: Group, actor: string, target: string): boolean {
  return canManageGroup(group, actor) && groupRankOf(group, target) < groupRankOf(group, actor);
}

export function canUnbanMember(group: Group, actor: string, target: string): boolean {
  return canManageGroup(group, actor) && groupRankOf(group, target) !== GroupRank.owner;
}

/** The owner has to hand the group on first. */
export function canLeaveGroup(group: Group, actor: string): boolean {
  return !!group && groupRankOf(group, actor) !== GroupRank.owner;
}

/** In the main line; threads stay open to all members. */
export function canPostInGroup(group: Group, actor: string): boolean {
  return !!group && (group.access_preset !== RESTRICTED_PRESET || isGroupOwnerOrAdmin(group, actor));
}

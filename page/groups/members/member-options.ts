import {
  canChangeRoleToAdmin,
  canChangeRoleToMember,
  canChangeRoleToOwner,
  canRemoveMember,
  canUnbanMember,
  type GroupRoles,
} from '@core/records';
import type { MenuItem } from '@ui/overlays';

export type MemberOption = 'message' | 'roleToMember' | 'roleToAdmin' | 'roleToOwner' | 'remove' | 'ban' | 'unban';

type Offer = MenuItem<MemberOption> & { isAllowed?: typeof canRemoveMember };

const SEND_MESSAGE: Offer = { value: 'message', label: 'Send Message' };
const FOR_MEMBERS: Offer[] = [
  SEND_MESSAGE,
  { value: 'roleToMember', label: 'Change role to Member', isAllowed: canChangeRoleToMember },
  { value: 'roleToAdmin', label: 'Change role to Admin', isAllowed: canChangeRoleToAdmin },
  { value: 'roleToOwner', label: 'Change role to Owner', isAllowed: canChangeRoleToOwner },
  { value: 'remove', label: 'Remove', danger: true, isAllowed: canRemoveMember },
  { value: 'ban', label: 'Ban from Group', isAllowed: canRemoveMember },
];
const FOR_BANNED: Offer[] = [SEND_MESSAGE, { value: 'unban', label: 'Unban from Group', isAllowed: canUnbanMember }];

/** What the actor may do with a member or a banned person, both named by link id. */
export function memberOptions(group: GroupRoles, actor: string, target: string, isBanned: boolean): MenuItem<MemberOption>[] {
  return (isBanned ? FOR_BANNED : FOR_MEMBERS).filter(({ isAllowed }) => isAllowed?.(group, actor, target) ?? true);
}

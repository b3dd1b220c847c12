import {
  canChangeRoleToAdmin,
  canChangeRoleToMember,
  canChangeRoleToOwner,
  canRemoveMember,
  canUnbanMember,
} from './group-rights';

const GROUP = { groupOwner: 'owner', groupAdmins: ['admin', 'other admin'], groupAdmin: 'named admin' };
const RULES = {
  demote: canChangeRoleToMember,
  promote: canChangeRoleToAdmin,
  handOn: canChangeRoleToOwner,
  remove: canRemoveMember,
  unban: canUnbanMember,
};

it.each([
  ['owner', 'owner', []],
  ['owner', 'admin', ['demote', 'handOn', 'remove', 'unban']],
  ['owner', 'member', ['promote', 'handOn', 'remove', 'unban']],
  ['admin', 'owner', []],
  ['admin', 'other admin', ['demote', 'unban']],
  ['admin', 'member', ['promote', 'remove', 'unban']],
  ['named admin', 'admin', ['demote']],
  ['named admin', 'member', ['promote']],
  ['member', 'other member', []],
])('lets the %s do to the %s: %j', (actor, target, allowed) => {
  const granted = Object.entries(RULES).filter(([, rule]) => rule(GROUP, actor, target));
  expect(granted.map(([name]) => name)).toEqual(allowed);
  expect(Object.values(RULES).some((rule) => rule(undefined, actor, target))).toBe(false);
});

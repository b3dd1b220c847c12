/*
 * Turns requests about groups into three steps: check against the stored group, write through
 * Groups, then hand an event to Events, which sends it after a delay. Additions go through one
 * private path and departures through another, so capacity, announcements and the end of
 * subscriptions are handled in one place each. The methods pass Group values along, and which one
 * they pass matters, because its member list decides who is told. A refusal comes before the write
 * it guards, so a refused call leaves that write undone and unannounced.
 */
import {
  canChangeRoleToAdmin,
  canChangeRoleToMember,
  canChangeRoleToOwner,
  canLeaveGroup,
  canManageGroup,
  canRemoveMember,
  canUnbanMember,
  EventActionType,
  type EventData,
  EventType,
  GroupCategory,
  SMALL_GROUP_CAPACITY,
} from '@core/records';
import { refuse } from '../http/exchange';
import type { Accounts } from './accounts';
import type { Events } from './events';
import { type Group, type Groups, type NewGroup, newShareId, rolesOf } from './groups';

/** The settings that can be changed, with the names by which events know them. */
const FIELD_NAMES = {
  name: 'name',
  description: 'description',
  announcement: 'announcement',
  accessPreset: 'access_preset',
  ackEnabled: 'ack_enabled',
} as const;

/**
 * The keys come from FIELD_NAMES, so an entry added there becomes both a setting that can be
 * changed and a name that the update event can carry.
 */
export type GroupSettings = Partial<Pick<Group, keyof typeof FIELD_NAMES>>;

/** What people do to groups: the right is checked, the data changed, the event sent. Everyone is named by link id. */
export class GroupActions {
  /** People who are added before a group's creation has been announced count as its first members. */
  private readonly unannounced = new Set<string>();

  constructor(
    private readonly accounts: Accounts,
    private readonly groups: Groups,
    private readonly events: Events,
  ) {}

  create(given: NewGroup): Group {
    // Device ids are checked too, because a group and a device are both reached on an "events"
    // topic built from their id, and a shared id would mix their messages.
    if (this.groups.find(given.id) || this.accounts.device(given.id)) refuse(409, 'the id is taken');
    const { id, owner } = this.groups.create(given);
    this.unannounced.add(id);
    // Taken now, so that the event carries the time of creation and not that of the delayed
    // sending.
    const time = Date.now();
    this.events.later(() => {
      this.unannounced.delete(id);
      // Read afresh, since people may have been added during the delay. If the group has been
      // deleted by then, the list is empty.
      const members = this.groups.find(id)?.members ?? [];
      const data = { action_type: EventActionType.created, group_id: id, ...this.naming(owner, members) };
      // Published directly, as this step has already waited; toCircle would add a second delay.
      this.events.publishToCircle(id, members, EventType.groupUpdated, data, time);
    });
    return this.groups.get(id);
  }

  change(actor: string, id: string, settings: GroupSettings): Group {
    const before = this.managedBy(actor, id);
    const changed = (Object.keys(settings) as (keyof GroupSettings)[]).filter((key) => settings[key] !== before[key]);
    // Settings that equal the stored values cause no write and no event.
    if (changed.length === 0) return before;
    const group = this.groups.update(id, settings);
    // With a new name and an ackEnabled that stays the same this gives "name"; if both differ,
    // "name,ack_enabled", in the order of the given keys.
    const fields = changed.map((key) => FIELD_NAMES[key]).join(',');
    this.announceUpdate(group, EventActionType.fieldUpdated, { updated_by: actor, updated_fields: fields });
    return group;
  }

  setPhoto(actor: string, id: string, photo: string): void {
    this.announceUpdate(this.groups.update(id, { photo }), EventActionType.iconUpdated, { updated_by: actor });
  }

  /** Passes over people who are in it already, banned, or unknown. Gives those who were added. */
  add(actor: string, id: string, linkIds: string[]): string[] {
    const group = this.managedBy(actor, id);
    // Repeated ids collapse first: of a, b, a, where b is already a member, only a remains.
    const added = [...new Set(linkIds)].filter(
      (linkId) => this.accounts.find(linkId) && !group.members.includes(linkId) && !group.banned.includes(linkId),
    );
    if (added.length > 0) this.admit(actor, group, added);
    return added;
  }

  join(actor: string, shareId: string): void {
    const group = this.groups.withShareId(shareId);
    if (group.banned.includes(actor)) refuse(403, 'banned from this group');
    // Joining again as a member does nothing and is not an error.
    if (!group.members.includes(actor)) this.admit(actor, group, [actor]);
  }

  leave(actor: string, id: string): void {
    const group = this.groups.get(id);
    if (!group.members.includes(actor)) refuse(403, 'not a member');
    if (!canLeaveGroup(rolesOf(group), actor)) refuse(409, 'the owner has to hand the group on first');
    this.dismiss(actor, group, [actor], EventType.groupMemberLeft);
  }

  remove(actor: string, id: string, targets: string[]): void {
    this.dismiss(actor, this.removableFrom(actor, id, targets), targets, EventType.groupMemberRemoved);
  }

  ban(actor: string, id: string, targets: string[]): void {
    const { banned } = this.removableFrom(actor, id, targets);
    // Only the ban list changes here. The targets are still in the group's members when it is
    // passed to dismiss, so they too receive the event about their removal.
    const group = this.groups.update(id, { banned: [...banned, ...targets] });
    this.dismiss(actor, group, targets, EventType.groupMemberRemoved, EventActionType.memberBanned);
  }

  unban(actor: string, id: string, targets: string[]): void {
    const before = this.groups.get(id);
    if (!targets.every((target) => canUnbanMember(rolesOf(before), actor, target))) refuse(403, 'no right to lift a ban');
    if (!targets.every((target) => before.banned.includes(target))) refuse(400, 'not banned');
    // Lifting a ban does not bring anybody back as a member; they have to be added or join again.
    const group = this.groups.update(id, { banned: without(before.banned, targets) });
    this.announceUpdate(group, EventActionType.memberUnbanned, { group_member_info: this.memberInfo(targets) });
  }

  changeRole(actor: string, id: string, target: string, role: 'admin' | 'member'): void {
    const before = this.managedBy(actor, id);
    if (!before.members.includes(target)) refuse(400, 'not a member');
    const isAllowed = role === 'admin' ? canChangeRoleToAdmin : canChangeRoleToMember;
    if (!isAllowed(rolesOf(before), actor, target)) refuse(target === before.owner ? 403 : 409, 'not a possible change of role');
    const admins = role === 'admin' ? [...before.admins, target] : without(before.admins, [target]);
    this.announceRole(actor, this.groups.update(id, { admins }), target, role);
  }

  transferOwnership(actor: string, id: string, target: string): void {
    const before = this.groups.get(id);
    if (!canChangeRoleToOwner(rolesOf(before), actor, target)) refuse(403, 'only the owner hands a group on');
    if (!before.members.includes(target)) refuse(400, 'not a member');
    // The new owner leaves the admins and the old one becomes one: owner o with admins a, b
    // handing on to a gives owner a with admins b, o.
    const group = this.groups.update(id, { owner: target, admins: [...without(before.admins, [target]), actor] });
    this.announceRole(actor, group, target, 'owner');
    this.announceRole(actor, group, actor, 'admin');
  }

  setInvitation(id: string, isEnabled: boolean): void {
    const group = this.groups.update(id, { shareId: isEnabled ? newShareId() : '' });
    this.announceUpdate(group, isEnabled ? EventActionType.shareUrlEnabled : EventActionType.shareUrlDisabled);
  }

  delete(id: string): void {
    // Kept from before the deletion, as the event and the end of the subscriptions both need the
    // list afterwards.
    const { members } = this.groups.get(id);
    this.groups.delete(id);
    this.events.toCircle(id, members, EventType.groupDeleted, { group_id: id });
    this.events.shutOut(id, members);
  }

  /** Takes a person out whatever the role, as when the team or the account goes. An owner's place passes on. */
  withdraw(linkId: string, { id, owner, admins, members }: Group): void {
    // Admins come before ordinary members: if owner o leaves admin a and member b behind, a
    // inherits; without admins it is the first other member. For anyone but the owner, the heir is
    // simply the present owner.
    const heir = owner === linkId ? without([...admins, ...members], [linkId]).at(0) : owner;
    // Nobody else is left, so the group goes with its last member.
    if (!heir) return this.delete(id);
    // Has to precede leaving, which is refused to an owner. leave then reads the group again and
    // finds the person as an admin.
    if (heir !== owner) this.transferOwnership(owner, id, heir);
    this.leave(linkId, id);
  }

  managedBy(actor: string, id: string): Group {
    const group = this.groups.get(id);
    return canManageGroup(rolesOf(group), actor) ? group : refuse(403, 'only for the owner and admins');
  }

  private removableFrom(actor: string, id: string, targets: string[]): Group {
    const group = this.managedBy(actor, id);
    if (!targets.every((target) => canRemoveMember(rolesOf(group), actor, target))) refuse(403, 'only people of a lower rank');
    // All targets must be members, or none is touched. The length is tested because every() is
    // true for an empty list, which would otherwise pass.
    return targets.length > 0 && targets.every((target) => group.members.includes(target)) ? group : refuse(400, 'not a member');
  }

  private admit(actor: string, before: Group, added: string[]): void {
    const members = [...before.members, ...added];
    // Counts the whole batch before anything is stored, so nobody is added if not all fit. Other
    // categories have no limit here.
    if (before.category === GroupCategory.small && members.length > SMALL_GROUP_CAPACITY) refuse(409, 'the group is full');
    const group = this.groups.update(before.id, { members });
    // Newcomers are in the updated group and so hear of it themselves. Before the creation is
    // announced no event is needed, as that one will name them.
    if (!this.unannounced.has(group.id)) this.announceUpdate(group, EventActionType.memberAdded, this.naming(actor, added));
  }

  private dismiss(actor: string, before: Group, targets: string[], type: EventType, action?: EventActionType): void {
    this.groups.update(before.id, { members: without(before.members, targets), admins: without(before.admins, targets) });
    // Goes to the members as they were before the departure, including those who are going. It
    // must be queued ahead of shutOut, since queued steps run in order and the subscriptions would
    // otherwise end first.
    this.announce(before, type, { action_type: action, ...this.naming(actor, targets) });
    this.events.shutOut(before.id, targets);
  }

  private announceRole(actor: string, group: Group, target: string, role: string): void {
    this.announce(group, EventType.groupMemberRoleUpdated, { target_user_id: target, target_role: role, updated_by: actor });
  }

  private announceUpdate(group: Group, action: EventActionType, data: EventData = {}): void {
    this.announce(group, EventType.groupUpdated, { action_type: action, ...data });
  }

  private announce(group: Group, type: EventType, data: EventData): void {
    this.events.toCircle(group.id, group.members, type, { group_id: group.id, ...data });
  }

  private naming(actor: string, targets: string[]): EventData {
    return { updated_by: actor, target_user_id_list: targets, group_member_info: this.memberInfo(targets) };
  }

  private memberInfo(linkIds: string[]): EventData['group_member_info'] {
    // nameOf also finds accounts marked as deleted, so an event can still name somebody whose
    // account has gone; an unknown id gets an empty name.
    return linkIds.map((linkId) => ({ link_id: linkId, full_name: this.accounts.nameOf(linkId) }));
  }
}

/**
 * Gives a new list and leaves the stored one as it is; unwanted items that are not in the list do
 * no harm.
 */
function without(list: string[], unwanted: string[]): string[] {
  return list.filter((item) => !unwanted.includes(item));
}

/** The lines that tell of a change in a conversation. They are plain text. */
import type { ConversationRecord } from '../directory/conversation';
import { EventActionType, type EventData, type EventPayload, EventType } from './events';
import * as events from './group-events';

/**
 * Whose eyes the lines are written for: `ownLinkId` turns into 'You', the others are looked up by
 * `nameOf`.
 */
export interface KnownPeople {
  ownLinkId: string;
  /** The name under which the user knows the person, when there is one. */
  nameOf(linkId: string): string | undefined;
}

type Group = Pick<ConversationRecord, 'name' | 'description' | 'ackEnabled'>;

const UNKNOWN_NAME = 'Unknown Contact';
const MAX_NAMES = 10;
const nameList = new Intl.ListFormat('en', { type: 'conjunction' });

/** None when there is nothing to tell. `group` is the record as it stands after the change. */
export function groupEventLines(event: EventPayload, group: Group, people: KnownPeople): string[] {
  if (!events.isGroupCreatedEvent(event)) return [textOf(event, group, people)].filter(Boolean);
  // Its first members come with this event or with one of their own, and it shall read the same: nobody added its creator.
  const { updated_by, target_user_id_list } = event.data;
  const others = target_user_id_list?.filter((linkId) => linkId !== updated_by);
  const additions = membersText({ ...event.data, target_user_id_list: others }, 'were added', people);
  return [updated_by === people.ownLinkId ? 'You created the group' : '', additions].filter(Boolean);
}

/**
 * The first test that matches decides, so an event that changed several fields still gives one
 * line. Empty text means nothing to tell, and the caller drops it.
 */
function textOf(event: EventPayload, group: Group, people: KnownPeople): string {
  const { type, data } = event;

  if (events.isGroupNameUpdatedEvent(event)) return `Group name changed to "${group.name}"`;
  if (events.isGroupIconUpdatedEvent(event) || events.isGroupAvatarUpdatedEvent(event)) return 'Group photo changed';
  if (events.isGroupDescriptionUpdatedEvent(event)) return `Group description ${group.description ? 'changed' : 'removed'}`;
  // Only an explicit false reads as 'on'; a group without the field reads 'off'.
  if (events.isGroupAckEnabledUpdatedEvent(event))
    return `Optimized view counts turned ${group.ackEnabled === false ? 'on' : 'off'}`;
  if (events.isAddedToANewGroupEvent(event)) return membersText(data, 'were added', people);
  if (events.isGroupMemberRemovedEvent(event)) {
    if (type === EventType.groupMemberLeft) return membersText(data, 'left', people);
    // A removed user gets no line, even when others went too. Leaving is handled above, so 'You
    // left' still appears.
    if (data.target_user_id_list?.includes(people.ownLinkId)) return '';
    return membersText(data, data.action_type === EventActionType.memberBanned ? 'were banned' : 'were removed', people);
  }
  return events.isGroupMemberRoleUpdatedEvent(event) ? roleText(data, people) : '';
}

/** The same event gives each line once, on whichever device. */
export function lineIdOf({ id }: EventPayload, index: number): string {
  // The first line takes the bare id and later ones add their index, as in 'e7' and 'e71'. Without
  // an event id each call gives a new random one, so repeats cannot be matched.
  return id ? `${id}${index || ''}` : crypto.randomUUID();
}

export function blockText(name: string | null | undefined, isBlocked: boolean): string {
  return `You ${isBlocked ? 'blocked' : 'unblocked'} ${name || 'this contact'}`;
}

function membersText(data: EventData, whatHappened: string, people: KnownPeople): string {
  // Repeats go first, because the grammar below counts distinct people; a missing list gives an
  // empty set.
  const linkIds = [...new Set(data.target_user_id_list)];
  if (linkIds.length === 0) return '';
  const others = linkIds.filter((linkId) => linkId !== people.ownLinkId).map((linkId) => nameIn(data, linkId, people));
  // Fewer others than ids means that the user is among them, and goes first.
  const names = others.length < linkIds.length ? ['You', ...others] : others;
  // Eleven names are still written out; twelve become ten and '2 others', so '1 others' cannot
  // come up.
  const shown = names.length > MAX_NAMES + 1 ? [...names.slice(0, MAX_NAMES), `${names.length - MAX_NAMES} others`] : names;
  // 'You' takes 'were' even alone, so 'was' needs a single person who is someone else. 'left'
  // holds no 'were' and passes unchanged.
  const isSingular = linkIds.length === 1 && others.length === 1;
  return `${nameList.format(shown)} ${isSingular ? whatHappened.replace('were', 'was') : whatHappened}`;
}

function roleText(data: EventData, people: KnownPeople): string {
  const { target_user_id: target, target_role: role, updated_by: actor } = data;
  if (!target) return '';
  const isMe = target === people.ownLinkId;
  const name = isMe ? 'you' : nameIn(data, target, people);
  const title = role === 'owner' ? 'the owner' : 'an admin';
  const isPromoted = role === 'owner' || role === 'admin';
  // Without an actor, or when people change their own role, the line names the target alone: 'ana'
  // made 'admin' by 'ana' gives 'You are now an admin'.
  if (!actor || actor === target) return `${isMe ? 'You are' : `${name} is`} ${isPromoted ? 'now' : 'no longer'} ${title}`;
  const actorName = actor === people.ownLinkId ? 'You' : nameIn(data, actor, people);
  return isPromoted ? `${actorName} made ${name} ${title}` : `${actorName} dismissed ${name} as admin`;
}

function nameIn(data: EventData, linkId: string, people: KnownPeople): string {
  // With `||` an empty name also falls through, first to the event's member info and then to the
  // placeholder.
  return people.nameOf(linkId) || data.group_member_info?.find((member) => member.link_id === linkId)?.full_name || UNKNOWN_NAME;
}

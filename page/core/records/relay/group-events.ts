/** Questions on the back end's events. None holds of an event that names no group. */
import { EventActionType, type EventPayload, EventType, GroupUpdatedField } from './events';

export const isGroupCreatedEvent = (event: EventPayload) => isGroupUpdate(event, EventActionType.created);
/**
 * Holds whoever was added; `isOwnEntry` narrows it to the user.
 */
export const isAddedToANewGroupEvent = (event: EventPayload) => isGroupUpdate(event, EventActionType.memberAdded);
export const isGroupIconUpdatedEvent = (event: EventPayload) => isGroupUpdate(event, EventActionType.iconUpdated);
/**
 * Needs the action `field_updated`: an event with the action `name_updated` doesn't count here.
 */
export const isGroupNameUpdatedEvent = (event: EventPayload) => isFieldUpdate(event, GroupUpdatedField.name);
export const isGroupDescriptionUpdatedEvent = (event: EventPayload) => isFieldUpdate(event, GroupUpdatedField.description);
export const isGroupAvatarUpdatedEvent = (event: EventPayload) => isFieldUpdate(event, GroupUpdatedField.profilePhoto);
export const isGroupAckEnabledUpdatedEvent = (event: EventPayload) => isFieldUpdate(event, GroupUpdatedField.ackEnabled);
export const isGroupMemberRoleUpdatedEvent = (event: EventPayload) => isGroupEvent(event, EventType.groupMemberRoleUpdated);

/** From then on the person gets what is written there. */
export function isOwnEntry(event: EventPayload, ownLinkId: string): boolean {
  const namesMe = !!event.data.target_user_id_list?.includes(ownLinkId);
  // A creation counts without a look at the list; an addition counts only if the list names this
  // link id, so a missing list gives false.
  return isGroupCreatedEvent(event) || (isAddedToANewGroupEvent(event) && namesMe);
}

/**
 * Being removed and leaving count alike; `group_removed_from` and `group_left_from` are other
 * types and give false.
 */
export function isGroupMemberRemovedEvent(event: EventPayload): boolean {
  return isGroupEvent(event, EventType.groupMemberRemoved) || isGroupEvent(event, EventType.groupMemberLeft);
}

function isFieldUpdate(event: EventPayload, field: GroupUpdatedField): boolean {
  // One event can answer several questions: "name,description" holds for both the name and the
  // description.
  return isGroupUpdate(event, EventActionType.fieldUpdated) && !!event.data.updated_fields?.includes(field);
}

function isGroupUpdate(event: EventPayload, action: EventActionType): boolean {
  // The order matters: `data` may be read here, and in `isFieldUpdate`, only because
  // `isGroupEvent` has already found a group id in it.
  return isGroupEvent(event, EventType.groupUpdated) && event.data.action_type === action;
}

function isGroupEvent(event: EventPayload, type: EventType): boolean {
  // Missing data and an empty group id both give false.
  return event.type === type && !!event.data?.group_id;
}

/*
 * Makes the system lines of a group's history: one function builds the message record, the other
 * words an event in English. The wording looks at the event's type first, then at its action, and
 * last at the updated field; an event that fits none of them gives an empty string.
 */
import { EventActionType, type EventPayload, EventType, MessageContentType, type RelayJson, type RestGroup } from '@core/records';
import { completed, type Placement } from '../device/drafts';

/** The line that a phone writes into a group's history. */
export function systemMessage(messageId: string, msg: string, placement: Placement): RelayJson {
  const draft = { messageId, msg, contentType: MessageContentType.systemMessage, type: 'system' };
  // No person is the author of such a line.
  return completed(draft, { userId: '', linkId: '', fullName: '' }, placement);
}

/** Worded as desktops do it. Empty for an event that gives no line. `targetName` is the name of the one whose role changes. */
export function textOfEvent({ type, data }: EventPayload, group: RestGroup, targetName: string, ownLinkId: string): string {
  const people = data.group_member_info ?? [];
  const isOwn = people.some(({ link_id }) => link_id === ownLinkId);
  const others = people.filter(({ link_id }) => link_id !== ownLinkId).map(({ full_name }) => full_name ?? '');
  const names = new Intl.ListFormat('en').format(isOwn ? ['You', ...others] : others);
  // 'Ben was added', but 'You were added' and 'Ben and Cleo were added'.
  const verb = people.length === 1 && !isOwn ? 'was' : 'were';
  if (type === EventType.groupMemberLeft) return `${names} left`;
  if (type === EventType.groupMemberRemoved) return `${names} ${verb} ${data.action_type ? 'banned' : 'removed'}`;
  if (type === EventType.groupMemberRoleUpdated) return `${targetName} is now ${data.target_role}`;
  if (data.action_type === EventActionType.created || data.action_type === EventActionType.memberAdded)
    return `${names} ${verb} added`;
  if (data.action_type === EventActionType.iconUpdated) return 'Group photo changed';
  // `updated_fields` is matched whole, so a value other than these three keys gives no text.
  const fieldTexts: Record<string, string> = {
    name: `Group name changed to "${group.group_name}"`,
    description: 'Group description changed',
    ack_enabled: `Optimized view counts turned ${group.ack_enabled === false ? 'on' : 'off'}`,
  };
  return fieldTexts[data.updated_fields ?? ''] ?? '';
}

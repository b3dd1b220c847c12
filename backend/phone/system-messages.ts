import { EventActionType, type EventPayload, EventType, MessageContentType, type RelayJson, type RestGroup } from '@core/records';
import { completed, type Placement } from '../device/drafts';

/** The line that a phone writes into a group's history. */
export function systemMessage(messageId: string, msg: string, placement: Placement): RelayJson {
  const draft = { messageId, msg, contentType: MessageContentType.systemMessage, type: 'system' };
  return completed(draft, { userId: '', linkId: '', fullName: '' }, placement);
}

/** Empty for an event that gives no line. `targetName` is the name of the one person whom a change of role concerns. */
export function textOfEvent({ type, data }: EventPayload, group: RestGroup, targetName: string): string {
  const names = new Intl.ListFormat('en').format(data.group_member_info?.map(({ full_name }) => full_name ?? '') ?? []);
  const verb = data.group_member_info?.length === 1 ? 'was' : 'were';
  if (type === EventType.groupMemberLeft) return `${names} left`;
  if (type === EventType.groupMemberRemoved) return `${names} ${verb} ${data.action_type ? 'banned' : 'removed'}`;
  if (type === EventType.groupMemberRoleUpdated) return `${targetName} is now ${data.target_role}`;
  if (data.action_type === EventActionType.created || data.action_type === EventActionType.memberAdded) return `${names} joined`;
  if (data.action_type === EventActionType.iconUpdated) return 'The group has a new photo';
  const fieldTexts: Record<string, string> = {
    name: `The group is now called "${group.group_name}"`,
    description: 'The group has a new description',
    ack_enabled: `View counts are now ${group.ack_enabled === false ? 'optimized' : 'live'}`,
  };
  return fieldTexts[data.updated_fields ?? ''] ?? '';
}

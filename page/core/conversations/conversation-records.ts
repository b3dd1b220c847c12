import { type ConversationRecord, GroupCategory, MessageContentType, type RestGroup, tryParse, type User } from '../records';
import { getEpochTimeFromGMT } from '../utils/dates';

/** A changed group, for the views that show it. */
export interface GroupDetailsPayload {
  payloads: ConversationRecord[];
  deletedConversations: string[];
}

export function constructConvoJsonFromApiCall(group: RestGroup): ConversationRecord {
  const customData = group.custom_data ? tryParse(group.custom_data) : undefined;
  return {
    id: group.group_id,
    name: group.group_name,
    avatar: group.photo,
    description: group.description,
    announcement: group.announcement,
    groupCategory: group.category,
    access_preset: group.access_preset,
    ackEnabled: group.ack_enabled === null ? true : group.ack_enabled,
    members: group.members,
    memberCount: group.member_count,
    ownerId: group.owner,
    groupOwner: group.owner,
    groupAdmin: group.group_admin,
    groupAdmins: group.admins ?? [],
    moderators: group.moderators ?? [],
    banned: group.banned ?? [],
    muted: group.is_mute,
    preferences: group.preferences,
    shareUrl: group.share_url ?? '',
    theme: group.theme,
    customData: customData ?? {},
    worldId: worldIdOf(customData?.value),
    team: group.team_id ? { teamId: group.team_id } : undefined,
    createdAt: group.create_time ? getEpochTimeFromGMT(group.create_time) : Date.now(),
    modifiedAt: group.edit_time ? getEpochTimeFromGMT(group.edit_time) : Date.now(),
  };
}

/** Completes a group's record for the list. Until it has a message it shows no preview and sorts by its last change. */
export function constructConvoJsonFromGroupDetail(group: ConversationRecord): ConversationRecord {
  const { id, modifiedAt } = group;
  return {
    ...group,
    conversationRefId: id,
    type: 'group',
    deleted: false,
    lastMessageObj: {
      conversationRefId: id,
      messageId: '',
      from: '',
      contentType: MessageContentType.text,
      msg: '',
      createAt: modifiedAt,
      modifyAt: modifiedAt,
    },
  };
}

export function constructConversationFromUser(user: Pick<User, 'linkId' | 'fullName' | 'phone' | 'photo'>): ConversationRecord {
  const name = user.fullName ?? user.phone ?? '';
  return {
    id: user.linkId,
    conversationRefId: user.linkId,
    type: 'oneToOne',
    name,
    fullName: name,
    phone: user.phone ?? '',
    avatar: user.photo ?? '',
  };
}

export function constructConversationPayload(conversation: ConversationRecord): GroupDetailsPayload {
  return { payloads: [conversation], deletedConversations: [] };
}

export function isConversationForLargeGroup(conversation: ConversationRecord | undefined): boolean {
  return conversation?.type === 'group' && conversation.groupCategory === GroupCategory.large;
}

/** A group without a category is small. */
export function isSmallGroup(category: GroupCategory | '' | null | undefined): boolean {
  return !category || category === GroupCategory.small;
}

export function isGroupMember(conversation: ConversationRecord | undefined, userId: string): boolean {
  return conversation?.type === 'group' && !!conversation.members?.includes(userId);
}

export function shouldUpdateUserOnUserChange(before: User, after: User): boolean {
  return before.fullName !== after.fullName || before.phone !== after.phone;
}

/** The 3D world that a group's custom data links to; empty when there is none. */
export function worldIdOf(customData: unknown): string {
  return (customData as { quovan?: { world_id?: string } } | null | undefined)?.quovan?.world_id ?? '';
}

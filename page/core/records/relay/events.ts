import type { Preferences } from '../directory/conversation';

/** What the back end announces on the events topics. */
export interface EventPayload {
  /** Becomes the id of the system message that the event gives. */
  id?: string;
  /** When it happened, by the back end's clock. It may have waited since, behind messages that are newer. */
  time?: number;
  type: EventType;
  data: EventData;
}

/** People are named by link id, save in `user_id`, which may name a registration. */
export interface EventData {
  action_type?: EventActionType;
  group_id?: string;
  team_id?: string;
  target_user_id_list?: string[];
  target_user_id?: string;
  target_role?: string;
  target_type?: 'user' | 'oneToOne' | 'group' | 'thread';
  target_id?: string;
  /** Field names, joined by ",". */
  updated_fields?: string;
  updated_by?: string;
  user_id?: string;
  /** The computer's id. */
  device_id?: string;
  group_member_info?: { link_id: string; full_name?: string }[];
  prefs?: Preferences;
}

export enum EventType {
  userUpdate = 'user_update',
  groupUpdated = 'group_updated',
  teamUpdated = 'team_updated',
  groupDeleted = 'group_deleted',
  groupLeftFrom = 'group_left_from',
  groupMemberLeft = 'group_member_left',
  groupMemberRemoved = 'group_member_removed',
  teamMemberRemoved = 'team_member_removed',
  teamMemberRoleUpdated = 'team_member_role_updated',
  groupMemberRoleUpdated = 'group_member_role_updated',
  groupRemovedFrom = 'group_removed_from',
  userPreferenceUpdate = 'user_preference_update',
  sessionExpired = 'session_expired',
}

export enum EventActionType {
  created = 'created',
  iconUpdated = 'icon_updated',
  nameUpdated = 'name_updated',
  memberAdded = 'member_added',
  shareUrlEnabled = 'share_url_enabled',
  shareUrlDisabled = 'share_url_disabled',
  fieldUpdated = 'field_updated',
  memberUnbanned = 'member_unbanned',
  memberBanned = 'member_banned',
  userDelete = 'user_deleted',
}

export enum GroupUpdatedField {
  name = 'name',
  description = 'description',
  ackEnabled = 'ack_enabled',
  accessPreset = 'access_preset',
  profilePhoto = 'profile_photo',
}

/** The bodies of the back end's REST requests and answers. */
import type { GroupCategory, Preferences } from './directory/conversation';

/** Most answers lie under `success`; tokens, registration, calls and file addresses lie at the top. */
export interface Success<Body> {
  success: Body;
}

export interface TokenAnswer {
  access_token: string;
  refresh_token: string;
  /** Not in the answer to a renewal. */
  user_id?: string;
}

/** Keys are base64 of 33 bytes; a one-time pre-key has its id in four bytes before them. */
export interface PreKeyBundleUpload {
  registration_id: number;
  identity_public_key: string;
  signed_prekey_id: number;
  signed_prekey: string;
  signed_prekey_signature: string;
  pre_keys: string[];
}

export interface RegisterInfoRequest extends PreKeyBundleUpload {
  apns_id: string;
  gcm_id: string;
  device_type: string | null;
  /** The Signal device id. */
  device_id: number;
}

export interface RegisterInfoResponse {
  mqtt_persistent_client: string;
  mqtt_non_persistent_client: string;
  mqtt_username: string;
  mqtt_password: string;
  cluster_id: string;
  link_id: string;
  user_id: string;
}

export interface RestUser {
  user_id: string;
  link_id: string;
  full_name: string;
  announcement?: string;
  phone?: string;
  photo?: string;
  email?: string;
  /** The asker's, for this person. */
  preferences?: Preferences;
  device_type?: string;
  device_id?: number;
  registration_id?: number;
  identity_public_key?: string;
  /** Only when asked for, and while one is left. */
  pre_key?: string;
  signed_prekey_id?: number;
  signed_prekey?: string;
  signed_prekey_signature?: string;
  user_version?: number;
  user_role?: string;
}

export interface ContactsPage {
  contacts: RestUser[];
  current_contact_version: number;
}

export interface RestGroup {
  group_id: string;
  group_name: string;
  photo?: string;
  description?: string;
  announcement?: string;
  category?: GroupCategory;
  owner?: string;
  group_admin?: string;
  admins?: string[];
  moderators?: string[];
  banned?: string[];
  members?: string[];
  member_count?: number;
  is_mute?: boolean;
  preferences?: Preferences;
  share_url?: string;
  theme?: { bg_image_url?: string };
  access_preset?: string;
  /** Null counts as true. */
  ack_enabled?: boolean | null;
  /** JSON text. */
  custom_data?: string;
  team_id?: string | null;
  /** Without a zone, meant as UTC. */
  create_time?: string;
  edit_time?: string;
}

export interface GroupListPage {
  group_list: RestGroup[];
  total_page: number;
  total_count: number;
}

export interface GroupMembersPage {
  members: string[];
  removed_members: string[];
  group_version: number;
}

/** What an invitation shows of a group. */
export interface RestGroupInfo {
  group_id: string;
  group_name: string;
  group_owner: string;
  group_photo: string;
  total_member: number;
  group_category: GroupCategory;
  description: string;
  group_announcement: string;
}

export interface RestTeam {
  team_id: string;
  name: string;
  code?: string;
  description?: string;
  created_by?: string;
  create_time?: string;
  edited_by?: string;
  edit_time?: string;
  admins?: string[];
  tag_list?: string[];
}

export interface RestTeamMember {
  link_id: string;
  user_role: string;
}

export interface AckChannelConfig {
  config: { centrifugo: { acknowledgementUrl: string; acknowledgementToken: string } };
}

/** Every version is a dotted text. */
export interface UpdateDescriptor {
  os: string;
  version_name: string;
  version_code: string;
  build_type: string;
  store: string;
  is_store_link: boolean;
  minversion_code: string;
  android_min_version: string;
  ios_min_version: string;
  db_version: number;
}

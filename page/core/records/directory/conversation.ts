import type { RelayJson } from '../message/message';

/** A conversation as it is stored, and as it is handed to the list: whatever is left out stays as it was. */
export interface ConversationRecord extends Preferences {
  /** The group's id, or the peer's link id. */
  id: string;
  conversationRefId?: string;
  type?: ConversationType;
  name?: string;
  fullName?: string;
  phone?: string;
  avatar?: string;
  backgroundPhoto?: string;
  theme?: { bg_image_url?: string };
  description?: string;
  announcement?: string;
  shareUrl?: string;
  customData?: unknown;
  worldId?: string;
  team?: { teamId: string };

  groupCategory?: GroupCategory;
  /** "restricted" when only owner and admins may post. */
  access_preset?: string;
  /** False: receipts come as counts from the back end. */
  ackEnabled?: boolean;
  /** User ids of every registration of every member. Roles and bans name link ids. */
  members?: string[];
  /** People, not registrations. */
  memberCount?: number;
  memberVersion?: number;
  groupOwner?: string;
  ownerId?: string;
  groupAdmin?: string;
  groupAdmins?: string[];
  moderators?: string[];
  banned?: string[];
  /**
   * People who are no longer members, or no longer run the group, while the event that says so has yet to come. What they
   * sent before it is still on its way. Link ids.
   */
  formerMembers?: string[];
  formerAdmins?: string[];
  /** Only admins may write, while the event that says so has yet to come. */
  wasOpen?: boolean;

  preferences?: Preferences;
  /** The back end has yet to say what the person has set here. */
  awaitsPreferences?: boolean;
  pinnedAt?: number;
  deleted?: boolean;
  isUserDeleted?: boolean;
  /** Exists only so that a contact can be shown; stays out of the sidebar until it has a message. */
  isOnlyVisibleInContact?: boolean;
  isTranslationEnabled?: boolean;

  lastMessageObj?: ConversationLastMessage;
  threadLastMessageObj?: ConversationLastMessage;
  /** The phone's last message when this device was signed in. It need not be stored here, and precedes all that came since. */
  phoneLastMessageObj?: RelayJson;
  isThreadExist?: boolean;
  createdAt?: number;
  modifiedAt?: number;
  oldestMsgSyncCompleted?: boolean;
  isOldestMessageSyncCompleted?: boolean;
  olderMessageNotFound?: boolean;
}

/** The stored row: the record and what the model derives from it. */
export interface ConversationRow extends ConversationRecord {
  membersLinkIds?: string[];
  hasLeftGroup?: boolean;
  contactType?: string;
  /** An HTML fragment. */
  lastMessage?: string;
  lastMessageId?: string;
  lastMsgUpdateTime?: number;
  threadLastMessage?: string;
  threadLastMessageId?: string;
  threadLastMsgUpdateTime?: number;
  sortingId?: string;
}

export type ConversationType = 'group' | 'oneToOne';

/** What a conversation keeps of its last message. */
export type ConversationLastMessage = Partial<RelayJson> & { root_thread_title?: string };

/** What a person can set for a conversation, and how it is until then. */
export const NO_PREFERENCES = { blocked: false, muted: false, archived: false, pinned: false };
export type Preferences = Partial<typeof NO_PREFERENCES>;

export type PreferenceTarget = 'user' | 'oneToOne' | 'group' | 'thread';

export enum GroupCategory {
  small = 'small',
  /** Not encrypted for each device: its messages go to the group's own topic. */
  large = 'large',
  voip = 'voip',
}

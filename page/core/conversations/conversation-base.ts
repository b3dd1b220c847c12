import { signal } from '@angular/core';
import { type ConversationRecord, NO_PREFERENCES, type Preferences } from '../records';

export interface ConversationFields extends Omit<ConversationRecord, 'id' | 'members' | 'preferences'> {
  members: string[];
  hasLeftGroup?: boolean;
  /** Threads included. Never stored: it is rebuilt from the receipts. */
  unreadCount?: number;
  /** Time of the last activity; it only rises. */
  lastMsgUpdateTime: number;
  threadLastMsgUpdateTime: number;
}

/** What the conversation works out itself. */
const DERIVED = {
  hasLeftGroup: true,
  unreadCount: true,
  lastMessageObj: true,
  lastMsgUpdateTime: true,
  threadLastMessageObj: true,
  threadLastMsgUpdateTime: true,
} satisfies Partial<Record<keyof ConversationFields, true>>;

/** What passes from a record to the conversation, and from there to its row, as it is. */
const COPIED = {
  conversationRefId: true,
  type: true,
  name: true,
  fullName: true,
  phone: true,
  avatar: true,
  backgroundPhoto: true,
  theme: true,
  description: true,
  announcement: true,
  shareUrl: true,
  customData: true,
  worldId: true,
  team: true,
  groupCategory: true,
  access_preset: true,
  ackEnabled: true,
  members: true,
  memberCount: true,
  memberVersion: true,
  groupOwner: true,
  ownerId: true,
  groupAdmin: true,
  groupAdmins: true,
  moderators: true,
  banned: true,
  formerMembers: true,
  formerAdmins: true,
  wasOpen: true,
  awaitsPreferences: true,
  pinnedAt: true,
  deleted: true,
  isUserDeleted: true,
  isOnlyVisibleInContact: true,
  isTranslationEnabled: true,
  isThreadExist: true,
  createdAt: true,
  modifiedAt: true,
  oldestMsgSyncCompleted: true,
  isOldestMessageSyncCompleted: true,
  olderMessageNotFound: true,
  phoneLastMessageObj: true,
} satisfies Record<Exclude<keyof ConversationFields, keyof typeof DERIVED | keyof Preferences>, true>;

export const PREFERENCE_FLAGS = Object.keys(NO_PREFERENCES) as (keyof Preferences)[];
export const COPIED_FIELDS = [...(Object.keys(COPIED) as (keyof typeof COPIED)[]), ...PREFERENCE_FLAGS];

abstract class TrackedFields {
  private readonly values: ConversationFields = {
    members: [],
    lastMsgUpdateTime: 0,
    threadLastMsgUpdateTime: 0,
    ...NO_PREFERENCES,
  };
  private readonly revision = signal(0);

  static {
    for (const field of [...COPIED_FIELDS, ...(Object.keys(DERIVED) as (keyof typeof DERIVED)[])]) {
      Object.defineProperty(this.prototype, field, {
        get(this: TrackedFields) {
          this.revision();
          return (field === 'fullName' && this.values.name) || this.values[field];
        },
        set(this: TrackedFields, value: never) {
          if (this.values[field] === value) return;
          this.values[field] = value;
          this.revision.update((count) => count + 1);
          this.changed(field);
        },
      });
    }
  }

  /** What was assigned to `fullName`; reading that field gives `name` when there is one. */
  protected get storedFullName(): string | undefined {
    this.revision();
    return this.values.fullName;
  }

  /** Called after a field took a different value. */
  protected abstract changed(field: keyof ConversationFields): void;
}

/**
 * The fields of a conversation. Reading one is tracked like reading a signal, so that a template or `computed` follows
 * the conversation by itself. They are accessors: spreading a conversation copies none of them.
 */
export const ConversationBase = TrackedFields as abstract new () => TrackedFields & ConversationFields;

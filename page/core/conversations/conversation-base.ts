import { signal } from '@angular/core';
import type { ConversationRecord, Preferences } from '../records';

export interface ConversationFields extends Omit<ConversationRecord, 'id' | 'members' | 'preferences'> {
  members: string[];
  hasLeftGroup?: boolean;
  /** Threads included. Never stored: it is rebuilt from the receipts. */
  unreadCount?: number;
  /** Time of the last activity; it only rises. */
  lastMsgUpdateTime: number;
  threadLastMsgUpdateTime: number;
}

export const PREFERENCE_FLAGS = ['blocked', 'archived', 'muted', 'pinned'] as const satisfies (keyof Preferences)[];

/** The fields that pass from a record to the conversation, and from there to its row, as they are. */
export const COPIED_FIELDS = [
  ...['conversationRefId', 'type', 'name', 'fullName', 'phone', 'avatar', 'backgroundPhoto', 'theme', 'description'],
  ...['announcement', 'shareUrl', 'customData', 'worldId', 'team', 'groupCategory', 'access_preset', 'ackEnabled'],
  ...['members', 'memberCount', 'memberVersion', 'groupOwner', 'ownerId', 'groupAdmin', 'groupAdmins', 'moderators', 'banned'],
  ...['formerMembers', 'formerAdmins'],
  ...PREFERENCE_FLAGS,
  ...['pinnedAt', 'deleted', 'isUserDeleted', 'isOnlyVisibleInContact', 'isTranslationEnabled', 'isThreadExist'],
  ...['createdAt', 'modifiedAt', 'oldestMsgSyncCompleted', 'isOldestMessageSyncCompleted', 'olderMessageNotFound'],
  'phoneLastMessageObj',
] as const satisfies (keyof ConversationFields)[];

const OTHER_FIELDS = [
  ...['hasLeftGroup', 'unreadCount', 'lastMessageObj', 'lastMsgUpdateTime', 'threadLastMessageObj', 'threadLastMsgUpdateTime'],
] as const satisfies (keyof ConversationFields)[];

abstract class TrackedFields {
  private readonly values: ConversationFields = { members: [], lastMsgUpdateTime: 0, threadLastMsgUpdateTime: 0 };
  private readonly revision = signal(0);

  static {
    for (const field of [...COPIED_FIELDS, ...OTHER_FIELDS]) {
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

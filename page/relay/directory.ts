/** What the relay needs of the account's directory and session, which stand above it and provide these. */
import type {
  AckPayload,
  ConversationRecord,
  Preferences,
  PreferenceTarget,
  RelayJson,
  RelayPayload,
  Success,
  TeamMemberRecord,
  TeamRecord,
  User,
} from '@core/records';

/** People and their registrations. */
export abstract class Directory {
  /** The user in memory, else fetched unless that is forbidden; null when there is none or the request fails. */
  abstract getUserDetails(id: string, mayFetch?: boolean): Promise<User | null>;
  /** Fetches and stores the user, with a one-time pre-key when asked. Null on any failure. */
  abstract getUserById(id: string, sharePreKey?: boolean): Promise<User | null>;
  /** Like `getUserById`, but null only when the account is gone: any other failure rejects, and may be repeated. */
  abstract fetchUser(id: string, sharePreKey?: boolean): Promise<User | null>;
  /** For a registration that has ended: it goes from memory and from the store. */
  abstract removeUser(id: string): Promise<void>;
  /** The id itself when nobody is found. */
  abstract getLinkIdFromUserId(userId: string): Promise<string>;
  abstract getLinkedUserIds(linkId: string): string[];
  abstract getConversationRefIdFromMessagePayload(message: RelayJson, receiverId?: string | null): Promise<string | undefined>;
  abstract getConversationRefIdFromRelayPayload(payload: RelayPayload): Promise<string | undefined>;
  abstract getConversationRefIdFromMsgStatusPayload(receipt: AckPayload): Promise<string>;
}

export abstract class GroupDirectory {
  /** The group as the back end has it now; rejects on failure. */
  abstract getConversationById(groupId: string): Promise<ConversationRecord>;
  /** No members when this account is not among them; null when the request fails. */
  abstract getGroupMembersByGroupId(groupId: string): Promise<{ members: string[]; memberVersion: number } | null>;
}

export abstract class GroupMemberDirectory {
  /** Fetches those of the registrations that are not in memory. Never rejects. */
  abstract fetchGroupMembersDetails(
    members: string[],
    groupId: string,
    category: ConversationRecord['groupCategory'],
  ): Promise<void>;
}

export abstract class TeamDirectory {
  abstract getTeamById(teamId: string): Promise<TeamRecord | undefined>;
  abstract loadTeamMembers(teamId: string): Promise<void>;
  abstract updateTeamMember(member: TeamMemberRecord): Promise<void>;
}

export abstract class ContactDirectory {
  abstract processContactsQueryResponse(answer: RelayPayload): Promise<void>;
  /** Fetches what changed in the back end's list of contacts. */
  abstract getContactsFromService(): Promise<void>;
  abstract publishContactQueryToMobile(): void;
}

export abstract class PreferenceDirectory {
  /** Rejects on failure. */
  abstract getUserPreferencesV2(targetId: string, targetType: PreferenceTarget): Promise<Success<Preferences>>;
}

/** What the registration and the back end's configuration gave for the live connections. */
export abstract class RelayCredentials {
  abstract getMqttPersistentClient(): string | null;
  abstract getMqttNonPersistentClient(): string | null;
  abstract getMqttUserName(): string | null;
  abstract getMqttPassword(): string | null;
  abstract getWebsocketAcknowledgementUrl(): string | null;
  abstract getWebsocketToken(): string | null;
}

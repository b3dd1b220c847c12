/** Which copy of a message goes where, and what becomes of a copy that an earlier attempt has left. */
import {
  type ConversationRecord,
  GroupCategory,
  isTombstone,
  isUploadUnfinished,
  MessageContentType,
  type PendingPublication,
  PendingTaskQuery,
  type PublicationTarget,
  quoteOf,
  type RelayJson,
} from '@core/records';

export type Addressee = Pick<ConversationRecord, 'id' | 'type' | 'groupCategory' | 'members'>;

export interface DeviceDirectory {
  getCurrentUserId(): string;
  getCurrentUserLinkId(): string;
  getLinkedUserIds(linkId: string): string[];
  idListToLinkIdlist(userIds: readonly string[]): string[];
}

/** One target for each device, the other people's first and never this one; for a large group, the group itself. */
export function targetsOf(record: RelayJson, conversation: Addressee, directory: DeviceDirectory): PublicationTarget[] {
  const { id, type, groupCategory } = conversation;
  const isGroup = type === 'group' || !!groupCategory;
  const isForOwnDevices = !!quoteOf(record).deleteChat && record.deleteForOther !== true;
  if (groupCategory === GroupCategory.large && !isForOwnDevices) return [{ id, groupCategory }];

  // Registrations that are not in memory yet count too: a link id is its phone's user id, and `members` lists them all.
  const named = isForOwnDevices ? [] : isGroup ? (conversation.members ?? []) : [id];
  const linkIds = [...directory.idListToLinkIdlist(named), ...(isGroup ? [] : named)];
  const ownIds = directory.getLinkedUserIds(directory.getCurrentUserLinkId());
  const otherIds = [...named, ...linkIds.flatMap((linkId) => directory.getLinkedUserIds(linkId))];
  const userIds = new Set([...otherIds.filter((userId) => !ownIds.includes(userId)), ...ownIds]);
  userIds.delete(directory.getCurrentUserId());
  return [...userIds].map((userId) => ({
    id: userId,
    groupCategory: null,
    members: null,
    groupId: isGroup ? id : '',
    threadId: id,
  }));
}

/**
 * The row for one copy. Its id names no version, so that a newer one takes its place. The record itself is carried only where
 * the message store may not have it at a replay.
 */
export function getPendingTaskTableEntry(record: RelayJson, target: PublicationTarget): PendingPublication {
  const deleteChat = !!quoteOf(record).deleteChat;
  return {
    id: `${record.messageId}_${target.id}`,
    query: PendingTaskQuery.pendingMsgPublish,
    encrypted: target.groupCategory !== GroupCategory.large,
    threadInfo: target,
    deleteChat,
    ...(deleteChat && { relayJson: record }),
  };
}

export function messageIdOf(task: PendingPublication): string {
  return task.id.split('_')[0];
}

/** What a left-over row is to publish; nothing when its message is gone. */
export function recordToRepeat(task: PendingPublication, stored: RelayJson | null): RelayJson | undefined {
  if (task.relayJson) return task.relayJson;
  // A chat deletion takes the place of the last message, and may be meant for the own devices alone.
  if (!stored || (quoteOf(stored).deleteChat && !task.deleteChat)) return undefined;
  // An edit whose file is not up yet has no address to tell. It is published when it has.
  if (isUploadUnfinished(stored)) return undefined;
  return isTombstone(stored) ? { ...stored, msg: '' } : stored;
}

/** Reactions and chat deletions have no bubble that could show a tick. */
export function showsTick(record: RelayJson): boolean {
  return record.contentType !== MessageContentType.reaction && !quoteOf(record).deleteChat;
}

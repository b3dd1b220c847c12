/** Which copy of a message goes where, and what becomes of a copy that an earlier attempt has left. */
import {
  type ConversationRecord,
  GroupCategory,
  isTombstone,
  isUploadUnfinished,
  MessageContentType,
  type PendingDeparture,
  type PendingPublication,
  type PendingTask,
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

/**
 * The tasks to be stored with the message: one for each device or large group, or one for a whole small group. A chat is deleted only
 * for those who are in the group at the press.
 */
export function tasksFor(record: RelayJson, conversation: Addressee, directory: DeviceDirectory): PendingDeparture[] {
  const { id, groupCategory } = conversation;
  if (isGroup(conversation) && groupCategory !== GroupCategory.large && !quoteOf(record).deleteChat)
    return [{ id: `${record.messageId}_${id}`, query: PendingTaskQuery.groupMessage, groupId: id }];
  return targetsOf(record, conversation, directory).map((target) => getPendingTaskTableEntry(record, target));
}

/** One target for each device, the other people's first and never this one; for a large group, the group itself. */
export function targetsOf(record: RelayJson, conversation: Addressee, directory: DeviceDirectory): PublicationTarget[] {
  const { id, groupCategory } = conversation;
  const isForOwnDevices = !!quoteOf(record).deleteChat && record.deleteForOther !== true;
  if (groupCategory === GroupCategory.large && !isForOwnDevices) return [{ id, groupCategory }];

  // Registrations that are not in memory yet count too: a link id is its phone's user id, and `members` lists them all.
  const named = isForOwnDevices ? [] : isGroup(conversation) ? (conversation.members ?? []) : [id];
  const linkIds = [...directory.idListToLinkIdlist(named), ...(isGroup(conversation) ? [] : named)];
  const ownIds = directory.getLinkedUserIds(directory.getCurrentUserLinkId());
  const otherIds = [...named, ...linkIds.flatMap((linkId) => directory.getLinkedUserIds(linkId))];
  const userIds = new Set([...otherIds.filter((userId) => !ownIds.includes(userId)), ...ownIds]);
  userIds.delete(directory.getCurrentUserId());
  return [...userIds].map((userId) => ({
    id: userId,
    groupCategory: null,
    members: null,
    groupId: isGroup(conversation) ? id : '',
    threadId: id,
  }));
}

function isGroup({ type, groupCategory }: Addressee): boolean {
  return type === 'group' || !!groupCategory;
}

/** The row for one copy. Its id names no version, so that a newer one takes its place. */
export function getPendingTaskTableEntry(record: RelayJson, target: PublicationTarget): PendingPublication {
  return {
    id: `${record.messageId}_${target.id}`,
    query: PendingTaskQuery.pendingMsgPublish,
    encrypted: target.groupCategory !== GroupCategory.large,
    threadInfo: target,
    ...(quoteOf(record).deleteChat && { relayJson: record }),
  };
}

export function isDeparture(task: PendingTask): task is PendingDeparture {
  return task.query === PendingTaskQuery.pendingMsgPublish || task.query === PendingTaskQuery.groupMessage;
}

export function tellsOfDeletedChat(task: PendingTask): task is PendingPublication & { relayJson: RelayJson } {
  return 'relayJson' in task;
}

export function messageIdOf(task: PendingDeparture): string {
  return task.id.split('_')[0];
}

/** What a left-over row is to publish; nothing when its message is gone. */
export function recordToRepeat(task: PendingDeparture, stored: RelayJson | null): RelayJson | undefined {
  if (tellsOfDeletedChat(task)) return task.relayJson;
  // A chat deletion takes the place of the last message, and may be meant for the own devices alone.
  if (!stored || quoteOf(stored).deleteChat) return undefined;
  // An edit whose file is not up yet has no address to tell. It is published when it has.
  if (isUploadUnfinished(stored)) return undefined;
  return isTombstone(stored) ? { ...stored, msg: '' } : stored;
}

/** Reactions and chat deletions have no bubble that could show a tick. */
export function showsTick(record: RelayJson): boolean {
  return record.contentType !== MessageContentType.reaction && !quoteOf(record).deleteChat;
}

/** How a thread's row is made from its messages. */
import { resolveMessageTimestamp } from '@core/conversations/conversation';
import {
  DELETION_HEADER,
  isTombstone,
  MessageContentType,
  MessageLayout,
  type RelayJson,
  type Reply,
  type ThreadRecord,
} from '@core/records';

/** The preview of a message: as a thread's name without its sender, as its last reply with. */
export type Preview = (message: RelayJson, isName: boolean) => string;

/** Counted under its root's bubble. */
export function isCountedReply(reply: RelayJson): boolean {
  return reply.contentType !== MessageContentType.reaction && !reply.layout;
}

/** Attachments can be a thread's last message too. */
export function canBeLastReply(reply: RelayJson): boolean {
  return reply.contentType !== MessageContentType.reaction && (!reply.layout || reply.layout === MessageLayout.note);
}

/** A note, or a message whose thread was given a title, has a row even without replies. */
export function isThreadOfItsOwn(root: RelayJson): boolean {
  return !!root.rootThreadTitle || root.contentType === MessageContentType.note;
}

/** Nothing is left of the thread but the places of deleted messages. */
export function isOver(root: RelayJson | null | undefined, replies: RelayJson[]): boolean {
  return (!root || isTombstone(root)) && !replies.some((reply) => canBeLastReply(reply) && !isTombstone(reply));
}

/** The one written or changed last; of two, the later in the list. A deleted one only where there is no other. */
export function lastReplyOf(replies: RelayJson[]): RelayJson | undefined {
  const candidates = replies.filter(canBeLastReply);
  const standing = candidates.filter((reply) => !isTombstone(reply));
  return (standing.length > 0 ? standing : candidates).reduce<RelayJson | undefined>(
    (last, reply) => (last && resolveMessageTimestamp(last) > resolveMessageTimestamp(reply) ? last : reply),
    undefined,
  );
}

export function lastReplyFields(reply: RelayJson | undefined, preview: Preview): Partial<ThreadRecord> {
  return {
    lastMessage: reply && preview(reply, false),
    lastMessageId: reply?.messageId,
    lastMessageObj: reply,
    lastMsgUpdateTime: reply?.createAt,
  };
}

/** The root is missing while it is not stored here. */
export function constructThreadFromMessage(
  reply: Reply,
  root: RelayJson | null,
  ownerId: string,
  preview: Preview,
): ThreadRecord {
  return {
    ...newRow(reply.threadId, reply, ownerId),
    ...lastReplyFields(reply, preview),
    hasReplies: reply.contentType !== MessageContentType.reaction,
    ...(root && {
      conversationRefId: root.conversationRefId,
      name: preview(root, true),
      threadInfo: root,
    }),
  };
}

export function constructThreadFromRootMessage(root: RelayJson, ownerId: string, preview: Preview): ThreadRecord {
  return { ...newRow(root.messageId, root, ownerId), name: preview(root, true), threadInfo: root };
}

/**
 * A root that is not stored here has no sender, and is no more than its id and what its replies said of it.
 * They still quote one that was deleted, which must not show.
 */
export function rootOfThread(
  thread: Pick<ThreadRecord, 'id' | 'conversationRefId' | 'name' | 'threadInfo' | 'threadTitle' | 'threadAvatar'>,
): RelayJson {
  const { id: messageId, conversationRefId, name, threadInfo, threadAvatar } = thread;
  const threadTitle = name === DELETION_HEADER.headerText ? name : thread.threadTitle;
  return threadInfo ?? ({ messageId, conversationRefId, threadTitle, threadAvatar } as RelayJson);
}

function newRow(id: string, first: RelayJson, ownerId: string): ThreadRecord {
  return {
    id,
    type: 'thread',
    conversationRefId: first.conversationRefId,
    threadTitle: first.threadTitle,
    threadAvatar: first.threadAvatar,
    createdAt: first.createAt,
    modifiedAt: first.modifyAt,
    lastMsgUpdateTime: first.createAt,
    ownerId,
    hasReplies: false,
    muted: false,
    pinned: false,
    pinnedAt: null,
    archived: false,
    deleted: false,
    backgroundPhoto: null,
    isTranslationEnabled: true,
    members: [],
    unreadCount: 0,
  };
}

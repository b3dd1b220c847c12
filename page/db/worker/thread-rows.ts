import {
  DELETION_HEADER,
  generateThreadSortingId,
  isThreadReply,
  isTombstone,
  MessageContentType,
  MessageLayout,
  type RelayJson,
  resolveMessageTimestamp,
  type ThreadRecord,
} from '@core/records';
import { messageRange } from '../stores';
import type { AppDatabase } from './app-database';
import { heldSince } from './message-places';
import { bySortingId } from './queries';

/** What a change of messages did to threads. */
export interface ThreadChanges {
  changedThreads: ThreadRecord[];
  deletedThreadIds: string[];
}

/** How the person has filed a thread. */
export type ThreadPreferences = Pick<ThreadRecord, 'muted' | 'pinned' | 'threadPreferencesFetched'>;

interface Happening {
  /** As it is stored now; null once it was deleted. */
  root?: RelayJson | null;
  /** As they are stored now. */
  replies?: RelayJson[];
  hasLostReplies?: boolean;
  preferences?: ThreadPreferences;
}

/**
 * A thread's row is what its messages make of it. It is renewed in the transaction that changes these, so that nothing comes in
 * between, and a deleted message leaves no copy of itself.
 */
export class ThreadHappenings {
  private readonly byId = new Map<string, Happening>();

  /** By the id of the thread's root. */
  at(id: string): Happening {
    const happening = this.byId.get(id) ?? {};
    this.byId.set(id, happening);
    return happening;
  }

  /** The messages as they are stored now. */
  stored(messages: readonly RelayJson[]): this {
    for (const message of messages.filter(({ contentType }) => contentType !== MessageContentType.reaction)) {
      this.at(message.messageId).root = message;
      if (isThreadReply(message)) (this.at(message.threadId).replies ??= []).push(message);
    }
    return this;
  }

  deleted(messages: readonly Pick<RelayJson, 'messageId' | 'threadId'>[]): this {
    for (const message of messages) {
      this.at(message.messageId).root = null;
      if (isThreadReply(message)) this.at(message.threadId).hasLostReplies = true;
    }
    return this;
  }

  async apply(db: AppDatabase): Promise<ThreadChanges> {
    const ids = [...this.byId.keys()];
    const rows = await db.threads.bulkGet(ids);
    const changes: ThreadChanges = { changedThreads: [], deletedThreadIds: [] };
    for (const [place, id] of ids.entries()) {
      const happening = this.at(id);
      const before = rows[place];
      if (!before && !mayBegin(happening)) continue;
      const after = await renewed(db, id, before, happening);
      if (isWorthARow(after)) changes.changedThreads.push(after);
      else if (before) changes.deletedThreadIds.push(id);
    }
    await db.threads.bulkPut(changes.changedThreads);
    await db.threads.bulkDelete(changes.deletedThreadIds);
    return changes;
  }
}

/** For rows that were written apart from their messages, and may repeat some that were deleted meanwhile. */
export function renewThreads(db: AppDatabase): Promise<ThreadChanges> {
  return db.transaction('rw', db.threads, db.messages, db.conversations, db.versions, async () => {
    const since = await heldSince(db);
    const happenings = new ThreadHappenings();
    for (const { id, threadInfo: root } of await db.threads.toArray()) {
      const stored = await db.messages.get(id);
      // What was written since is held here, unless it was deleted.
      const isDeleted = !stored && !!root && root.createAt >= since;
      Object.assign(happenings.at(id), { hasLostReplies: true, root: isDeleted ? null : (stored ?? root) });
    }
    await db.conversations.toCollection().modify(({ lastMessageObj, threadLastMessageObj }) => {
      for (const preview of [lastMessageObj, threadLastMessageObj]) delete preview?.threadTitle;
    });
    return happenings.apply(db);
  });
}

/** Spares most messages, which have no thread, all further reads. */
function mayBegin({ root, replies, preferences }: Happening): boolean {
  return !!replies || !!preferences || (!!root && isThreadOfItsOwn(root));
}

async function renewed(
  db: AppDatabase,
  id: string,
  before: ThreadRecord | undefined,
  happening: Happening,
): Promise<ThreadRecord> {
  const { replies = [], preferences } = happening;
  const known = before ? before.threadInfo : await db.messages.get(id);
  const root = happening.root === undefined ? known : happening.root;
  const isRootDeleted = root === null || (!!root && isTombstone(root));
  if (isRootDeleted && (happening.root !== undefined || replies.some(repeatsTitle))) await forgetTitles(db, id);

  const last = await lastReplyAfter(db, id, before, happening);
  const newest = replies.at(-1);
  const ofReplies = root ? undefined : (newest?.threadTitle ?? before?.threadTitle);
  const threadTitle = isRootDeleted ? DELETION_HEADER.headerText : ofReplies;
  const row: ThreadRecord = {
    id,
    type: 'thread',
    conversationRefId: (root ?? before ?? newest)?.conversationRefId ?? '',
    threadInfo: root,
    threadTitle,
    threadAvatar: newest?.threadAvatar ?? before?.threadAvatar,
    lastMessageId: last?.messageId,
    lastMessageObj: last && { ...last, threadTitle },
    lastMsgUpdateTime: last ? await latestTime(db, last) : root?.createAt,
    modifiedAt: Math.max(root?.modifyAt ?? 0, last?.modifyAt ?? 0),
    muted: !!before?.muted,
    pinned: !!before?.pinned,
    threadPreferencesFetched: !!before?.threadPreferencesFetched,
    ...preferences,
  };
  // A pinned thread is listed even without replies; notes have a list of their own.
  row.hasReplies = !!last || (!!row.pinned && !!root && !isThreadOfItsOwn(root));
  row.sortingId = generateThreadSortingId(row);
  return row;
}

/** Replies carry their root's text along, for those who don't have it. */
function repeatsTitle({ threadTitle }: RelayJson): boolean {
  return !!threadTitle && threadTitle !== DELETION_HEADER.headerText;
}

async function forgetTitles(db: AppDatabase, rootId: string): Promise<void> {
  await bySortingId(db.messages, messageRange(rootId))
    .filter((reply) => reply.threadId === rootId && repeatsTitle(reply))
    .modify({ threadTitle: DELETION_HEADER.headerText });
}

/** All others need a look only where the last one was deleted. */
async function lastReplyAfter(
  db: AppDatabase,
  id: string,
  before: ThreadRecord | undefined,
  { replies = [], hasLostReplies }: Happening,
): Promise<RelayJson | undefined> {
  const held = before?.lastMessageObj;
  if (!hasLostReplies && replies.length === 0) return held;
  const isHeldUnchanged = held && !replies.some(({ messageId }) => messageId === held.messageId);
  const latest = lastReplyOf(isHeldUnchanged ? [held, ...replies] : replies);
  const isLast = latest && !isTombstone(latest) && (!held || isLater(latest, held));
  if (isLast && !hasLostReplies) return latest;
  // A peer chooses the ids of its messages, and so under which others they lie.
  return lastReplyOf(
    await bySortingId(db.messages, messageRange(id))
      .filter(({ threadId }) => threadId === id)
      .toArray(),
  );
}

/** A change makes an older reply the last one, and moves its thread neither up nor down. */
async function latestTime(db: AppDatabase, last: RelayJson): Promise<number> {
  if (resolveMessageTimestamp(last) === last.createAt) return last.createAt;
  const newest = await bySortingId(db.messages, messageRange(last.threadId!))
    .reverse()
    .filter((reply) => reply.threadId === last.threadId && canBeLastReply(reply) && !isTombstone(reply))
    .first();
  return Math.max(last.createAt, newest?.createAt ?? 0);
}

/** The one written or changed last. A deleted one only where there is no other. */
function lastReplyOf(replies: RelayJson[]): RelayJson | undefined {
  const candidates = replies.filter(canBeLastReply);
  const standing = candidates.filter((reply) => !isTombstone(reply));
  return (standing.length > 0 ? standing : candidates).reduce<RelayJson | undefined>(
    (last, reply) => (last && !isLater(reply, last) ? last : reply),
    undefined,
  );
}

/** Of two that were changed in the same moment, the one that stands lower. */
function isLater(reply: RelayJson, other: RelayJson): boolean {
  const difference = resolveMessageTimestamp(reply) - resolveMessageTimestamp(other);
  return difference > 0 || (difference === 0 && (reply.orderId ?? '') >= (other.orderId ?? ''));
}

/** Attachments can be a thread's last message too. */
function canBeLastReply({ contentType, layout }: RelayJson): boolean {
  return contentType !== MessageContentType.reaction && (!layout || layout === MessageLayout.note);
}

/** A note, or a message whose thread was given a title, has a row even without replies. */
function isThreadOfItsOwn(root: RelayJson): boolean {
  return !!root.rootThreadTitle || root.contentType === MessageContentType.note;
}

function isWorthARow({ threadInfo: root, lastMessageObj: last, pinned, muted }: ThreadRecord): boolean {
  if (!root || isTombstone(root)) return !!last && !isTombstone(last);
  return !!last || isThreadOfItsOwn(root) || !!pinned || !!muted;
}

/** Who may change what. */
import {
  canPostInGroup,
  type ConversationRecord,
  isThreadReply,
  MessageContentType,
  MessageLayout,
  quoteOf,
  QuoteType,
  type RelayJson,
} from '@core/records';

export type ChangeKind = 'message' | 'reaction' | 'deletion' | 'chatDeletion';

/** What the sender is to the conversation that the record names. */
export interface Standing {
  /** Of a group; in a one-to-one chat both sides are. */
  isMember: boolean;
  /** The group's owner, or one of its admins. */
  isAdmin: boolean;
  /** Outside of threads, which are open to all members. */
  mayPost: boolean;
  isOwnAccount: boolean;
}

export type Target = Pick<RelayJson, 'conversationRefId' | 'fromLinkId' | 'contentType' | 'layout'>;

/**
 * As of the record's place among what has come from the relay, so that last words and deletions count. A group's `members`
 * are user ids, its roles link ids. Of a group that is not known, nobody is a member.
 */
export function standingIn(
  { linkId, userIds }: { linkId: string; userIds: string[] },
  record: Pick<RelayJson, 'groupId' | 'conversationRefId'>,
  group: ConversationRecord | undefined,
  ownLinkId: string,
): Standing {
  const isOwnAccount = linkId === ownLinkId;
  if (!record.groupId)
    return { isMember: isOwnAccount || linkId === record.conversationRefId, isAdmin: false, mayPost: true, isOwnAccount };
  const isMember = [linkId, ...userIds].some((id) => group?.members?.includes(id)) || !!group?.formerMembers?.includes(linkId);
  const admins = [group?.groupOwner, group?.groupAdmin, ...(group?.groupAdmins ?? []), ...(group?.formerAdmins ?? [])];
  const isAdmin = isMember && admins.includes(linkId);
  const mayPost = isAdmin || !!group?.wasOpen || canPostInGroup(group ?? {}, linkId);
  return { isMember, isAdmin, mayPost, isOwnAccount };
}

export function changeKindOf(record: RelayJson): ChangeKind {
  const quote = quoteOf(record);
  if (quote.deleteChat) return 'chatDeletion';
  if (record.contentType === MessageContentType.reaction) return 'reaction';
  return quote.quoteType === QuoteType.deleted ? 'deletion' : 'message';
}

/** Whether a record, whose sender and conversation are settled, may be applied over the message stored under its id. */
export function mayApply(record: RelayJson, stored: Target | null, sender: Standing): boolean {
  if (stored && stored.conversationRefId !== record.conversationRefId) return false;
  const kind = changeKindOf(record);
  if (kind === 'chatDeletion') return sender.isOwnAccount || sender.isAdmin || !record.groupId;
  if (!stored) return sender.mayPost || kind !== 'message' || isThreadReply(record);
  if (kind === 'deletion') return mayDelete(record.fromLinkId, stored, sender);
  const isSharedNote = stored.contentType === MessageContentType.note && sender.isMember;
  return stored.fromLinkId === record.fromLinkId || (kind === 'message' && isSharedNote);
}

/**
 * What a person deletes on one of their devices goes from all of them, whoever wrote it. Whoever deletes a thread's root may take its
 * attachments along, so those are open to every member.
 */
export function mayDelete(linkId: string | undefined, target: Target, sender: Standing): boolean {
  const isAttachment = target.layout === MessageLayout.note;
  const isOpenToMembers = isAttachment || target.contentType === MessageContentType.note;
  return target.fromLinkId === linkId || sender.isOwnAccount || sender.isAdmin || (isOpenToMembers && sender.isMember);
}

/** The kinds of message, as the fields in which each differs from an empty text. */
import { randomUUID } from 'node:crypto';
import {
  contentOf,
  DELETION_HEADER,
  EDIT_HEADER,
  isThreadReply,
  MessageContentType,
  MessagePayloadType,
  type MessageQuote,
  MessageStatus,
  NO_ATTACHMENT,
  type NoteContentJson,
  quoteOf,
  QuoteType,
  type RelayJson,
} from '@core/records';

export type Draft = Partial<RelayJson>;

export interface Author {
  userId: string;
  linkId: string;
  fullName: string;
}

export interface Placement {
  conversationId: string;
  isGroup: boolean;
  sequenceId: number;
  time: number;
}

/** The whole record, as its author holds it. */
export function completed(draft: Draft, author: Author, { conversationId, isGroup, sequenceId, time }: Placement): RelayJson {
  return {
    messageId: randomUUID(),
    conversationRefId: conversationId,
    from: author.userId,
    fromLinkId: author.linkId,
    receivers: [conversationId],
    ...(isGroup && { groupId: conversationId, isGroup }),
    senderName: author.fullName,
    senderAvatar: '',
    mentionUsers: {},
    target: [],
    sequenceId,
    createAt: time,
    modifyAt: time,
    contentType: MessageContentType.text,
    msg: '',
    type: MessagePayloadType.plaintext,
    messageStatus: MessageStatus.pending,
    contentJson: '',
    quoteJson: '',
    ...NO_ATTACHMENT,
    ...draft,
  };
}

/** `text` holds the mention as "@[link id]". */
export function mention(text: string, { linkId, fullName }: Omit<Author, 'userId'>): Draft {
  return { msg: text, mentionUsers: { [linkId]: { name: fullName } }, target: [linkId] };
}

export function quoting(source: RelayJson, msg: string): Draft {
  return { msg, quoteJson: sourceQuote(source) };
}

export function inThreadOf(root: RelayJson): Draft {
  const threadTitle = root.msg || contentOf(root).title || contentOf(root).name || root.contentType;
  return { threadId: root.messageId, messageThreadId: root.messageId, threadTitle, threadAvatar: '' };
}

/** In the thread in which the message stands, if in any. */
export function beside(message: RelayJson): Draft {
  const { threadId, threadTitle, threadAvatar } = message;
  return isThreadReply(message) ? { threadId, messageThreadId: threadId, threadTitle, threadAvatar } : {};
}

export function editOf(message: RelayJson, changes: Draft): Draft {
  const { contentType, msg, contentJson, mentionUsers, target } = message;
  const quoteJson = { ...quoteOf(message), quoteType: QuoteType.edited };
  const attachment = Object.fromEntries(Object.entries(message).filter(([key]) => key in NO_ATTACHMENT));
  const content = { contentType, msg, contentJson, mentionUsers, target, ...attachment };
  return { ...inPlaceOf(message), ...content, quoteJson, ...EDIT_HEADER, ...changes };
}

export function deletionOf(message: RelayJson): Draft {
  return {
    ...inPlaceOf(message),
    quoteJson: { quoteType: QuoteType.deleted, deleteForMe: false },
    ...DELETION_HEADER,
    nopush: true,
  };
}

export function chatDeletion(lastMessage: RelayJson): Draft {
  return { ...inPlaceOf(lastMessage), msg: lastMessage.msg, quoteJson: { quoteType: QuoteType.edited, deleteChat: true } };
}

export function reactionTo(source: RelayJson, emoji: string): Draft {
  const quoteJson = { ...sourceQuote(source), contentText: emoji };
  return { ...beside(source), contentType: MessageContentType.reaction, msg: emoji, quoteJson };
}

export function withdrawalOf(reaction: RelayJson): Draft {
  const quoteJson = { ...quoteOf(reaction), quoteType: QuoteType.deleted, deleteForMe: false };
  return { ...inPlaceOf(reaction), contentType: MessageContentType.reaction, quoteJson, nopush: true };
}

export function forwardOf(source: RelayJson): Draft {
  const quoteJson = { ...quoteOf(source), quoteType: QuoteType.forwarded, forwardedSourceMessageId: source.messageId };
  return { msg: source.msg, quoteJson };
}

export function note(
  content: Pick<NoteContentJson, 'title' | 'details'> & Partial<NoteContentJson>,
  follower: Omit<Author, 'userId'>,
): Draft {
  const usual = {
    labels: [],
    followers: [follower.linkId],
    noteType: 'Note',
    taskStatus: 0,
    priority: 'NONE',
  } satisfies Partial<NoteContentJson>;
  return { ...mention('', follower), contentType: MessageContentType.note, contentJson: { ...usual, ...content } };
}

/** The day that many days from now, as notes write it. */
export function dayAfter(days: number): number {
  const date = new Date();
  date.setDate(date.getDate() + days);
  return date.getFullYear() * 10_000 + (date.getMonth() + 1) * 100 + date.getDate();
}

export function callLine(hasVideo = false): Draft {
  return { contentType: MessageContentType.call, contentJson: { hasVideo } };
}

function inPlaceOf(message: RelayJson): Draft {
  const { messageId, sequenceId, createAt } = message;
  return { messageId, sequenceId, createAt, modifyAt: Math.max(Date.now(), message.modifyAt + 1), ...beside(message) };
}

function sourceQuote(source: RelayJson): MessageQuote {
  return {
    quoteType: QuoteType.replied,
    sourceMessageId: source.messageId,
    sourceMessageText: source.msg,
    sourceContentType: source.contentType,
    sourceContentName: contentOf(source).name ?? '',
    sourceUserId: source.from,
    sourceUserLinkId: source.fromLinkId,
    sourceUserName: source.senderName,
    mentionUsers: source.mentionUsers,
    ...(isThreadReply(source) && { threadId: source.threadId }),
  };
}

/** The line that a phone writes into a group's history. */
export function systemMessage(messageId: string, msg: string, placement: Placement): RelayJson {
  const draft = { messageId, msg, contentType: MessageContentType.systemMessage, type: 'system' };
  return completed(draft, { userId: '', linkId: '', fullName: '' }, placement);
}

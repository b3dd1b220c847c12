/** The records that this device sends, in stored form. Mentions and the sender's name are added by the caller. */
import {
  contentOf,
  DELETION_HEADER,
  EDIT_HEADER,
  MessageContentType,
  type MessageQuote,
  MessageStatus,
  MessagePayloadType,
  NO_ATTACHMENT,
  quoteOf,
  QuoteType,
  type RelayJson,
  toRelayJson,
} from '@core/records';
import type { Addressee } from '../connection/publication-rules';

/** Who sends, and into which conversation. */
export type Origin = Pick<RelayJson, 'from' | 'fromLinkId' | 'conversationRefId' | 'groupId' | 'isGroup'>;

const PLAIN_TEXT = { contentType: MessageContentType.text, contentJson: '', ...NO_ATTACHMENT } satisfies Partial<RelayJson>;

const NO_FILES_HERE = { isContentExists: false, isThumbExists: false, isThumbDecrypted: false, errorOccured: false };

export function originOf(conversation: Addressee, from: string, fromLinkId: string): Origin {
  const { id, type } = conversation;
  return { from, fromLinkId, conversationRefId: id, ...(type === 'group' && { groupId: id, isGroup: true }) };
}

export function newTextRecord(origin: Origin, text: string, sequenceId: number, now: number): RelayJson {
  return {
    ...origin,
    ...PLAIN_TEXT,
    messageId: crypto.randomUUID(),
    msg: text,
    type: MessagePayloadType.plaintext,
    messageStatus: MessageStatus.pending,
    sequenceId,
    createAt: now,
    modifyAt: now,
    quoteJson: '',
  };
}

/** The quote by which a reply or a reaction names its message. */
export function quoteFor(source: RelayJson, sourceUserName: string): MessageQuote {
  const { name = '', title = '' } = contentOf(source);
  return {
    quoteType: QuoteType.replied,
    sourceMessageId: source.messageId,
    sourceMessageText: source.contentType === MessageContentType.note ? title : source.msg,
    sourceContentType: source.contentType,
    sourceContentName: name,
    sourceUserId: source.from,
    sourceUserLinkId: source.fromLinkId,
    sourceUserName,
    mentionUsers: source.mentionUsers ?? {},
  };
}

/** Keeps all else of the target, also what this device knows of its files. */
export function editRecord(origin: Origin, target: RelayJson, text: string, now: number, dropsAttachment = false): RelayJson {
  return {
    ...target,
    ...origin,
    ...EDIT_HEADER,
    ...(dropsAttachment && { ...PLAIN_TEXT, ...NO_FILES_HERE }),
    msg: text,
    unsentText: undefined,
    messageStatus: MessageStatus.pending,
    modifyAt: laterThan(target, now),
    quoteJson: { ...quoteOf(target), quoteType: QuoteType.edited },
    readUsers: undefined,
    deliveredUsers: undefined,
  };
}

/** A note may be another member's: whatever else they put into its record must not go out again under the editor's name. */
export function noteEditRecord(origin: Origin, target: RelayJson, now: number): RelayJson {
  const { layout, orderId, orderingId } = target;
  return editRecord(origin, { ...toRelayJson(target), layout, orderId, orderingId }, '', now);
}

/** Keeps nothing of the target but its place. */
export function tombstoneRecord(origin: Origin, target: RelayJson, now: number): RelayJson {
  const { messageId, sequenceId, createAt, orderId, type, layout, threadId, threadTitle, threadAvatar } = target;
  return {
    messageId,
    sequenceId,
    createAt,
    orderId,
    type,
    layout,
    threadId,
    threadTitle,
    threadAvatar,
    ...origin,
    ...PLAIN_TEXT,
    ...DELETION_HEADER,
    msg: '',
    nopush: true,
    messageStatus: MessageStatus.pending,
    modifyAt: laterThan(target, now),
    quoteJson: { quoteType: QuoteType.deleted, deleteForMe: false },
  };
}

/** Receivers drop a change that is not newer than its message, and that may bear the time of a clock ahead of this one. */
export function laterThan(target: RelayJson, now: number): number {
  return Math.max(now, target.modifyAt + 1);
}

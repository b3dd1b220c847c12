import type { Conversation } from '@core/conversations/conversation';
import { type People, senderLabel } from '@core/conversations/conversation-preview';
import { plainLineOf, resolveThreadTypeFallbackLabel } from '@core/messages/thread-texts';
import { contentOf, MessageContentType, type RelayJson, resolveMessageTimestamp, type ThreadRecord } from '@core/records';

export interface ThreadRowItem {
  readonly type: 'thread';
  /** The root's id. */
  readonly id: string;
  readonly record: ThreadRecord;
  readonly conversation: Conversation;
  readonly name: string;
  readonly pinned: boolean;
  readonly muted: boolean;
  readonly unreadCount: number;
  readonly lastMsgUpdateTime: number;
}

/** What a row of the sidebar stands for. */
export type ListEntry = Conversation | ThreadRowItem;

/** The time that a row shows and is sorted by; 0 without a message. `withReplies` counts a conversation's threads in. */
export function getListItemDisplayTime(entry: ListEntry, withReplies: boolean): number {
  if (entry.type === 'thread') return entry.lastMsgUpdateTime;
  return Math.max(lastMessageTime(entry), withReplies ? entry.threadLastMsgUpdateTime : 0);
}

/** The preview of a conversation's message of that time, as an HTML fragment. */
export function getLastMessage(conversation: Conversation, withReplies: boolean): string {
  const isReplyNewer = withReplies && conversation.threadLastMsgUpdateTime > lastMessageTime(conversation);
  return (isReplyNewer && conversation.threadLastMessage) || conversation.lastMessage;
}

/** A thread's last message as plain text; its root while it has none. */
export function getThreadPreviewText({ record, conversation }: ThreadRowItem, people: People): string {
  const last = record.lastMessageObj ?? record.threadInfo;
  if (!last) return '';
  const message = { ...last, isGroup: conversation.type === 'group' };
  return getPreviewTextFromMessage(message, people, resolveThreadTypeFallbackLabel(last));
}

/** A message or note as one line of plain text; in a group, after the name of whoever wrote it. */
export function getPreviewTextFromMessage(message: RelayJson, people: People, withoutText = ''): string {
  const isNote = message.contentType === MessageContentType.note;
  const { title, details } = contentOf(message);
  const parts = [...(isNote ? [title, details] : []), message.msg].flatMap((part) => plainLineOf(part, message, people) || []);
  const text = parts.join(' · ') || (isNote ? 'Untitled note' : withoutText);
  const isSpoken = message.isGroup && message.contentType !== MessageContentType.systemMessage;
  return isSpoken ? `${senderLabel(senderOf(message, people), text)}: ${text}`.trim() : text || 'Unknown message';
}

function senderOf({ fromLinkId, senderName }: RelayJson, people: People): string {
  if (fromLinkId === people.getCurrentUserLinkId()) return 'You';
  const sender = people.getUserFromState(fromLinkId);
  return sender?.fullName?.trim() || sender?.serverName?.trim() || senderName?.trim() || 'Unknown sender';
}

function lastMessageTime({ lastMessageObj }: Conversation): number {
  return lastMessageObj ? resolveMessageTimestamp(lastMessageObj) : 0;
}

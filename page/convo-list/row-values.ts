import { type Conversation, resolveMessageTimestamp } from '@core/conversations/conversation';
import type { People } from '@core/conversations/conversation-preview';
import { getCleanUpMarkdownText } from '@core/messages/plain-text';
import { contentOf, MessageContentType, type RelayJson, withMentionNames } from '@core/records';
import { AppUtils } from '@core/utils';

const DAY = new Intl.DateTimeFormat('en-US', { month: 'short', day: 'numeric' });

type Previewed = Pick<Conversation, 'lastMessageObj' | 'threadLastMsgUpdateTime'>;

/** The time that a row shows and is sorted by: of its last message or its last reply in a thread; 0 without either. */
export function getListItemDisplayTime(conversation: Previewed): number {
  return Math.max(lastMessageTime(conversation), conversation.threadLastMsgUpdateTime);
}

/** The preview of that message, as an HTML fragment. */
export function getLastMessage(conversation: Conversation): string {
  const isReplyNewer = conversation.threadLastMsgUpdateTime > lastMessageTime(conversation);
  return (isReplyNewer && conversation.threadLastMessage) || conversation.lastMessage;
}

/** "9:05 AM" today, then "Yesterday", "Mar 5", and in another year "Dec 31 2023". */
export function customDate(time: number): string {
  if (AppUtils.isToday(time)) return AppUtils.getClockTime(time);
  if (AppUtils.isYesterday(time)) return 'Yesterday';
  const year = new Date(time).getFullYear();
  if (Number.isNaN(year)) return '';
  return year === new Date().getFullYear() ? DAY.format(time) : `${DAY.format(time)} ${year}`;
}

/** A message or note as one line of plain text; in a group, after its sender's name. */
export function getPreviewTextFromMessage(message: RelayJson, people: People): string {
  const isNote = message.contentType === MessageContentType.note;
  const { title, details } = contentOf(message);
  const parts = [...(isNote ? [title, details] : []), message.msg];
  const plain = parts.flatMap((part) => (typeof part === 'string' && getCleanUpMarkdownText(part)) || []).join(' · ');
  const text =
    withMentionNames(plain, (id) => people.getMentionName(id, message.mentionUsers)) || (isNote ? 'Untitled note' : '');
  return message.isGroup ? `${senderOf(message, people)}: ${text}`.trim() : text || 'Unknown message';
}

function senderOf({ fromLinkId }: RelayJson, people: People): string {
  if (fromLinkId === people.getCurrentUserLinkId()) return 'You';
  const sender = people.getUserFromState(fromLinkId);
  return sender?.fullName?.trim() || sender?.serverName?.trim() || 'Unknown sender';
}

function lastMessageTime({ lastMessageObj }: Previewed): number {
  return lastMessageObj ? resolveMessageTimestamp(lastMessageObj) : 0;
}

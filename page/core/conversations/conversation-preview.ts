import type { IconName } from '@ui/named-icons';
import { messageKindOf, messageNameOf } from '../messages/message-kinds';
import { convertHTML, cutText, getCleanUpMarkdownText, LONGEST_PREVIEW, withMentionNames } from '../messages/plain-text';
import { contentOf, type ConversationLastMessage, isolated, MessageContentType, quoteOf, QuoteType } from '../records';
import type { UserState } from '../state/user-state';
import { getDurationFromSeconds } from '../utils/dates';

/** Of a sender's name before a message, which needs room on the same line. */
const LONGEST_SENDER = 18;

export type People = Pick<UserState, 'getUserFromState' | 'getCurrentUserLinkId' | 'getMentionName'>;

/** The one-line preview of a message as an HTML fragment, in which whatever people wrote is escaped exactly once. */
export function generateConversationLastMessage(message: ConversationLastMessage, people: People, withoutSender = false): string {
  const prefix = senderPrefix(message, people, withoutSender);
  const plain = getCleanUpMarkdownText(titleOf(message) || message.msg);
  const text = convertHTML(withMentionNames(plain, (id) => people.getMentionName(id, message.mentionUsers)));
  if (plain.includes('@[')) return prefix + text;

  switch (message.contentType) {
    case MessageContentType.reaction:
      return prefix + reactionPreview(message, text, people);
    case MessageContentType.webLink:
      return leftToRight(prefix) + leftToRight(text || escape(messageNameOf(message)));
    case MessageContentType.note:
      return leftToRight(escape(messageNameOf(message)));
    default:
      return prefix + (text || attachmentLabel(message));
  }
}

export function senderLabel(name: string, message = ''): string {
  return isolated(cutText(name, LONGEST_SENDER), message);
}

export function formatMemberCount(count: number): string {
  return count === 1 ? '1 member' : `${count} members`;
}

function senderPrefix(
  { contentType, groupId, from, msg }: ConversationLastMessage,
  people: People,
  withoutSender: boolean,
): string {
  const isReaction = contentType === MessageContentType.reaction;
  if (!isReaction && (!groupId || withoutSender)) return '';
  if (!from) return contentType === MessageContentType.systemMessage ? '' : 'Unknown User: ';
  const sender = people.getUserFromState(from);
  if (!sender) return '';
  const name = sender.linkId === people.getCurrentUserLinkId() ? 'You' : (sender.fullName ?? '');
  return escape(senderLabel(name, msg)) + (isReaction ? ' ' : ': ');
}

function titleOf(message: ConversationLastMessage): string | undefined {
  if (message.contentType === MessageContentType.reaction || message.contentType === MessageContentType.systemMessage) return;
  const titles = [contentOf(message).title, message.rootThreadTitle, message.root_thread_title];
  return titles.find((title) => typeof title === 'string' && title.trim());
}

function reactionPreview(reaction: ConversationLastMessage, emoji: string, people: People): string {
  const quote = quoteOf(reaction);
  if (quote.quoteType === QuoteType.deleted) return ' deleted reaction';
  const source: ConversationLastMessage = {
    contentType: quote.sourceContentType,
    msg: quote.sourceMessageText,
    contentJson: { title: quote.sourceMessageText, name: quote.sourceContentName },
    from: quote.sourceUserId,
    mentionUsers: quote.mentionUsers,
  };
  return ` reacted ${emoji} to:  ${generateConversationLastMessage(source, people, true)}`;
}

/** What stands for a message that has no text. */
function attachmentLabel(message: ConversationLastMessage): string {
  const { icon, bubble } = messageKindOf(message);
  const duration = bubble === 'audio' && getDurationFromSeconds(contentOf(message).duration);
  return (icon ? iconHtml(icon) : '') + escape(messageNameOf(message)) + (duration ? ` (${duration})` : '');
}

/** Drawn when the preview is cleaned for display. */
function iconHtml(name: IconName): string {
  return `<span class="vm-icon" data-icon="${name}"></span>&nbsp;`;
}

function leftToRight(html: string): string {
  return `<span dir="ltr">${html}</span>`;
}

function escape(text: string): string {
  return convertHTML(text.slice(0, LONGEST_PREVIEW));
}

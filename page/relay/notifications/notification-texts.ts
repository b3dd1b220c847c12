import { getCallType } from '@core/messages/message-facts';
import { messageKindOf, messageNameOf } from '@core/messages/message-kinds';
import { contentOf, MessageContentType, quoteOf, type RelayJson } from '@core/records';

export interface Names {
  sender: string;
  /** Empty while the group is not known. */
  group: string;
}

/** Takes Markdown out of a text and puts names in place of its mentions. */
export type PlainText = (text: string) => string;

export function notificationTitle(message: RelayJson, names: Names): string {
  if (message.contentType !== MessageContentType.call) return message.groupId ? names.group : names.sender;
  const call = `${getCallType(contentOf(message))} call from ${names.sender}`;
  return message.groupId ? `${call} in ${names.group}` : call;
}

export function notificationBody(message: RelayJson, names: Names, plain: PlainText): string {
  const { contentType, groupId } = message;
  if (contentType === MessageContentType.note) {
    const { title, details } = contentOf(message);
    return title || plain(details ?? '') || 'A new note created. Tap to view';
  }
  if (contentType === MessageContentType.reaction) {
    const source = reactedTo(message, plain);
    return `${groupId ? `${names.sender} ` : ''}reacted ${message.msg}${source && ` to: ${source}`}`;
  }
  return `${groupId ? `${names.sender}: ` : ''}${contentText(message, plain)}`;
}

function contentText(message: RelayJson, plain: PlainText): string {
  if (message.contentType === MessageContentType.call) return 'Check your phone to answer';
  return withEmoji(message, plain(message.msg));
}

function reactedTo(reaction: RelayJson, plain: PlainText): string {
  const { sourceContentType: contentType, sourceMessageText, sourceContentName: name } = quoteOf(reaction);
  return withEmoji({ contentType, contentJson: { name } }, plain(sourceMessageText ?? ''));
}

function withEmoji(message: Partial<RelayJson>, words: string): string {
  return `${messageKindOf(message).emoji ?? ''} ${words || messageNameOf(message)}`.trim();
}

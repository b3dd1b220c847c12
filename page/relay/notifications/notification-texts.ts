import { contentOf, MessageContentType, quoteOf, type RelayJson } from '@core/records';
import { ConversationUtils, NotificationUtils } from '@core/utils';

export interface Names {
  sender: string;
  /** Empty while the group is not known. */
  group: string;
}

/** Takes Markdown out of a text and puts names in place of its mentions. */
export type PlainText = (text: string) => string;

export function notificationTitle(message: RelayJson, names: Names): string {
  if (message.contentType !== MessageContentType.call) return message.groupId ? names.group : names.sender;
  const call = `${ConversationUtils.getCallType(contentOf(message))} call from ${names.sender}`;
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

function contentText({ contentType, msg }: RelayJson, plain: PlainText): string {
  if (contentType === MessageContentType.text) return plain(msg);
  if (contentType === MessageContentType.call) return prefixOf(contentType);
  return prefixOf(contentType) + (plain(msg) || (contentType === MessageContentType.image ? 'Photo' : contentType));
}

function reactedTo(reaction: RelayJson, plain: PlainText): string {
  const { sourceContentType: type, sourceMessageText, sourceContentName: name } = quoteOf(reaction);
  const text = plain(sourceMessageText ?? '');
  if (!type || type === MessageContentType.text) return text;
  if (type === MessageContentType.call) return type;
  return prefixOf(type) + (text || (type === MessageContentType.file && name ? `File ${name}` : type));
}

function prefixOf(type: MessageContentType): string {
  const prefixes = NotificationUtils.notificationBodyMessageIcon;
  return (Object.hasOwn(prefixes, type) && prefixes[type]) || '';
}

/** What stands for a thread's root while it is folded. */
import { coerceToString, firstText, normalizeContentType } from '@core/messages/content-json';
import { summarizeContent } from '@core/messages/content-summary';
import { contentOf, DELETION_HEADER, isTombstone, MessageContentType as Type, type RelayJson } from '@core/records';
import { isYoutubeVideoUrl } from '@core/utils/youtube';

export interface RootSummary {
  title: string;
  text: string;
  icon?: string;
  hasPlayMark: boolean;
}

const KIND_NAMES: Partial<Record<Type, string>> = {
  [Type.image]: 'Photo',
  [Type.camera]: 'Photo',
  [Type.video]: 'Video',
  [Type.audio]: 'Audio message',
  [Type.voice]: 'Audio message',
  [Type.contact]: 'Contact card',
  [Type.giphy]: 'GIF',
};

/** `toPlainText` turns Markdown and mentions into the words that a reader sees. */
export function summarizeRoot(root: RelayJson, conversationName: string, toPlainText: (markdown: string) => string): RootSummary {
  if (!root.from) {
    const isDeleted = root.threadTitle === DELETION_HEADER.headerText;
    const text = isDeleted ? DELETION_HEADER.headerText : 'The original message is not on this device';
    return { title: firstText(isDeleted ? '' : root.threadTitle, 'Thread'), text, hasPlayMark: false };
  }
  const type = normalizeContentType(root.contentType);
  const content: Record<string, unknown> = { ...contentOf(root) };
  const { title, name, fileName, details, note, noteType, url, onlyUrl, baseUrl } = content;
  const icon = summarizeContent(root)?.icon;
  if (type === Type.note) {
    const text = firstText(toPlainText(firstText(details, note)), 'Note details');
    return { title: firstText(root.rootThreadTitle, title, noteType, 'Note'), text, icon, hasPlayMark: false };
  }

  const textOf = (): string => {
    if (isTombstone(root)) return DELETION_HEADER.headerText;
    if (type === Type.file || type === Type.document) return firstText(fileName, 'File');
    if (type === Type.webLink) return firstText(title, baseUrl, 'Link');
    return firstText(type && KIND_NAMES[type], toPlainText(coerceToString(root.msg)), 'Message');
  };
  return {
    title: firstText(root.rootThreadTitle, title, fileName, name, conversationName, 'Thread'),
    text: textOf(),
    icon,
    hasPlayMark: type === Type.video || (type === Type.webLink && [url, onlyUrl, baseUrl].some(isYoutubeVideoUrl)),
  };
}

/** What stands for a thread's root while it is folded. */
import { firstText, normalizeContentType } from '@core/messages/content-json';
import { messageIconOf, messageKindOf } from '@core/messages/message-kinds';
import { resolveMessagePreviewLabel } from '@core/messages/message-preview';
import { contentOf, DELETION_HEADER, isTombstone, MessageContentType as Type, type RelayJson } from '@core/records';
import { isYoutubeVideoUrl } from '@core/utils/youtube';

export interface RootSummary {
  title: string;
  text: string;
  icon?: string;
  hasPlayMark: boolean;
}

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
  const icon = messageIconOf(root);
  if (type === Type.note) {
    const text = firstText(toPlainText(firstText(details, note)), 'Note details');
    return { title: firstText(root.rootThreadTitle, title, noteType, 'Note'), text, icon, hasPlayMark: false };
  }

  const heading = firstText(root.rootThreadTitle, title, fileName, name, conversationName, 'Thread');
  const label = resolveMessagePreviewLabel(root, toPlainText(root.msg));
  const text = label === heading ? messageKindOf(root).name || label : label;
  return {
    title: heading,
    text: isTombstone(root) ? DELETION_HEADER.headerText : text,
    icon,
    hasPlayMark: type === Type.video || (type === Type.webLink && [url, onlyUrl, baseUrl].some(isYoutubeVideoUrl)),
  };
}

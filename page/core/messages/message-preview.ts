/** A message as one icon and a few words, for places that stand for it. */
import { chatbubbleOutline } from 'ionicons/icons';
import { contentOf, MessageContentType as Type, noteContentOf, type RelayJson } from '../records';
import { coerceToString, firstText, normalizeContentType } from './content-json';
import { getContentTypeIcon, noteIconOf } from './content-summary';
import { getCleanUpMarkdownText } from './plain-text';

const KIND_NAMES: Partial<Record<Type, string>> = {
  [Type.image]: 'Photo',
  [Type.camera]: 'Photo',
  [Type.giphy]: 'GIF',
  [Type.video]: 'Video',
  [Type.audio]: 'Audio',
  [Type.voice]: 'Audio',
  [Type.file]: 'File',
  [Type.document]: 'File',
  [Type.contact]: 'Contact',
  [Type.location]: 'Location',
  [Type.webLink]: 'Link',
  [Type.note]: 'Note',
};

export function resolveMessagePreviewIcon(message: RelayJson): string {
  const type = normalizeContentType(message.contentType) ?? Type.text;
  return type === Type.note ? noteIconOf(noteContentOf(message)) : (getContentTypeIcon(type) ?? chatbubbleOutline);
}

/** Plain text, never empty. Mentions stay as they are written. */
export function resolveMessagePreviewLabel(message: RelayJson): string {
  const type = normalizeContentType(message.contentType) ?? Type.text;
  return ownNameOf(message, type) || KIND_NAMES[type] || getCleanUpMarkdownText(coerceToString(message.msg)) || 'Message';
}

function ownNameOf(message: RelayJson, type: Type): string {
  const { title, name, baseUrl, url } = contentOf(message);
  const candidates: Partial<Record<Type, unknown[]>> = {
    [Type.note]: [title],
    [Type.file]: [name],
    [Type.document]: [name],
    [Type.contact]: [message.contactName, name],
    [Type.webLink]: [title, name, baseUrl, url],
  };
  return firstText(...(candidates[type] ?? []));
}

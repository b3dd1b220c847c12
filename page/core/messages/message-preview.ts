/** A message as one icon and a few words, for places that stand for it. */
import {
  chatbubbleOutline,
  checkboxOutline,
  documentOutline,
  documentTextOutline,
  headsetOutline,
  imageOutline,
  linkOutline,
  locationOutline,
  micOutline,
  personOutline,
  videocamOutline,
} from 'ionicons/icons';
import { contentOf, MessageContentType as Type, noteContentOf, type RelayJson } from '../records';
import { coerceToString, normalizeContentType } from './content-json';
import { getCleanUpMarkdownText } from './plain-text';

const KINDS: Partial<Record<Type, { icon: string; name: string }>> = {
  [Type.image]: { icon: imageOutline, name: 'Photo' },
  [Type.camera]: { icon: imageOutline, name: 'Photo' },
  [Type.giphy]: { icon: imageOutline, name: 'GIF' },
  [Type.video]: { icon: videocamOutline, name: 'Video' },
  [Type.audio]: { icon: headsetOutline, name: 'Audio' },
  [Type.voice]: { icon: micOutline, name: 'Audio' },
  [Type.file]: { icon: documentOutline, name: 'File' },
  [Type.document]: { icon: documentOutline, name: 'File' },
  [Type.contact]: { icon: personOutline, name: 'Contact' },
  [Type.location]: { icon: locationOutline, name: 'Location' },
  [Type.webLink]: { icon: linkOutline, name: 'Link' },
  [Type.note]: { icon: documentTextOutline, name: 'Note' },
};

export function resolveMessagePreviewIcon(message: RelayJson): string {
  const type = normalizeContentType(message.contentType) ?? Type.text;
  if (type === Type.note && noteContentOf(message).noteType === 'Task') return checkboxOutline;
  return KINDS[type]?.icon ?? chatbubbleOutline;
}

/** Plain text, never empty. Mentions stay as they are written. */
export function resolveMessagePreviewLabel(message: RelayJson): string {
  const type = normalizeContentType(message.contentType) ?? Type.text;
  return ownNameOf(message, type) || KINDS[type]?.name || getCleanUpMarkdownText(coerceToString(message.msg)) || 'Message';
}

function ownNameOf(message: RelayJson, type: Type): string | undefined {
  const { title, name, baseUrl, url } = contentOf(message);
  const candidates: Partial<Record<Type, unknown[]>> = {
    [Type.note]: [title],
    [Type.file]: [name],
    [Type.document]: [name],
    [Type.contact]: [message.contactName, name],
    [Type.webLink]: [title, name, baseUrl, url],
  };
  return candidates[type]?.map((candidate) => coerceToString(candidate).trim()).find(Boolean);
}

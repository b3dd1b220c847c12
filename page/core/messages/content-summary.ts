import { coerceToString, formatBytes, normalizeContentType } from './content-json';
import { getCallType } from './message-facts';
import {
  contentOf,
  type MessageContent,
  MessageContentType as Type,
  type NoteContentJson,
  noteContentOf,
  type RelayJson,
} from '../records';
import { getDurationFromSeconds } from '../utils/dates';
import {
  call,
  cardOutline,
  checkbox,
  cubeOutline,
  documentOutline,
  documentTextOutline,
  filmOutline,
  headsetOutline,
  imageOutline,
  linkOutline,
  locationOutline,
  micOutline,
  personOutline,
  squareOutline,
  videocam,
  videocamOutline,
  warningOutline,
} from 'ionicons/icons';

/** What a message holds besides its text, in a few words. */
export interface ContentSummary {
  form: 'card' | 'call' | 'notice';
  icon: string;
  title: string;
  detail?: string;
}

const KINDS: Partial<Record<Type, { icon: string; name: string }>> = {
  [Type.image]: { icon: imageOutline, name: 'Photo' },
  [Type.camera]: { icon: imageOutline, name: 'Photo' },
  [Type.giphy]: { icon: filmOutline, name: 'GIF' },
  [Type.video]: { icon: videocamOutline, name: 'Video' },
  [Type.audio]: { icon: headsetOutline, name: 'Audio' },
  [Type.voice]: { icon: micOutline, name: 'Voice' },
  [Type.file]: { icon: documentOutline, name: 'File' },
  [Type.document]: { icon: documentOutline, name: 'Document' },
  [Type.contact]: { icon: personOutline, name: 'Contact' },
  [Type.location]: { icon: locationOutline, name: 'Location' },
  [Type.pay]: { icon: cardOutline, name: 'Payment' },
  [Type.webLink]: { icon: linkOutline, name: 'Link' },
  [Type.note]: { icon: documentTextOutline, name: 'Note' },
};
const CALLS = {
  VR: { icon: cubeOutline, title: 'VR Call' },
  Video: { icon: videocam, title: 'Video Call' },
  Voice: { icon: call, title: 'Audio Call' },
};
/** Their file names are made by a camera or a recorder, and say nothing. */
const UNNAMED = [Type.image, Type.camera, Type.giphy, Type.video, Type.voice];

export function getContentTypeIcon(type: Type | null): string | undefined {
  return type ? KINDS[type]?.icon : undefined;
}

export function noteIconOf({ noteType, taskStatus }: NoteContentJson): string {
  if (noteType !== 'Task') return documentTextOutline;
  return taskStatus ? checkbox : squareOutline;
}

/** Null when the text is all there is to show. */
export function summarizeContent(message: RelayJson): ContentSummary | null {
  const [type, content] = [normalizeContentType(message.contentType), contentOf(message)];
  if (!type) return { form: 'notice', icon: warningOutline, title: 'Unsupported feature, please update your Velmora app.' };
  if (type === Type.call) return { form: 'call', ...CALLS[getCallType(content)] };
  if (type === Type.note) return summarizeNote(noteContentOf(message));
  if (type === Type.webLink) return summarizeLink(content);

  const kind = KINDS[type];
  if (!kind) return null;
  const name = UNNAMED.includes(type) ? '' : coerceToString(message.contactName || content.name);
  const size = type === Type.contact ? '' : formatBytes(content.size);
  const duration = content.duration ? getDurationFromSeconds(content.duration) : '';
  const facts = [name && kind.name, coerceToString(message.contactNumber), duration, size];
  return { form: 'card', icon: kind.icon, title: name || kind.name, detail: facts.filter(Boolean).join(' · ') };
}

function summarizeNote(note: NoteContentJson): ContentSummary {
  const detail = note.noteType === 'Task' && note.taskStatus ? 'Task · Done' : note.noteType;
  return { form: 'card', icon: noteIconOf(note), title: note.title || 'Note', detail };
}

function summarizeLink({ url, baseUrl, name }: MessageContent): ContentSummary | null {
  const [title, site] = [coerceToString(name), coerceToString(baseUrl)];
  return url && site ? { form: 'card', icon: linkOutline, title: title || site, detail: title && site } : null;
}

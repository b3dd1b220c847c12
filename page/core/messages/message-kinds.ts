/** What the program knows of each kind of message. A new kind is one row here. */
import { type IconName, NAMED_ICONS } from '@ui/named-icons';
import {
  contentOf,
  MediaType,
  type MessageContent,
  MessageContentType as Type,
  type NoteContentJson,
  noteContentOf,
  type RelayJson,
} from '../records';
import { firstText, normalizeContentType } from './content-json';
import { getCallType } from './message-facts';

/** What a bubble shows beside the text. A "card" is the icon and the name, a "notice" says that nothing more can be shown. */
export type BubbleForm = 'text' | 'picture' | 'audio' | 'file' | 'contact' | 'link' | 'note' | 'call' | 'card' | 'notice';

export interface MessageKind {
  /** Stands for a message without words, wherever it is spoken of. Empty for a kind that is nothing but words. */
  name: string;
  bubble: BubbleForm;
  icon?: IconName;
  /** Goes before the name where no icon can be drawn. */
  emoji?: string;
  /** The fields of the content that name this one message, the best first. */
  titles?: (keyof MessageContent)[];
  /** For a kind that comes with files: those that the media store keeps. The bubble is drawn from the first. */
  files?: MediaType[];
  /** Its author can change it. */
  isEditable?: boolean;
}

/** A message from a later version. Also the row for a kind that travels and can't be shown yet. */
const UNSUPPORTED: MessageKind = { name: 'Unsupported feature', bubble: 'notice', icon: 'warning-outline' };
const WORDS: MessageKind = { name: '', bubble: 'text' };

const { content, thumb } = MediaType;
const PHOTO: MessageKind = {
  name: 'Photo',
  bubble: 'picture',
  icon: 'image-outline',
  emoji: '📷',
  files: [thumb, content],
  isEditable: true,
};

const MESSAGE_KINDS: Record<Type, MessageKind> = {
  [Type.text]: { ...WORDS, isEditable: true },
  [Type.systemMessage]: WORDS,
  [Type.reaction]: WORDS,
  [Type.image]: PHOTO,
  [Type.camera]: PHOTO,
  [Type.giphy]: { name: 'GIF', bubble: 'picture', icon: 'film-outline', emoji: '🔮', files: [content, thumb], isEditable: true },
  [Type.video]: {
    name: 'Video',
    bubble: 'picture',
    icon: 'videocam-outline',
    emoji: '🎥',
    files: [thumb, content],
    isEditable: true,
  },
  [Type.audio]: { name: 'Audio', bubble: 'audio', icon: 'headset-outline', emoji: '🎵', files: [content], isEditable: true },
  [Type.voice]: { name: 'Voice message', bubble: 'audio', icon: 'mic-outline', emoji: '🎙️', files: [content] },
  [Type.file]: {
    name: 'File',
    bubble: 'file',
    icon: 'document-outline',
    emoji: '📄',
    titles: ['name'],
    files: [],
    isEditable: true,
  },
  [Type.document]: { name: 'Document', bubble: 'card', icon: 'document-outline', emoji: '📄', titles: ['name'], files: [] },
  [Type.contact]: {
    name: 'Contact',
    bubble: 'contact',
    icon: 'person-outline',
    emoji: '👤',
    titles: ['contactName'],
    files: [content],
  },
  [Type.webLink]: {
    name: 'Link',
    bubble: 'link',
    icon: 'link-outline',
    emoji: '🔗',
    titles: ['title', 'name', 'baseUrl', 'url'],
    files: [thumb],
    isEditable: true,
  },
  [Type.location]: { name: 'Location', bubble: 'card', icon: 'location-outline', titles: ['name'] },
  [Type.pay]: { name: 'Payment', bubble: 'card', icon: 'card-outline', titles: ['name'] },
  [Type.note]: { name: 'Note', bubble: 'note', icon: 'document-text-outline', titles: ['title'] },
  [Type.call]: { name: 'Call', bubble: 'call', icon: 'call' },
  // Its text says what went wrong.
  [Type.error]: { ...UNSUPPORTED, bubble: 'text' },
};

const CALLS = {
  VR: { name: 'VR Call', icon: 'cube-outline' },
  Video: { name: 'Video Call', icon: 'videocam' },
  Voice: { name: 'Audio Call', icon: 'call' },
} as const;

type Message = Partial<Pick<RelayJson, 'contentType' | 'contentJson' | 'contactName'>>;

/** Without a content type, a message is a text. */
export function messageKindOf({ contentType, contentJson }: Message): MessageKind {
  const type = normalizeContentType(contentType);
  if (!type) return UNSUPPORTED;
  const kind = MESSAGE_KINDS[type];
  if (type === Type.call) return { ...kind, ...CALLS[getCallType(contentOf({ contentJson }))] };
  return type === Type.note ? { ...kind, icon: noteIconOf(noteContentOf({ contentJson })) } : kind;
}

/** The name of the file, place or person that the message holds; empty without one. */
export function messageTitleOf(message: Message): string {
  const details = contentOf(message);
  // Until a contact's card is read, and in quotes, only its file is known: "Ben Ode.vcf".
  const contactName = firstText(message.contactName, details.contactName, firstText(details.name).replace(/\.vcf$/i, ''));
  const titles = messageKindOf(message).titles ?? [];
  return firstText(...titles.map((key) => (key === 'contactName' ? contactName : details[key])));
}

/** What the message is called where its words are missing. Only that of a text is empty. */
export function messageNameOf(message: Message): string {
  return messageTitleOf(message) || messageKindOf(message).name;
}

/** Nothing for a text. */
export function messageIconOf(message: Message): string | undefined {
  const { icon } = messageKindOf(message);
  return icon && NAMED_ICONS[icon];
}

export function noteIconOf({ noteType, taskStatus }: NoteContentJson): IconName {
  if (noteType !== 'Task') return 'document-text-outline';
  return taskStatus ? 'checkbox' : 'square-outline';
}

import { tryParse } from '../json';
import type { NoteChange } from './note-versions';

/** The fields that a message has in both of its forms. A sender leaves out what does not apply. */
export interface MessageFields {
  /** An edit, a deletion or a chat deletion republishes its target under the target's id. */
  messageId: string;
  /** The group's id, or the peer's link id as seen from the device that holds the record. Empty inside a device's copy. */
  conversationRefId: string;
  groupId?: string;
  isGroup?: boolean;
  /** The sending registration's user id; empty on system messages. */
  from: string;
  fromLinkId?: string;
  /** One entry: the conversation's id as the sender sees it. */
  receivers?: string[];
  /** Link ids of the people mentioned. */
  target?: string[];
  mentionUsers?: MentionUsers;
  senderName?: string;
  senderAvatar?: string;

  sequenceId: number;
  createAt: number;
  modifyAt: number;
  orderId?: string;
  orderingId?: unknown;

  contentType: MessageContentType;
  /** Markdown; for a reaction the emoji. */
  msg: string;
  type?: string;
  layout?: MessageLayout;
  headerIcon?: number;
  headerIconStr?: string;
  headerText?: string;
  /** A change that is not to be notified. */
  nopush?: boolean;
  forwarded?: boolean;
  /** False keeps a chat deletion on the sender's own devices. Never published. */
  deleteForOther?: boolean;
  /** Never kept in the message's row: receipts have a store of their own. */
  messageStatus?: MessageStatus;

  /** The root message's id, on a reply in a thread. */
  threadId?: string | null;
  messageThreadId?: string | null;
  threadTitle?: string;
  threadAvatar?: string;
  rootThreadTitle?: string;

  attachmentAlgorithm?: string;
  attachmentKey?: string;
  attachmentIV?: string;
  contentRemoteFileIds?: string[];
  contentUrls?: string[];
  thumbRemoteFileIds?: string[];
  thumbUrls?: string[];
  quoteThumbUrl?: string;

  /** JSON text of a list of user ids; only in the phone's history. */
  readUsers?: string;
  deliveredUsers?: string;
}

/**
 * A message as it travels and as it is stored. `contentJson` and `quoteJson` are JSON text on the wire and records in
 * the store, and peers mix the two: read them with `contentOf` and `quoteOf`.
 */
export interface RelayJson extends MessageFields, LocalMessageFields {
  contentJson?: string | MessageContent;
  quoteJson?: string | MessageQuote;
}

/** How a file is to be sent. At "actual size" a picture or film loses only what tells where and by whom it was taken. */
export type Preparation = 'smaller' | 'actual size' | 'as it is';

/** What only this device knows of a message. Never published, never believed of an incoming record. */
export interface LocalMessageFields {
  sortingId?: string;
  /** What was written between this message and the next one is not held here. Only the phone's history closes the gap. */
  hasGapAfter?: boolean;
  /** The relay hasn't taken it yet, so nobody else can have seen it, and it has no place yet among what others write. */
  isOnItsWay?: boolean;
  readCount?: number;
  deliveredCount?: number;
  isContentExists?: boolean;
  isThumbExists?: boolean;
  isThumbDecrypted?: boolean;
  isThumbDownloadCompleted?: boolean;
  errorOccured?: boolean;
  retrying?: boolean;
  isEdited?: boolean;
  isSynced?: boolean;
  /** A line that tells of the user's own entry into the group. Whatever was written to them there came after it. */
  isEntry?: boolean;
  /** A file on its way up is "pending", the picture of a link "inProgress". */
  uploadStatus?: 'pending' | 'inProgress' | 'completed' | 'failed';
  absoluteFilePath?: string;
  /** The file on its way up is still as it was chosen: how it is to be sent. */
  preparation?: Preparation;
  /** What an edit puts another file in place of, until that file is up. */
  replaced?: { message: RelayJson; thumbnail: Blob | null; content: Blob | null };
  /** The text of an edit whose file did not get up. The next edit begins with it. */
  unsentText?: string;
  contactName?: string;
  contactNumber?: string;
  /** Those who are to send a note anew, since its newest version lacks something. */
  joiners?: readonly string[];
}

/** Keyed by link id. */
export type MentionUsers = Record<string, { name?: string }>;

export type MessageContent = Partial<MediaContentJson & WebLinkContentJson & NoteContentJson & CallContentJson>;

export interface MediaContentJson {
  /** MIME type. */
  type: string;
  size: number;
  /** Seconds; null for what has none. */
  duration: number | null;
  name: string;
  uploadAsyncStatus: number | string;
  height: number;
  width: number;
  aspectRatio: number;
  uploadFrom: string;
  mediaId?: string;
  /** Some senders name a shared contact here too. */
  contactName?: string;
}

export interface WebLinkContentJson {
  url: string;
  baseUrl: string;
  onlyUrl?: string;
  name: string;
  description: string;
  thumbUrl: string;
  thumbHeight: number;
  thumbWidth: number;
  hasVideo: boolean;
  uploadPercentage: number;
}

export interface NoteContentJson {
  title: string;
  /** Markdown. */
  details: string;
  timestamp?: number;
  /** yyyymmdd; written as a number, though some senders make it a text. */
  allDay?: number | string;
  labels: string[];
  assignedTo?: string;
  followers: string[];
  noteType: 'Note' | 'Task';
  taskStatus: 0 | 1;
  priority: 'NONE' | 'LOW' | 'MEDIUM' | 'HIGH';
  /** For each device the time of its latest version that went into this one, itself included. */
  includes?: Readonly<Record<string, number>>;
  /** What each version that went into this one has changed, itself included. */
  changes?: readonly NoteChange[];
}

export interface CallContentJson {
  hasVideo: boolean;
  quovanRoomId?: string;
}

export interface MessageQuote {
  quoteType?: QuoteType;
  sourceMessageId?: string;
  sourceContentName?: string;
  sourceContentType?: MessageContentType;
  sourceUserId?: string;
  sourceUserLinkId?: string;
  sourceUserName?: string;
  sourceMessageText?: string;
  mentionUsers?: MentionUsers;
  threadId?: string;
  /** The emoji of a reaction. */
  contentText?: string;
  deleteForMe?: boolean;
  deleteChat?: boolean;
  forwardedSourceMessageId?: string;
  /** In stored rows only. */
  sourceThumbURL?: string;
}

export enum MessageContentType {
  audio = 'Audio',
  text = 'Text',
  note = 'Note',
  contact = 'Contact',
  giphy = 'Giphy',
  file = 'File',
  image = 'Image',
  video = 'Video',
  location = 'Location',
  webLink = 'WebLink',
  voice = 'Voice',
  call = 'Call',
  pay = 'Pay',
  document = 'Document',
  systemMessage = 'System Message',
  camera = 'Camera',
  error = 'Error',
  reaction = 'Reaction',
}

export enum QuoteType {
  replied = 'Replied',
  edited = 'Edited',
  deleted = 'Deleted',
  forwarded = 'Forwarded',
}

export enum MessageStatus {
  pending,
  sent,
  delivered,
  read,
}

export enum MessageLayout {
  /** A reply posted as an attachment of its thread's root. */
  note = 'Note',
  page = 'Page',
}

export enum MediaType {
  content = 'content',
  thumb = 'thumb',
  quoteThumb = 'quoteThumb',
}

export enum MessagePayloadType {
  plaintext = 'plaintext',
  ackDeliver = 'ack-deliver',
  ackRead = 'ack-read',
  files = 'files',
  typing = 'typing',
}

/** The phone draws these above an edited or deleted message. */
export const EDIT_HEADER = { headerIcon: 0, headerIconStr: 'com.qvr.velm:drawable/ic_icon_edit', headerText: 'Edited' } as const;
export const DELETION_HEADER = {
  headerIcon: 0,
  headerIconStr: 'com.qvr.velm:drawable/ic_icon_delete',
  headerText: 'Message was deleted',
} as const;

/** How a message says that no file comes with it. */
export const NO_ATTACHMENT = {
  attachmentAlgorithm: '',
  attachmentKey: '',
  attachmentIV: '',
  contentRemoteFileIds: [],
  contentUrls: [],
  thumbRemoteFileIds: [],
  thumbUrls: [],
} satisfies Partial<MessageFields>;

/** The message's content details in either form; empty when it has none. */
export function contentOf(message: Pick<RelayJson, 'contentJson'>): MessageContent {
  return asRecord(message.contentJson);
}

/** The message's quote in either form; empty when it has none. */
export function quoteOf(message: Pick<RelayJson, 'quoteJson'>): MessageQuote {
  return asRecord(message.quoteJson);
}

/** The record of a deletion, or the row that stands for the deleted message. */
export function isTombstone(message: Pick<RelayJson, 'quoteJson'>): boolean {
  return quoteOf(message).quoteType === QuoteType.deleted;
}

/** Nobody else has this message yet, or not this version of it. */
export function isUploadUnfinished({ uploadStatus }: Pick<RelayJson, 'uploadStatus'>): boolean {
  return !!uploadStatus && uploadStatus !== 'completed';
}

/** Where a message's file lies in the storage; empty when it has no such file. */
export function addressOf(message: Partial<RelayJson>, kind: MediaType): string {
  const { contentUrls, thumbUrls, quoteThumbUrl } = message;
  const address: unknown = { content: contentUrls?.[0], thumb: thumbUrls?.[0], quoteThumb: quoteThumbUrl }[kind];
  return typeof address === 'string' ? address.trim() : '';
}

function asRecord(field: unknown): object {
  const value = field && typeof field === 'string' ? tryParse(field).value : field;
  return value && typeof value === 'object' ? value : {};
}

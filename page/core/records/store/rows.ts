/** Rows of the local database that never travel. */
import type { ConversationRow } from '../directory/conversation';
import type { MediaType, MessageLayout, NoteContentJson, RelayJson } from '../message/message';
import type { NoteTexts } from '../message/note';
import type { MessageStatusRecord } from '../message/receipts';

/** The bytes of a message's content, thumbnail or quote thumbnail. */
export interface MediaRecord {
  /** "C_", "T_" or "Q_", and the message id. */
  id: string;
  messageId: string;
  /** The same prefix and `createAt`, so that the rows of one kind lie in the order of their saving. */
  sortingId: string;
  type: MediaType;
  createAt: number;
  attachment: Blob;
}

/** The back end's counts for one message, as far as they are stored. */
export interface MessageStatusCounts {
  messageReadCount?: MessageStatusRecord;
  messageDeliveredCount?: MessageStatusRecord;
}

/** One value of one field of a note. */
export interface SearchIndexRecord {
  id: string;
  messageId: string;
  conversationRefId: string;
  fromLinkId?: string;
  key: string;
  value: unknown;
}

/** One label of a note. */
export interface ConversationLabelRecord {
  id: string;
  conversationRefId: string;
  messageId: string;
  label: string;
}

export interface ContactRecord {
  id: string;
  [field: string]: unknown;
}

/** One entry of the key and session store; only its owner knows the form of `value`. */
export interface SignalStoreRecord {
  id: string;
  value: unknown;
}

/** The last data migration that was applied. */
export interface VersionRecord {
  id: 'dbVersion';
  version: number;
}

/** Which lists this device holds whole, and whether it lacks messages. Noted with the rows that it is about, or after them. */
export interface HoldingsRecord {
  id: 'holdings';
  /** What the phone calls people. */
  hasContacts?: boolean;
  /** The phone's list of conversations. */
  hasConversations?: boolean;
  /** The back end's list of groups. */
  hasGroups?: boolean;
  /** Up to which the back end's contacts are held. */
  contactVersion?: number;
  /** Messages were missed that nobody can name. Start-up then offers to fetch the history anew. */
  hasMissedMessages?: boolean;
  /** The person wants that: the next start drops what is stored. */
  isHistoryUnwanted?: boolean;
}

export type Holdings = Omit<HoldingsRecord, 'id'>;

/** Since when this device holds whatever is written. What is older lies on the phone, and comes here piece by piece. */
export interface HeldSinceRecord {
  id: 'heldSince';
  time: number;
}

/** Until when a conversation's history has been deleted. The phone may not have heard of it, or answers a question from before. */
export interface DeletedHistoryRecord {
  id: `deleted_${string}`;
  time: number;
}

/** Who deleted which messages lately, as their rows can't tell. */
export interface RecentDeletionsRecord {
  id: 'recentDeletions';
  /** The latest last. */
  deleters: [messageId: string, linkIds: string[]][];
}

/** One attempt to save an attachment to the disk. */
export interface DownloadState {
  id: string;
  /** The id of the attachment's message. */
  downloadId: string;
  /** The file's name at the start. */
  fileId: string;
  fileName: string;
  viewedFileName: string;
  status: DownloadStatus;
  createAt: number;

  /** Bytes. */
  downloaded: number;
  unformattedTotalSize?: number;
  downloadedFormatted: string;
  total: string;
  completionPercentage: string;
  completionPercentageLastDisplayed: number;
  downloadedLocation: string | null;
  downloadedToPc: boolean;
  /** Taken off the list by the person. */
  notVisibleInList?: boolean;

  payload: RelayJson;
  userInfo?: ConversationRow;
  sourceConversationId: string;
  /** Cancels the running transfer; never stored. */
  abortController?: AbortController | null;
}

export type DownloadStatus =
  | 'pending'
  | 'progress'
  | 'processing'
  | 'complete'
  | 'canceled'
  | 'download-failed'
  | 'decryption-failed'
  | 'canAlreadyBeDownloaded';

/** What was written and not sent in a conversation or thread, whose id it has. */
export interface DraftRecord {
  id: string;
  /** Markdown. */
  msg: string;
  /** "Note" when text and files are meant as an attachment of the thread. */
  layout?: MessageLayout;
  /** The message that it answers. */
  quoted: RelayJson | null;
  /** An edit that is not finished. */
  edit: { message: RelayJson; text: string } | null;
  /** A new note that is not posted, and where it is meant to go. An orphan was begun at a message that is deleted. */
  note?: { content: NoteContentJson; conversationId: string; isOrphan?: boolean } | null;
  /** What is being typed into the note of this id, or was saved and is not stored with it yet, and what that held before. */
  noteTexts?: (NoteTexts & { before?: NoteTexts; isSaved?: boolean }) | null;
}

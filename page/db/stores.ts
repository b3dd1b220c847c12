import type {
  ContactRecord,
  ConversationLabelRecord,
  ConversationRow,
  DeletedHistoryRecord,
  DownloadState,
  DraftRecord,
  HeldSinceRecord,
  HoldingsRecord,
  MediaRecord,
  MessageStatusRecord,
  PendingTask,
  ReactionRecord,
  RecentDeletionsRecord,
  RelayJson,
  SearchIndexRecord,
  SignalStoreRecord,
  TeamMemberRecord,
  TeamRecord,
  ThreadRecord,
  User,
  VersionRecord,
} from '@core/records';
import { isUploadUnfinished } from '@core/records';

export const DATABASE_NAME = 'VelmoraDB';

export enum TableName {
  messageDB = 'messages',
  threadDB = 'threads',
  conversationDB = 'conversations',
  teamDB = 'teams',
  teamMemberDB = 'teamMembers',
  searchIndexDB = 'searchIndex',
  contactDB = 'contacts',
  userDB = 'users',
  mediaDB = 'medias',
  versionDB = 'versions',
  downloadDb = 'downloads',
  messageStatusDB = 'msgStatus',
  pendingTaskDB = 'pendingTasks',
  signalStoreDB = 'signalStore',
  reactionDB = 'reactions',
  conversationLabelsDB = 'conversationLabels',
  draftDB = 'drafts',
}

/** The kind of row that each store holds. */
export interface Rows {
  messages: RelayJson;
  threads: ThreadRecord;
  conversations: ConversationRow;
  teams: TeamRecord;
  teamMembers: TeamMemberRecord;
  searchIndex: SearchIndexRecord;
  contacts: ContactRecord;
  users: User;
  medias: MediaRecord;
  versions: VersionRecord | HoldingsRecord | HeldSinceRecord | DeletedHistoryRecord | RecentDeletionsRecord;
  downloads: DownloadState;
  msgStatus: MessageStatusRecord;
  pendingTasks: PendingTask;
  signalStore: SignalStoreRecord;
  reactions: ReactionRecord;
  conversationLabels: ConversationLabelRecord;
  drafts: DraftRecord;
}

/** Some fields of the row with that id. */
export type RowFields<Row> = Partial<Row> & { id: string };

export const PAGE_SIZE = 25;

/** From `lowerBound` up to, but without, `upperBound`. */
export interface KeyRange {
  lowerBound: string;
  upperBound: string;
}

/** The sorting ids of a conversation's messages, or of a root's replies: "null" sorts above every order id. */
export function messageRange(key: string): KeyRange {
  return { lowerBound: key, upperBound: `${key}_null` };
}

/** The sorting ids of a conversation's threads. */
export function threadRange(conversationId: string): KeyRange {
  return { lowerBound: conversationId, upperBound: `${conversationId}-null` };
}

/** How far a chat is deleted: what was created up to a time, and what stands up to a message's place. */
export interface HistoryBound {
  createAt: number;
  orderId?: string;
  /** What has not left this device stays: whoever deleted the chat elsewhere did not know of it. */
  sparesUnsent?: boolean;
}

/** Order ids compare across a conversation and its threads; sorting ids don't. */
export function isWithin(bound: HistoryBound | undefined, message: RelayJson): boolean {
  if (!bound) return true;
  if (bound.sparesUnsent && (message.isOnItsWay || isUploadUnfinished(message))) return false;
  const { createAt, orderId = '' } = message;
  return createAt <= bound.createAt || (!!bound.orderId && orderId <= bound.orderId);
}

import type { MessagePayloadType, RelayJson } from '../message/message';

/** What the devices of one account tell each other: queries to the phone, its answers, ping and pong. */
export interface RelayPayload<Content = unknown> {
  messageType: RelayMessageType;
  queryType?: QueryType;
  /** The query's id, which its answer repeats. */
  messageId?: string;
  /** On an answer the user id of the device that asked, otherwise of the one that sent. */
  senderId?: string;
  linkId?: string;
  payloads?: Content;
  responseStatus?: 'NOT_FOUND';
  conversationRefId?: string;
  groupRefId?: string;
  groupId?: string;
  receivers?: string[];
  /** The oldest message that the asker holds; empty for the newest page. */
  lastMessageId?: string;
  offset?: number;
  deletedConversations?: string[];
  timestamp?: number;
  /** Platform and version joined by "_". A phone that leaves it out is too old to talk to. */
  mobileAppVersion?: string;
}

export enum RelayMessageType {
  query = 'QUERY',
  response = 'RESPONSE',
  inbox = 'INBOX',
  outbox = 'OUTBOX',
  status = 'STATUS',
  typing = 'TYPING',
  sent = 'SENT',
  deliver = 'DELIVER',
  read = 'READ',
  markAsUnread = 'MARK_AS_UNREAD',
  backup = 'BACKUP',
  conversation = 'CONVERSATION',
  contact = 'CONTACT',
  phoneBook = 'PHONEBOOK',
  ping = 'PING',
  pong = 'PONG',
  unread = 'UNREAD',
  users = 'USERS',
  self = 'SELF',
}

export enum QueryType {
  message = 'MESSAGE',
  conversation = 'CONVERSATION',
  contact = 'CONTACT',
  user = 'USER',
  phoneBook = 'PHONEBOOK',
  empty = '',
}

/** An entry of the phone's address book, in its answer to a contact query and in "USERS". */
export interface PhoneContact {
  /** Link id. */
  id: string;
  fullName: string;
  phone?: string;
  hasInContact: 0 | 1;
  isSignedUp?: 0 | 1;
}

/** An entry of the phone's answer to a conversation query. */
export interface PhoneConversation {
  id: string;
  type: 'group' | 'oneToOne';
  lastMessageObj?: RelayJson;
  lastMsgUpdateTime?: number;
  modifyAt?: number;
}

export interface MarkAsUnreadPayload {
  messageId: string;
  conversationId: string;
  /** The root's id, or in the main line the conversation's. */
  threadId: string;
  linkId: string;
}

/** One message, enciphered for one device. */
export interface EncryptedInboxEnvelope {
  /** 3 for a message that starts a session. */
  cipherType: number;
  forwarded: boolean;
  from: string;
  fromLinkId: string;
  sequenceId: number;
  groupId: string;
  messageId: string;
  /** Base64 of the ciphertext of the record's JSON text. */
  msg: string;
  /** The sender's Signal device id. */
  sessionId: number;
  receivers: string[];
}

export function isEnvelope(payload: RelayJson | EncryptedInboxEnvelope): payload is EncryptedInboxEnvelope {
  return 'cipherType' in payload && payload.cipherType != null;
}

export interface TypingPayload {
  messageId: string;
  groupId: string;
  encryptionMode: 'plain';
  messageThreadId: string | null;
  type: MessagePayloadType.typing;
  from: string;
  fromLinkId: string;
}

export interface PresencePayload {
  fromUser: string;
  status: { lastSeen: number };
}

export enum SignalErrorStatus {
  preKeyNotFound = 'preKeyNotFound',
  encryptionFailed = 'encryptionFailed',
  userNotFound = 'userNotFound',
}

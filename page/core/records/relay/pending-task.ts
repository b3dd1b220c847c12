import type { GroupCategory } from '../directory/conversation';
import type { RelayJson } from '../message/message';
import type { AckPayload } from '../message/receipts';
import type { MarkAsUnreadPayload } from './relay-payload';

/** Work that is written down before it is tried, and repeated until it is done. */
export type PendingTask =
  | PendingReceipt
  | PendingStatusReset
  | PendingReading
  | PendingUnreadMark
  | PendingChatDeletion
  | PendingDeparture
  | PendingGroup
  | PendingMembers;

/** What has to leave of a message. */
export type PendingDeparture = PendingPublication | PendingGroupMessage;

export enum PendingTaskQuery {
  ackPublish = 'ackPublish',
  msgStatusReset = 'msgStatusReset',
  reading = 'reading',
  unreadMark = 'unreadMark',
  chatDeletion = 'chatDeletion',
  pendingMsgPublish = 'pendingMsgPublish',
  groupMessage = 'groupMessage',
  newGroup = 'newGroup',
  newMembers = 'newMembers',
}

export interface PendingReceipt {
  /** Message id, target id and "ackPublish", joined by "_". */
  id: string;
  query: PendingTaskQuery.ackPublish;
  payload: AckPayload;
  topics: string[];
}

export interface PendingStatusReset {
  /** Message id and "_status_reset". */
  id: string;
  query: PendingTaskQuery.msgStatusReset;
  payload: RelayJson;
}

/** Messages that count as read from now on. */
export interface PendingReading {
  /** The first one's id and "reading", joined by "_". */
  id: string;
  query: PendingTaskQuery.reading;
  messageIds: readonly string[];
}

/** A message that the user has marked as unread. The phone and the account's other desktops are to hear of it. */
export interface PendingUnreadMark {
  /** Message id and "unreadMark", joined by "_". */
  id: string;
  query: PendingTaskQuery.unreadMark;
  mark: MarkAsUnreadPayload;
}

/** What a deleted chat held is to go from this device too. */
export interface PendingChatDeletion {
  /** The conversation's id and "chatDeletion", joined by "_". */
  id: string;
  query: PendingTaskQuery.chatDeletion;
  /** As the other devices get it. */
  marker: RelayJson;
}

/** One copy of a message: for one device, or for a large group. */
export interface PendingPublication {
  /** Message id and target id, joined by "_"; further parts may follow. */
  id: string;
  query: PendingTaskQuery.pendingMsgPublish;
  encrypted: boolean;
  threadInfo: PublicationTarget;
  /** Of a chat's deletion alone, which is stored nowhere else. */
  relayJson?: RelayJson;
}

/** All copies of a message to a small group. Who gets one is settled when it leaves. */
export interface PendingGroupMessage {
  /** The ids of the message and of the group, joined by "_". */
  id: string;
  query: PendingTaskQuery.groupMessage;
  groupId: string;
  /** Once the message has left: the user ids of the devices whose copy hasn't. */
  missingAt?: readonly string[];
}

/** A new group, with what has yet to be done for it. */
export interface PendingGroup {
  /** The group's id and "newGroup", joined by "_". */
  id: string;
  query: PendingTaskQuery.newGroup;
  groupId: string;
  groupName: string;
  groupCategory: GroupCategory;
  teamId?: string;
  /** Link ids of those who are to be added. Nothing once all are in and get what is written. */
  memberIds?: readonly string[];
  photo?: { picture: Blob; format: 'jpeg' };
}

/** People who are to come into a group that exists. */
export interface PendingMembers {
  /** The group's id, one of its own, and "newMembers", joined by "_". */
  id: string;
  query: PendingTaskQuery.newMembers;
  groupId: string;
  /** Link ids. */
  memberIds: readonly string[];
  /** The latest version of the group's members that was known when they were chosen. */
  memberVersion: number;
}

export interface PublicationTarget {
  /** A user id, or a large group's id. */
  id: string;
  groupCategory?: GroupCategory | null;
  members?: string[] | null;
  groupId?: string;
  /** The conversation's id. */
  threadId?: string;
}

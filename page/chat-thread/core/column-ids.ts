import { isThreadReply, type RelayJson } from '@core/records';

/** A column's `chatType` begins with one of these; its host makes the rest unique. */
export enum ChatType {
  conversation = '_conversation',
  thread = '_thread',
}

/** Every element id of a column ends in its `chatType`, so that two columns can show the same message. */
export function elementId(prefix: string, chatType: string, messageId = ''): string {
  return `${prefix}${messageId}${chatType}`;
}

/** The key of the column that shows the message: its root's id for a reply, else its conversation's. */
export function getMessageThreadId(message: Pick<RelayJson, 'messageId' | 'conversationRefId' | 'threadId'>): string {
  return (isThreadReply(message) && message.threadId?.trim()) || message.conversationRefId;
}

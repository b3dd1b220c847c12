import { contentOf, type MessageContent, MessageContentType, type NoteContentJson } from '../message/message';
import { dayNumber } from '../message/note';
import type { ThreadRecord } from '../message/thread';

/** What narrows a list of threads. People are link ids; an empty list narrows nothing. */
export interface ThreadCriteria {
  type?: 'ALL' | 'THREADS' | 'NOTES' | 'TASKS';
  conversations?: string[];
  senders?: string[];
  assignedTo?: string[];
  followers?: string[];
  labels?: string[];
  statusList?: number[];
  priorityList?: NoteContentJson['priority'][];
  DUE_TODAY?: boolean;
  OVERDUE?: boolean;
  FOLLOWING?: boolean;
  /** The person whom `FOLLOWING` asks about. */
  selfLinkId?: string;
  hasReplies?: boolean;
}

/** The criteria as the thread list holds them: with records in place of ids. */
export interface ThreadFilter extends Omit<ThreadCriteria, 'conversations' | 'senders' | 'assignedTo' | 'followers'> {
  conversations?: readonly { id: string; conversationRefId?: string }[];
  senders?: readonly { linkId: string }[];
  assignedTo?: readonly { linkId: string }[];
  followers?: readonly { linkId: string }[];
}

export interface ThreadPage {
  res: ThreadRecord[];
  /** All threads that match, on whatever page. Counting reads every one of them, so that a caller may do without. */
  total?: number;
}

export function toThreadCriteria(filter: ThreadFilter): ThreadCriteria {
  return {
    ...filter,
    conversations: filter.conversations?.map(({ id, conversationRefId }) => conversationRefId || id),
    senders: filter.senders?.map(({ linkId }) => linkId),
    assignedTo: filter.assignedTo?.map(({ linkId }) => linkId),
    followers: filter.followers?.map(({ linkId }) => linkId),
  };
}

/** Serves stored pages and live rows alike. `OVERDUE` decides alone, whatever kind, people or labels are chosen. */
export function threadMatchesFilter(thread: ThreadRecord, criteria: ThreadCriteria, now = new Date()): boolean {
  const root = thread.threadInfo;
  const note = root ? contentOf(root) : {};
  const isNote = root?.contentType === MessageContentType.note;
  const isTask = note.noteType === 'Task';

  if (!admits(criteria.conversations, thread.conversationRefId)) return false;
  if (criteria.hasReplies && !thread.hasReplies) return false;
  if (criteria.DUE_TODAY && dueDay(note) !== dayNumber(now)) return false;
  if (criteria.OVERDUE) return isOverdue(note, now);
  if (criteria.FOLLOWING && !note.followers?.some((linkId) => linkId === criteria.selfLinkId)) return false;

  if (criteria.type === 'NOTES' && (!isNote || isTask)) return false;
  if (criteria.type === 'THREADS' && isNote) return false;
  if (criteria.type === 'TASKS' && !isTask) return false;
  if (!admits(criteria.senders, isNote ? undefined : root?.fromLinkId)) return false;
  if (criteria.type !== 'NOTES' && criteria.type !== 'TASKS') return true;

  return (
    admits(criteria.assignedTo, note.assignedTo) &&
    (!note.followers || admitsAny(criteria.followers, note.followers)) &&
    admitsAny(criteria.labels, note.labels ?? []) &&
    admits(criteria.statusList, isTask ? (note.taskStatus ?? 0) : undefined) &&
    admits(criteria.priorityList, note.priority)
  );
}

function admits<T>(chosen: T[] | undefined, value: T | undefined): boolean {
  return admitsAny(chosen, value === undefined ? [] : [value]);
}

function admitsAny<T>(chosen: T[] | undefined, values: T[]): boolean {
  return !chosen?.length || values.some((value) => chosen.includes(value));
}

function isOverdue({ timestamp, allDay }: MessageContent, now: Date): boolean {
  if (timestamp) return timestamp <= now.getTime();
  return !!allDay && Number(allDay) < dayNumber(now);
}

function dueDay({ timestamp, allDay }: MessageContent): number {
  return timestamp ? dayNumber(new Date(timestamp)) : Number(allDay);
}

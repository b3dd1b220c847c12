/*
 * Runs the thread filter over five sample roots at one fixed moment and compares the ids that it
 * keeps, joined in the order of their declaration, with the expected text of each row.
 */
import { type MessageContent, MessageContentType, type RelayJson } from '../message/message';
import { type ThreadCriteria, threadMatchesFilter } from './thread-filter';

/**
 * Months count from 0, so this is noon on 5 March: the task at 23:00 is due today but not overdue.
 */
const now = new Date(2024, 2, 5, 12);
const note = (contentJson: MessageContent) => ({ contentType: MessageContentType.note, fromLinkId: 'ana', contentJson });
const roots: Record<string, Partial<RelayJson> | null> = {
  rootless: null,
  text: { contentType: MessageContentType.text, fromLinkId: 'ana' },
  note: note({ noteType: 'Note', allDay: '20240305', labels: ['home'] }),
  late: note({ noteType: 'Task', allDay: 20240304, followers: ['me'], assignedTo: 'ben', priority: 'HIGH' }),
  done: note({ noteType: 'Task', timestamp: new Date(2024, 2, 5, 23).getTime(), taskStatus: 1, followers: [] }),
};

// `OVERDUE` returns before the type is looked at, so "NOTES" still yields the task of 20240304. A
// note without `followers` passes that criterion, while an empty list fails it; a missing
// `taskStatus` counts as 0.
it.each<[ThreadCriteria, string]>([
  [{ type: 'ALL', conversations: [], labels: ['ignored'] }, 'rootless text note late done'],
  [{ conversations: ['other'] }, ''],
  [{ type: 'THREADS' }, 'rootless text'],
  [{ type: 'NOTES' }, 'note'],
  [{ type: 'TASKS' }, 'late done'],
  [{ DUE_TODAY: true }, 'note done'],
  [{ OVERDUE: true, type: 'NOTES' }, 'late'],
  [{ FOLLOWING: true, selfLinkId: 'me' }, 'late'],
  [{ senders: ['ana'] }, 'text'],
  [{ type: 'TASKS', assignedTo: ['ben'] }, 'late'],
  [{ type: 'TASKS', followers: ['me'] }, 'late'],
  [{ type: 'NOTES', followers: ['me'] }, 'note'],
  [{ type: 'NOTES', labels: ['work'] }, ''],
  [{ type: 'TASKS', statusList: [0] }, 'late'],
  [{ type: 'TASKS', priorityList: ['HIGH'] }, 'late'],
])('the thread filter %j keeps "%s"', (criteria, expected) => {
  const kept = Object.keys(roots).filter((id) =>
    threadMatchesFilter({ id, type: 'thread', conversationRefId: 'chat', threadInfo: roots[id] as RelayJson }, criteria, now),
  );
  expect(kept.join(' ')).toBe(expected);
});

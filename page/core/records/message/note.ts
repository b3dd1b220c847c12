/** What makes a message a note or a task: its content record, and the rules on its fields. */
import { interleave, mergeLines } from './lines';
import { contentOf, type NoteContentJson, type RelayJson } from './message';

export type NotePriority = NoteContentJson['priority'];
export type NoteTexts = Partial<Pick<NoteContentJson, 'title' | 'details'>>;
/** At most one of the two is set. */
export type NoteDue = Pick<NoteContentJson, 'allDay' | 'timestamp'>;

export const NoteTypeEnum = { NOTE: 'Note', TASK: 'Task' } as const;
/** The key is stored, the value is shown. */
export const NotePriorityEnum = { HIGH: 'High', MEDIUM: 'Medium', LOW: 'Low' } as const;
export const NoteStatusEnum = { Due: 0, Done: 1 } as const;

export const NO_DUE: NoteDue = { allDay: undefined, timestamp: undefined };

/** Whoever begins a note follows it. */
export function newNoteContent(creatorLinkId: string): NoteContentJson {
  return noteContentOf({ contentJson: { followers: [creatorLinkId] } });
}

/** The content with every field that it lacks, or holds in a foreign form, put right. Unknown fields stay. */
export function noteContentOf(message: Pick<RelayJson, 'contentJson'>): NoteContentJson {
  const content = contentOf(message);
  const { title, details, labels, followers, noteType, taskStatus, priority, allDay, timestamp } = content;
  return withNoteChange(content, {
    title: textOf(title),
    details: textOf(details),
    labels: textsOf(labels),
    followers: textsOf(followers),
    noteType: textOf(noteType).trim().toLowerCase() === 'task' ? NoteTypeEnum.TASK : NoteTypeEnum.NOTE,
    taskStatus: taskStatus === 1 || textOf(taskStatus) === '1' ? NoteStatusEnum.Done : NoteStatusEnum.Due,
    priority: Object.hasOwn(NotePriorityEnum, textOf(priority)) ? priority! : 'NONE',
    allDay: numberOf(allDay),
    timestamp: numberOf(timestamp),
  });
}

/** A field that is changed to `undefined` goes. */
export function withNoteChange(content: Partial<NoteContentJson>, change: Partial<NoteContentJson>): NoteContentJson {
  const fields = Object.entries({ ...content, ...change }).filter(([, value]) => value !== undefined);
  return Object.fromEntries(fields) as unknown as NoteContentJson;
}

/** A change that was made from `before`, for the note as it is stored now: what others have done to its lines and lists stays. */
export function rebasedChange(
  change: Partial<NoteContentJson>,
  before: Partial<NoteContentJson>,
  stored: Partial<NoteContentJson>,
): Partial<NoteContentJson> {
  const { labels, followers, details } = change;
  return {
    ...change,
    ...(labels && { labels: joinLists(before.labels, stored.labels, labels) }),
    ...(followers && { followers: joinLists(before.followers, stored.followers, followers) }),
    ...(details !== undefined && { details: mergeLines(before.details ?? '', stored.details ?? '', details) }),
  };
}

function joinLists(before: string[] = [], theirs: string[] = [], mine: string[]): string[] {
  if (theirs.join('\n') === before.join('\n')) return mine;
  const stays = (entry: string) => !before.includes(entry) || (theirs.includes(entry) && mine.includes(entry));
  return interleave([mine, theirs]).filter(stays);
}

export function toggledStatus({ taskStatus }: NoteContentJson): Partial<NoteContentJson> {
  return { taskStatus: taskStatus === NoteStatusEnum.Done ? NoteStatusEnum.Due : NoteStatusEnum.Done };
}

/** The due moment, or the beginning of the due day, in local time. Null when neither names a date. */
export function dueDateOf({ allDay, timestamp }: NoteDue): Date | null {
  if (timestamp) {
    const moment = new Date(Number(timestamp));
    return Number.isNaN(moment.getTime()) ? null : moment;
  }
  const digits = /^(\d{4})(\d\d)(\d\d)$/.exec(`${allDay}`);
  const day = digits && new Date(+digits[1], +digits[2] - 1, +digits[3]);
  // A 32nd day or a 13th month would roll over into another date.
  return day && dayNumber(day) === Number(allDay) ? day : null;
}

export function dueOnDay(day: Date): NoteDue {
  return { ...NO_DUE, allDay: dayNumber(day) };
}

export function dueAtTime(day: Date, hours: number, minutes: number): NoteDue {
  return { ...NO_DUE, timestamp: new Date(day).setHours(hours, minutes, 0, 0) };
}

/** The local date as yyyymmdd. */
export function dayNumber(date: Date): number {
  return date.getFullYear() * 10_000 + (date.getMonth() + 1) * 100 + date.getDate();
}

/** Others may have sent anything. */
export function textOf(value: unknown): string {
  return typeof value === 'string' ? value : '';
}

function numberOf(value: unknown): number | undefined {
  if (typeof value === 'number') return value;
  return /^\d{1,16}$/.test(textOf(value)) ? Number(value) : undefined;
}

function textsOf(value: unknown): string[] {
  return Array.isArray(value) ? [...new Set(value.map(textOf).filter(Boolean))] : [];
}

/**
 * What becomes of changes to a note that were made apart. A note travels whole, and tells which versions went into it and what each of
 * them has changed. So two that meet know all changes between them, and of several to one part the latest counts: all who have the same
 * versions see the same note, whatever the order in which these came. Phones keep the newest version whole: where that lacks something,
 * it is sent anew.
 *
 * Say Ana's note of 1:00 has the lines "Oars" and "Rope". Ben takes out "Rope" at 5:00. Cleo, who hasn't seen that, ticks the task at
 * 9:00. The content of their versions says, times and marks made readable:
 *
 *     Ben's:  includes { ana: 1, ben: 5 },  changes [Ana's, { from: 'ben', modifyAt: 5, parts: { 'Rope': false } }]
 *     Cleo's: includes { ana: 1, cleo: 9 }, changes [Ana's, { from: 'cleo', modifyAt: 9, parts: { 'taskStatus': '1' } }]
 *
 * Cleo's still shows "Rope", but doesn't include what Ben did at 5:00. So the latest change of that line is his: in the joined note it
 * is gone, and the task is ticked. Had hers included { ben: 5 }, she would have put the line back.
 */
import { isJson } from '../json';
import { differences, interleave, linesOf, textFrom } from './lines';
import { contentOf, type NoteContentJson, type RelayJson } from './message';
import { noteContentOf, textOf, withNoteChange } from './note';

type Sent = Pick<RelayJson, 'from' | 'modifyAt'>;
type Version = Pick<RelayJson, 'from' | 'modifyAt' | 'contentJson' | 'joiners'>;

/** What a version has changed: by mark, the value that a part has had since, or false when it is gone. */
export interface NoteChange extends Sent {
  readonly parts: Readonly<Record<string, string | boolean>>;
}

/** A field, an entry of a list, a line's words, or the room before them, which belongs to that line's mark. */
interface Part {
  readonly list: string;
  readonly text: string;
  readonly value: string | true;
}
type Parts = ReadonlyMap<string, Part>;

/** A part of every note. It changes when the others are put into another order. */
const ORDER = 'order';
/** Ends the mark of the room before a line's words, which begins with that line's. */
const ROOM = '+';
/** They travel with the note. What is there is told besides. */
const MOST_CHANGED_PARTS = 500;
const BEGINNING: Sent = { from: '', modifyAt: 0 };
const MARK_LENGTH = 8;
const encoder = new TextEncoder();

/** The stored note with all that another version brings, whichever is newer. */
export function joinedNote(stored: RelayJson, version: RelayJson): Partial<RelayJson> {
  const mine = read(stored, changesIn(version));
  if (version.modifyAt <= mine.includes[version.from]) return { contentJson: stored.contentJson, joiners: stored.joiners };
  const theirs = read(version, mine.changes);
  const [newer, older] = [mine, theirs].sort((a, b) => compareAge(b.note, a.note));
  const all = united([...mine.changes, ...theirs.changes]);
  const latest = latestOf(all);
  // The newer one's order holds, unless it was made without knowing that somebody had put the parts into another.
  const notes = newer.knows(latest.get(ORDER)!) ? [newer, older] : [older, newer];
  const isLatest = ([mark, { value }]: [string, Part]) => latest.get(mark)!.parts[mark] === value;
  const there = new Map(notes.flatMap(({ parts }) => [...parts].filter(isLatest)));
  const marks = joinedOrder(notes[0].parts, notes[1].parts, there);
  const content = contentFrom(new Map(marks.map((mark) => [mark, there.get(mark)!])), latest);
  const changes = shortened(all, there);

  const includes = [mine, theirs].flatMap((each) => Object.entries(each.includes)).sort(([, a], [, b]) => a - b);
  const newest = notes.filter(({ note }) => note.modifyAt === newer.note.modifyAt);
  const joiners = newest.flatMap(({ note, knows }) => {
    const lacks = !saysTheSame(note, { contentJson: content });
    const missing = lacks ? [note, notes[0].note, ...changes.filter((change) => !knows(change))] : [];
    return [...(note.joiners ?? []), ...missing.map(({ from }) => from)];
  });
  return { contentJson: { ...content, includes: Object.fromEntries(includes), changes }, joiners };
}

/** The marks of what is there. A line that was rewritten in one note stands where the other still has the former. */
function joinedOrder(first: Parts, second: Parts, there: Parts): string[] {
  const [marks, others] = [first, second].map((parts) => [...parts.keys()].filter((mark) => !mark.endsWith(ROOM)));
  const [above, aboveOthers] = [sharedAbove(marks, second), sharedAbove(others, first)];
  const isSameLine = (mark: string, other: string) =>
    mark === other || (there.has(mark) !== there.has(other) && above.get(mark) === aboveOthers.get(other));
  const inOther = new Map<string, string>();
  let place = 0;
  for (const { added, removed, count, value } of differences(marks, others, isSameLine)) {
    if (!added && !removed)
      value.forEach((other, index) => inOther.set(other, marks[place + index]).set(marks[place + index], other));
    if (!added) place += count;
  }
  // From the end, so that what was added in the same place later stands first.
  const lists = [marks, others].map((list) =>
    list.map((mark) => (there.has(mark) ? mark : (inOther.get(mark) ?? mark))).reverse(),
  );
  return interleave(lists.map((list) => list.filter((mark) => there.has(mark)))).reverse();
}

/** For each mark that the other note lacks, the last one before it that both have. Lines in the same place have the same. */
function sharedAbove(marks: readonly string[], other: Parts): Map<string, string> {
  const above = new Map<string, string>();
  let shared = '';
  for (const mark of marks) {
    if (other.has(mark)) shared = mark;
    else above.set(mark, shared);
  }
  return above;
}

/** Whether one of these devices is to send the note anew, since its newest version lacks something. */
export function isToJoin({ joiners }: RelayJson, userIds: readonly string[]): boolean {
  return !!joiners?.some((id) => userIds.includes(id));
}

/** Whether both say the same to whoever reads them. */
export function saysTheSame(...notes: Pick<RelayJson, 'contentJson'>[]): boolean {
  return new Set(notes.map((note) => [...partsOf(note)].map(([mark, { value }]) => `${mark} ${value}`).join())).size === 1;
}

/** The content of a version of a note that is made from the stored one, if there is any. */
export function withChanges(content: NoteContentJson, { from, modifyAt }: Sent, stored?: RelayJson): NoteContentJson {
  const former = stored && read(stored);
  const before = { includes: former?.includes, changes: former?.changes };
  const { parts, includes, changes } = read({ from, modifyAt, contentJson: { ...content, ...before } });
  const orderOf = (some: Parts, others: Parts) => [...some.keys()].filter((mark) => others.has(mark)).join();
  const isReordered = former && orderOf(parts, former.parts) !== orderOf(former.parts, parts);
  const reordering = isReordered ? [{ from, modifyAt, parts: { [ORDER]: true } }] : [];
  return { ...content, includes, changes: shortened(united([...changes, ...reordering]), parts) };
}

/** What a version shows, and all changes that went into it: those that it tells, or some of the `others`, and its own. */
function read(note: Version, others: readonly NoteChange[] = []) {
  const { from, modifyAt } = note;
  const parts = partsOf(note);
  // It can't have been made from what is newer than itself.
  const isOlder = (time: unknown) => typeof time === 'number' && time <= modifyAt;
  const all = united([...others, ...changesIn(note)]).filter((change) => isOlder(change.modifyAt));
  const included = Object.entries(contentOf(note).includes ?? {}).filter(([, time]) => isOlder(time));
  const includes = Object.fromEntries(included);
  const latest = included.reduce((time, [, each]) => Math.max(time, each), 0);
  // Phones copy unread what the version that they have edited tells. If that was their own, it is later than all that it names.
  const isTold = (change: Sent) => change.modifyAt <= includes[change.from] || (change.from === from && change.modifyAt > latest);
  // Or they leave it out.
  const origin = latest ? BEGINNING : nearest(note, parts, all);
  const knows = (change: Sent) => isTold(change) || compareAge(change, origin) <= 0;

  const known = all.filter(knows);
  const before = latestOf(known);
  // A line that is gone says nothing of its room. Nor does a version that tells its own changes: once it is joined with others, the
  // numbers and indentations that are read here also follow from their lines.
  const isSaid = (mark: string) =>
    !mark.endsWith(ROOM) || (parts.has(lineOf(mark)) && !(includes[from] === modifyAt && before.has(mark)));
  const marks = [...new Set([...before.keys(), ...parts.keys()])].filter(isSaid);
  const changed = marks.filter((mark) => valueOf(parts, mark) !== (before.get(mark)?.parts[mark] ?? false));
  const change = { from, modifyAt, parts: Object.fromEntries(changed.map((mark) => [mark, valueOf(parts, mark)])) };
  const times = Object.fromEntries(known.map((each) => [each.from, each.modifyAt]));
  return { note, parts, knows, includes: { ...times, ...includes, [from]: modifyAt }, changes: united([...known, change]) };
}

/**
 * Up to which change others' work went into a version that doesn't tell: the note was most like it then. But its author has changed
 * something. So where it is just as before somebody's change, that was taken back.
 */
function nearest({ from, modifyAt }: Sent, parts: Parts, changes: readonly NoteChange[]): Sent {
  const own = latestOf(changes.filter((change) => change.from === from && change.modifyAt < modifyAt));
  // Numbers and indentations follow from other lines, and would count these twice.
  const different = new Set([...parts.keys()].filter((mark) => !mark.endsWith(ROOM)));
  const apply = (mark: string, change: NoteChange) =>
    mark.endsWith(ROOM) || valueOf(parts, mark) === change.parts[mark] ? different.delete(mark) : different.add(mark);
  for (const [mark, change] of own) apply(mark, change);

  let [origin, least] = [BEGINNING, different.size || Infinity];
  for (const change of changes.filter((each) => each.from !== from)) {
    for (const mark of Object.keys(change.parts)) if (compareAge(own.get(mark) ?? BEGINNING, change) <= 0) apply(mark, change);
    if (different.size > 0 && different.size <= least) [origin, least] = [change, different.size];
  }
  return origin;
}

function changesIn(note: Version): NoteChange[] {
  const { changes } = contentOf(note);
  const isSound = (change: unknown): change is NoteChange =>
    isJson(change) && typeof change.from === 'string' && typeof change.modifyAt === 'number' && isJson(change.parts);
  return Array.isArray(changes) ? changes.filter(isSound) : [];
}

/** All that each version has changed, the oldest first. */
function united(changes: readonly NoteChange[]): NoteChange[] {
  const versions = new Map<string, NoteChange>();
  for (const { from, modifyAt, parts } of changes) {
    const name = `${modifyAt} ${from}`;
    versions.set(name, { from, modifyAt, parts: { ...versions.get(name)?.parts, ...parts } });
  }
  return [...versions.values()].sort(compareAge);
}

/** The latest change of each part. */
function latestOf(changes: readonly NoteChange[]): Map<string, NoteChange> {
  return new Map(changes.flatMap((change) => Object.keys(change.parts).map((mark) => [mark, change] as const)));
}

/** Of the parts that are there, the latest change always stays. */
function shortened(changes: readonly NoteChange[], there: Parts): NoteChange[] {
  const latest = latestOf(changes);
  let count = 0;
  const kept = changes.toReversed().map((change) => {
    const isKept = ([mark]: [string, unknown]) =>
      (there.has(lineOf(mark)) && latest.get(mark) === change) || count++ < MOST_CHANGED_PARTS;
    return { ...change, parts: Object.fromEntries(Object.entries(change.parts).filter(isKept)) };
  });
  return kept.filter(({ parts }) => Object.keys(parts).length > 0).reverse();
}

/** Of a line or its room. Other marks stay as they are. */
function lineOf(mark: string): string {
  return mark.replace(ROOM, '');
}

function valueOf(parts: Parts, mark: string): string | boolean {
  return parts.get(mark)?.value ?? false;
}

function partsOf(note: Pick<RelayJson, 'contentJson'>): Parts {
  const content = withNoteChange(noteContentOf(note), { includes: undefined, changes: undefined });
  const { labels, followers, details, allDay, timestamp, ...others } = content;
  const parts = new Map<string, Part>([[ORDER, { list: ORDER, text: '', value: true }]]);
  const add = (list: string, name: string, text: string, value: Part['value'] = true) => {
    const mark = markOf(`${list}\n${name}`);
    parts.set(mark, { list, text, value });
    return mark;
  };
  const addField = (name: string, text: string) => add('', name, text, markOf(text));
  if (allDay || timestamp) addField('due', JSON.stringify({ allDay, timestamp }));
  for (const [name, value] of Object.entries(others).sort(([a], [b]) => (a > b ? 1 : -1)))
    if (value) addField(name, JSON.stringify({ [name]: value }));
  for (const label of labels) add('labels', label, label);
  for (const follower of followers) add('followers', follower, follower);
  for (const [name, { room, words }] of linesOf(details)) {
    if (!(room + words).trim()) break;
    const mark = add('details', name, words);
    if (room) parts.set(mark + ROOM, { list: ROOM, text: '', value: room });
  }
  return parts;
}

function contentFrom(parts: Parts, latest: Map<string, NoteChange>): NoteContentJson {
  const entriesOf = (wanted: string) => [...parts].filter(([, { list }]) => list === wanted);
  const textsOf = (wanted: string) => entriesOf(wanted).map(([, { text }]) => text);
  const fields = Object.assign({}, ...textsOf('').map((text) => JSON.parse(text) as object)) as NoteContentJson;
  const roomOf = (mark: string) => textOf(latest.get(mark + ROOM)?.parts[mark + ROOM]);
  const details = textFrom(entriesOf('details').map(([mark, { text }]) => ({ room: roomOf(mark), words: text })));
  return noteContentOf({ contentJson: { ...fields, labels: textsOf('labels'), followers: textsOf('followers'), details } });
}

/** Short, and different for different texts. */
function markOf(text: string): string {
  let hash = 0xcbf29ce484222325n;
  for (const byte of encoder.encode(text)) hash = BigInt.asUintN(64, (hash ^ BigInt(byte)) * 0x100000001b3n);
  return hash.toString(36).slice(-MARK_LENGTH);
}

/** Devices that change a note in the same millisecond agree all the same on which change is the newer one. */
function compareAge(a: Sent, b: Sent): number {
  return a.modifyAt - b.modifyAt || (a.from > b.from ? 1 : a.from < b.from ? -1 : 0);
}

/**
 * What becomes of changes to a note that were made apart. A note travels whole, and tells which versions went into it and what each of
 * them has changed. So two that meet know all changes between them, and of several to one part the latest counts: all who have the same
 * versions see the same note, whatever the order in which these came. Phones keep the newest version whole: where that lacks something,
 * it is sent anew.
 */
import { isJson } from '../json';
import { interleave, linesOf } from './lines';
import { contentOf, type NoteContentJson, type RelayJson } from './message';
import { noteContentOf, withNoteChange } from './note';

type Sent = Pick<RelayJson, 'from' | 'modifyAt'>;
type Version = Pick<RelayJson, 'from' | 'modifyAt' | 'contentJson' | 'joiners'>;

/** What a version has changed: the marks of parts, and whether these are there since. */
export interface NoteChange extends Sent {
  readonly parts: Readonly<Record<string, boolean>>;
}

/** By mark: the value of a field, an entry of a list, or the room above a line, which is a field of that line. */
type Parts = ReadonlyMap<string, { readonly field: string; readonly text: string }>;

const LISTS = ['labels', 'followers', 'details'];
/** Stands among the changed parts when a version has put the others into another order. */
const ORDER = 'order';
/** They travel with the note. Of what was changed before these, it tells only what is still there. */
const MOST_CHANGED_PARTS = 500;
const BEGINNING: Sent = { from: '', modifyAt: 0 };
const MARK_LENGTH = 8;
const encoder = new TextEncoder();

/** The stored note with all that another version brings, whichever is newer. */
export function joinedNote(stored: RelayJson, version: RelayJson): Partial<RelayJson> {
  const mine = read(stored, changesIn(version));
  if (version.modifyAt <= mine.includes[version.from]) return { contentJson: stored.contentJson, joiners: stored.joiners };
  const theirs = read(version, mine.changes);
  const [older, newer] = [mine, theirs].sort((a, b) => compareAge(a.note, b.note));
  // The newer one's order holds, unless it was made without knowing that somebody had put the parts into another.
  const order = latestOf(theirs.changes).get(ORDER);
  const { content, changes } = settled(theirs.changes, order && !newer.knows(order) ? [older, newer] : [newer, older]);

  const includes = [mine, theirs].flatMap((each) => Object.entries(each.includes)).sort(([, a], [, b]) => a - b);
  const newest = [mine, theirs].filter(({ note }) => note.modifyAt === newer.note.modifyAt);
  const joiners = newest.flatMap(({ note, knows }) => {
    const missing = saysTheSame(note, { contentJson: content }) ? [] : [note, ...changes.filter((change) => !knows(change))];
    return [...(note.joiners ?? []), ...missing.map(({ from }) => from)];
  });
  return { contentJson: { ...content, includes: Object.fromEntries(includes), changes }, joiners, versions: undefined };
}

/** Whether one of these devices is to send the note anew, since its newest version lacks something. */
export function isToJoin({ joiners }: RelayJson, userIds: readonly string[]): boolean {
  return !!joiners?.some((id) => userIds.includes(id));
}

/** Whether both say the same to whoever reads them. */
export function saysTheSame(...notes: Pick<RelayJson, 'contentJson'>[]): boolean {
  return new Set(notes.map((note) => [...partsOf(note).keys()].join())).size === 1;
}

/** The content of a version of a note that is made from the stored one, if there is any. */
export function withChanges(content: NoteContentJson, { from, modifyAt }: Sent, stored?: RelayJson): NoteContentJson {
  const former = stored && read(stored);
  const includes = { ...former?.includes, [from]: modifyAt };
  const { parts, changes } = read({ from, modifyAt, contentJson: { ...content, includes, changes: former?.changes } });
  const orderOf = (some: Parts, others: Parts) => [...some.keys()].filter((mark) => others.has(mark)).join();
  const isReordered = former && orderOf(parts, former.parts) !== orderOf(former.parts, parts);
  const reordering = isReordered ? [{ from, modifyAt, parts: { [ORDER]: true } }] : [];
  return { ...content, includes, changes: shortened([...changes, ...reordering]) };
}

/** What a version shows, what went into it, and all changes that are known by then: others' (`known`), those it tells, its own. */
function read(note: Version, known: readonly NoteChange[] = []) {
  const { from, modifyAt } = note;
  const parts = partsOf(note);
  const told = [...known, ...changesIn(note)];
  // It can't have been made from what is newer than itself.
  const included = Object.entries(contentOf(note).includes ?? {}).filter(([, time]) => time <= modifyAt);
  const includes = Object.fromEntries(included);
  const latest = Math.max(0, ...Object.values(includes));
  // Phones copy unread what the version that they have edited tells. If that was their own, it is later than all that it names.
  const isTold = (change: Sent) => change.modifyAt <= includes[change.from] || (change.from === from && change.modifyAt > latest);
  // Or they leave it out. Then the note was most like their version when that was made.
  const times = latest ? [BEGINNING] : [note, ...told.toSorted(compareAge).reverse()];
  const readings = times.map((time) => {
    const knows = (change: Sent) => isTold(change) || compareAge(change, time) <= 0;
    const before = latestOf(told.filter(knows));
    const marks = [...new Set([...before.keys(), ...parts.keys()])];
    return { knows, changed: marks.filter((mark) => mark !== ORDER && parts.has(mark) !== !!before.get(mark)?.parts[mark]) };
  });
  const { knows, changed } = readings.sort((a, b) => a.changed.length - b.changed.length)[0];
  const change = { from, modifyAt, parts: Object.fromEntries(changed.map((mark) => [mark, parts.has(mark)])) };
  return { note, parts, knows, includes: { ...includes, [from]: modifyAt }, changes: [...told, change] };
}

function changesIn({ contentJson, modifyAt }: Version): NoteChange[] {
  const { changes } = contentOf({ contentJson });
  const isSound = (change: NoteChange) => isJson(change) && isJson(change.parts) && change.modifyAt <= modifyAt;
  return Array.isArray(changes) ? (changes as NoteChange[]).filter(isSound) : [];
}

/** The latest change of each part. */
function latestOf(changes: readonly NoteChange[]): Map<string, NoteChange> {
  const inOrder = changes.toSorted(compareAge);
  return new Map(inOrder.flatMap((change) => Object.keys(change.parts).map((mark) => [mark, change] as const)));
}

/** What the changes come to, with the texts of the notes. Where their parts stand differently, the first order holds. */
function settled(all: readonly NoteChange[], notes: { parts: Parts }[]): { content: NoteContentJson; changes: NoteChange[] } {
  const latest = latestOf(all);
  const texts = new Map(notes.flatMap(({ parts }) => [...parts]));
  // From the end, so that what was added in the same place later stands first.
  const marks = interleave(notes.map(({ parts }) => [...parts.keys()].reverse())).reverse();
  const there = marks.filter((mark) => latest.get(mark)?.parts[mark]);
  const [labels, followers, lines] = LISTS.map((list) => there.filter((mark) => texts.get(mark)!.field === list));

  const fields = new Map<string, string>();
  // A value goes when a later one comes, and not when that is noticed: somebody may have set it again by then.
  const replaced: NoteChange[] = [];
  for (const mark of there.toSorted((a, b) => compareAge(latest.get(a)!, latest.get(b)!))) {
    const { field } = texts.get(mark)!;
    if (LISTS.includes(field)) continue;
    if (fields.has(field)) replaced.push({ ...latest.get(mark)!, parts: { [fields.get(field)!]: false } });
    fields.set(field, mark);
  }
  const textOf = (mark = '') => texts.get(mark)?.text ?? '';
  const values = [...fields].filter(([field]) => !texts.has(field)).map(([, mark]) => JSON.parse(textOf(mark)) as object);
  const single = Object.assign({}, ...values) as NoteContentJson;
  const content = withNoteChange(single, {
    assignedTo: single.assignedTo || undefined,
    labels: labels.map(textOf),
    followers: followers.map(textOf),
    details: lines.map((mark) => textOf(fields.get(mark)) + textOf(mark)).join('\n'),
  });
  return { content, changes: shortened([...all, ...replaced]) };
}

/** Each change once, the oldest first. */
function shortened(changes: readonly NoteChange[]): NoteChange[] {
  const inOrder = [...new Map(changes.map((change) => [JSON.stringify(change), change])).values()].sort(compareAge);
  const latest = latestOf(inOrder);
  let count = 0;
  const kept = inOrder.reverse().map((change) => {
    const isKept = ([mark, isThere]: [string, boolean]) =>
      count++ < MOST_CHANGED_PARTS || (isThere && latest.get(mark) === change);
    return { ...change, parts: Object.fromEntries(Object.entries(change.parts).filter(isKept)) };
  });
  return kept.filter(({ parts }) => Object.keys(parts).length > 0).reverse();
}

function partsOf(note: Pick<RelayJson, 'contentJson'>): Parts {
  const content = withNoteChange(noteContentOf(note), { includes: undefined, changes: undefined });
  const { labels, followers, details, allDay, timestamp, ...others } = content;
  const parts = new Map<string, { field: string; text: string }>();
  const add = (field: string, text: string, name = `${field}\n${text}`) => {
    const mark = markOf(name);
    parts.set(mark, { field, text });
    return mark;
  };
  const addValue = (field: string, value: object) => add(field, JSON.stringify(value), JSON.stringify(value));
  addValue('allDay', { allDay, timestamp });
  for (const [field, value] of Object.entries({ assignedTo: '', ...others }).sort()) addValue(field, { [field]: value });
  for (const label of labels) add('labels', label);
  for (const follower of followers) add('followers', follower);
  for (const [name, line] of linesOf(details)) {
    const text = line.trimStart();
    const mark = add('details', text, `details\n${name}`);
    if (text !== line) add(mark, line.slice(0, line.length - text.length));
  }
  return parts;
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

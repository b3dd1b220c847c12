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
type Version = Pick<RelayJson, 'from' | 'modifyAt' | 'contentJson' | 'joiners' | 'versions'>;
type FormerVersion = Sent & { readonly change: Partial<NoteContentJson> };

/** What a version has changed: the marks of parts, and whether these are there since. */
export interface NoteChange extends Sent {
  readonly parts: Readonly<Record<string, boolean>>;
}

/** By mark: the value of a field, an entry of a list, or the room above a line, which is a field of that line. */
type Parts = ReadonlyMap<string, { readonly field: string; readonly text: string }>;

const LISTS = ['labels', 'followers', 'details'];
/** Stands among the changed parts when a version has put the others into another order. */
const ORDER = 'order';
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
  return { ...content, includes, changes: shortened([...changes, ...reordering], parts) };
}

/** What a version shows, what went into it, and all changes that are known by then: others' (`known`), those it tells, its own. */
function read(note: Version, known: readonly NoteChange[] = []) {
  const { from, modifyAt } = note;
  const parts = partsOf(note);
  const told = [...known, ...changesIn(note)];
  // It can't have been made from what is newer than itself.
  const isSound = ([, time]: [string, unknown]) => typeof time === 'number' && time <= modifyAt;
  const included = Object.entries(contentOf(note).includes ?? {}).filter(isSound);
  const includes = Object.fromEntries(included);
  const latest = included.reduce((time, [, each]) => Math.max(time, each), 0);
  // Phones copy unread what the version that they have edited tells. If that was their own, it is later than all that it names.
  const isTold = (change: Sent) => change.modifyAt <= includes[change.from] || (change.from === from && change.modifyAt > latest);
  // Or they leave it out.
  const origin = latest ? BEGINNING : nearest(note, parts, told);
  const knows = (change: Sent) => isTold(change) || compareAge(change, origin) <= 0;

  const knownChanges = told.filter(knows).sort(compareAge);
  const before = latestOf(knownChanges);
  const marks = [...new Set([...before.keys(), ...parts.keys()])];
  const changed = marks.filter((mark) => mark !== ORDER && parts.has(mark) !== !!before.get(mark)?.parts[mark]);
  const change = { from, modifyAt, parts: Object.fromEntries(changed.map((mark) => [mark, parts.has(mark)])) };
  const times = latest ? includes : Object.fromEntries(knownChanges.map((each) => [each.from, each.modifyAt]));
  return { note, parts, knows, includes: { ...times, [from]: modifyAt }, changes: [...told, change] };
}

/** Up to which change others' work went into a version that doesn't tell: the note was most like it then. */
function nearest({ from, modifyAt }: Sent, parts: Parts, told: readonly NoteChange[]): Sent {
  const isOwn = (change: Sent) => change.from === from;
  const own = latestOf(told.filter(isOwn));
  const different = new Set(parts.keys());
  const apply = (mark: string, { parts: { [mark]: isThere } }: NoteChange) =>
    mark === ORDER || parts.has(mark) === !!isThere ? different.delete(mark) : different.add(mark);
  for (const [mark, change] of own) apply(mark, change);

  let [origin, least] = [BEGINNING, different.size];
  for (const change of told.filter((each) => !isOwn(each) && each.modifyAt <= modifyAt).sort(compareAge)) {
    for (const mark of Object.keys(change.parts)) if (compareAge(own.get(mark) ?? BEGINNING, change) <= 0) apply(mark, change);
    if (different.size <= least) [origin, least] = [change, different.size];
  }
  return origin;
}

function changesIn({ contentJson, modifyAt, versions }: Version): NoteChange[] {
  const { changes } = contentOf({ contentJson });
  if (!changes && Array.isArray(versions)) return formerChanges(versions as FormerVersion[]);
  const isSent = ({ from, modifyAt: time }: Record<string, unknown>) =>
    typeof from === 'string' && typeof time === 'number' && time <= modifyAt;
  const isSound = (change: unknown): change is NoteChange => isJson(change) && isSent(change) && isJson(change.parts);
  return Array.isArray(changes) ? changes.filter(isSound) : [];
}

/** From before changes travelled, when each version was kept as what was different from the one that had come before it. */
function formerChanges(versions: readonly FormerVersion[]): NoteChange[] {
  let contentJson: Partial<NoteContentJson> = {};
  return versions.reduce<NoteChange[]>((known, { from, modifyAt, change }) => {
    contentJson = withNoteChange(contentJson, change);
    return read({ from, modifyAt, contentJson }, known).changes;
  }, []);
}

/** The latest change of each part, or the latest that has put it there. */
function latestOf(changes: readonly NoteChange[], isThere = false): Map<string, NoteChange> {
  const inOrder = changes.toSorted(compareAge);
  const marksOf = ({ parts }: NoteChange) => Object.keys(parts).filter((mark) => parts[mark] || !isThere);
  return new Map(inOrder.flatMap((change) => marksOf(change).map((mark) => [mark, change] as const)));
}

/** What the changes come to, with the texts of the notes. Where their parts stand differently, the first order holds. */
function settled(all: readonly NoteChange[], notes: { parts: Parts }[]): { content: NoteContentJson; changes: NoteChange[] } {
  const latest = latestOf(all);
  const texts = new Map(notes.flatMap(({ parts }) => [...parts]));
  // From the end, so that what was added in the same place later stands first.
  const marks = interleave(notes.map(({ parts }) => [...parts.keys()].reverse())).reverse();
  const isOfNote = (mark: string) => !LISTS.includes(texts.get(mark)!.field) && !texts.has(texts.get(mark)!.field);
  // A field of the note is never without a value: that counts which was set last.
  const there = marks.filter((mark) => isOfNote(mark) || latest.get(mark)?.parts[mark]);
  const setBy = latestOf(all, true);
  const [labels, followers, lines] = LISTS.map((list) => there.filter((mark) => texts.get(mark)!.field === list));

  const fields = new Map<string, string>();
  // A value goes when a later one comes, and not when that is noticed: somebody may have set it again by then.
  const replaced: NoteChange[] = [];
  for (const mark of there.toSorted((a, b) => compareAge(setBy.get(a)!, setBy.get(b)!))) {
    const { field } = texts.get(mark)!;
    if (LISTS.includes(field)) continue;
    if (fields.has(field)) replaced.push({ ...setBy.get(mark)!, parts: { [fields.get(field)!]: false } });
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
  return { content, changes: shortened([...all, ...replaced], texts) };
}

/** Each change once, the oldest first, in the same order on all devices. Of the parts that are there, the latest always stays. */
function shortened(changes: readonly NoteChange[], there: Parts): NoteChange[] {
  const byText = new Map(changes.map((change) => [JSON.stringify(change), change]));
  // What a version has put there comes before what that has replaced.
  const isAddition = (text: string) => Number(text.includes(':true'));
  const texts = [...byText.keys()].sort((a, b) => isAddition(b) - isAddition(a) || (a > b ? 1 : -1));
  const inOrder = texts.map((text) => byText.get(text)!).sort(compareAge);
  const latest = latestOf(inOrder);
  let count = 0;
  const kept = inOrder.reverse().map((change) => {
    const isKept = ([mark, isThere]: [string, boolean]) =>
      (isThere && there.has(mark) && latest.get(mark) === change) || count++ < MOST_CHANGED_PARTS;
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
  for (const [field, value] of Object.entries({ assignedTo: '', ...others }).sort(([a], [b]) => (a > b ? 1 : -1)))
    addValue(field, { [field]: value });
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

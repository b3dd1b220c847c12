/**
 * What becomes of changes to a note that were made apart. A note travels whole, and says of each of its parts which version was
 * the latest to change it. Of two versions that meet, each part is taken from whichever changed it later. So all who have the same
 * versions see the same note, whatever the order in which these came. Phones keep the newest version whole: where that lacks
 * something, it is sent anew.
 */
import { isJson } from '../json';
import { haveSameOrder, interleave, linesOf } from './lines';
import { contentOf, type NoteContentJson, type RelayJson } from './message';
import { noteContentOf, withNoteChange } from './note';

type Sent = Pick<RelayJson, 'from' | 'modifyAt'>;

/** All that one version was the latest to change: the marks of parts, and whether these are there since. */
export interface NoteChange extends Sent {
  readonly parts: Readonly<Record<string, boolean>>;
}

/** What went into the latest version of a note that a phone has made. */
export type PhoneVersion = Pick<NoteContentJson, 'includes' | 'changes'>;

type History = ReadonlyMap<string, Sent & { readonly isThere: boolean }>;

/** A field's value, an entry of a list, or the room above a line. Of the values of one field only the latest counts. */
type Parts = ReadonlyMap<string, { readonly field: string; readonly text: string }>;

const LISTS = ['labels', 'followers', 'details'];
/** Stands in a history for the order of the parts. */
const ORDER = 'order';
const NOTHING: History = new Map();
const BEGINNING: Sent = { from: '', modifyAt: 0 };
/** They travel with the note. Of what was taken out before, `newsIn` knows by what a version was made from. */
const MOST_REMOVED = 500;
const MARK_LENGTH = 8;
const encoder = new TextEncoder();

/** The stored note with all that another version brings, whichever is newer. */
export function joinedNote(stored: RelayJson, version: RelayJson): Partial<RelayJson> {
  const { from, modifyAt } = version;
  const [mine, theirs] = [stored, version].map(partsOf);
  const before = historyOf(stored, mine);
  const other = withParts(historyBefore(version, theirs, before, stored.phoneVersions?.[from]), theirs, version);
  const phoneVersion: PhoneVersion = { includes: includedIn(version), changes: changesOf(other) };
  const isByPhone = phoneVersion.includes?.[from] !== modifyAt;

  const isMineFirst = (compareAge(before.get(ORDER), other.get(ORDER)) || compareAge(stored, version)) > 0;
  const latest = new Map([...newsIn(before, other, version), ...newsIn(other, before, stored)]);
  const { content, parts, history } = settled(latest, isMineFirst ? [mine, theirs] : [theirs, mine]);

  const joinersOf = (newest: Sent, shown: Parts, known: History) => {
    if ([...shown.keys()].join() === [...parts.keys()].join()) return [];
    const isNew = ([mark, change]: [string, Sent]) => compareAge(change, known.get(mark)) !== 0;
    return [newest.from, ...[...history].filter(isNew).map(([, change]) => change.from)];
  };
  const joiners = [
    ...(stored.modifyAt >= modifyAt ? [...(stored.joiners ?? []), ...joinersOf(stored, mine, before)] : []),
    ...(modifyAt >= stored.modifyAt ? joinersOf(version, theirs, other) : []),
  ];
  return {
    contentJson: { ...content, includes: includesOf(stored, version), changes: changesOf(history) },
    joiners: [...new Set(joiners)],
    phoneVersions: isByPhone ? { ...stored.phoneVersions, [from]: phoneVersion } : stored.phoneVersions,
    versions: undefined,
  };
}

/** Whether one of these devices is to send the note anew, since its newest version lacks something. */
export function isToJoin({ joiners }: RelayJson, userIds: readonly string[]): boolean {
  return !!joiners?.some((id) => userIds.includes(id));
}

/** Whether both say the same to whoever reads them. */
export function saysTheSame(one: RelayJson, other: RelayJson): boolean {
  const [marks, otherMarks] = [one, other].map((note) => [...partsOf(note).keys()].join());
  return marks === otherMarks;
}

/** The content of a version of a note that is made from the stored one, if there is any. */
export function withChanges(content: NoteContentJson, sent: Sent, stored?: RelayJson): NoteContentJson {
  const parts = partsOf({ contentJson: content });
  const former: Parts = stored ? partsOf(stored) : new Map();
  const history = new Map(stored && historyOf(stored, former));
  if (!haveSameOrder([...former.keys()], [...parts.keys()])) history.set(ORDER, { ...sent, isThere: true });
  return {
    ...content,
    includes: { ...(stored && includesOf(stored)), [sent.from]: sent.modifyAt },
    changes: changesOf(withParts(history, parts, sent)),
  };
}

/** As the version tells: for each device, the time of its latest version that went into this one. */
function includedIn(version: RelayJson): Record<string, number> {
  const { includes } = contentOf(version);
  // It can't have been made from what is newer than itself.
  const isSound = ([, time]: [string, unknown]) => typeof time === 'number' && time <= version.modifyAt;
  return Object.fromEntries(Object.entries(isJson(includes) ? includes : {}).filter(isSound));
}

/** For each device, the time of the latest of its versions that these are or were made from. */
function includesOf(...versions: RelayJson[]): Record<string, number> {
  const times = versions.flatMap((version) => [
    ...Object.entries(includedIn(version)),
    [version.from, version.modifyAt] as const,
  ]);
  return Object.fromEntries(times.sort(([a, x], [b, y]) => x - y || compareTexts(a, b)));
}

function historyOf(note: RelayJson, parts: Parts): History {
  return withParts(historyIn(contentOf(note).changes, note.modifyAt) ?? formerHistory(note), parts, note);
}

/** Whatever is different was changed by this version. */
function withParts(history: History, parts: Parts, { from, modifyAt }: Sent): History {
  const changed = changedMarks(history, parts).map((mark) => [mark, { from, modifyAt, isThere: parts.has(mark) }] as const);
  return new Map([...history, ...changed]);
}

function changedMarks(history: History, parts: Parts): string[] {
  const marks = new Set([...history.keys(), ...parts.keys()]);
  return [...marks].filter((mark) => mark !== ORDER && parts.has(mark) !== !!history.get(mark)?.isThere);
}

/** What has changed since a version was made. What it no longer knows, though it was made from it, was taken out long ago. */
function newsIn(history: History, known: History, version: RelayJson) {
  const included = includedIn(version);
  return [...history].filter(([mark, change]) =>
    known.has(mark) ? compareAge(known.get(mark), change) <= 0 : !(change.modifyAt <= included[change.from]),
  );
}

/** What a history comes to, with the texts of its parts. Where these stand differently, the first order holds. */
function settled(history: History, orders: Parts[]): { content: NoteContentJson; parts: Parts; history: History } {
  const texts = new Map(orders.flatMap((each) => [...each]));
  // From the end, so that what was added in the same place later stands first.
  const marks = interleave(orders.map((each) => [...each.keys()].reverse())).reverse();
  const there = marks.filter((mark) => history.get(mark)?.isThere);
  const kept = new Map(history);
  const fields = new Map<string, string>();
  for (const mark of there.toSorted((a, b) => compareAge(history.get(a), history.get(b)) || compareTexts(a, b))) {
    const { field } = texts.get(mark)!;
    if (LISTS.includes(field)) continue;
    if (fields.has(field)) kept.set(fields.get(field)!, { ...history.get(mark)!, isThere: false });
    fields.set(field, mark);
  }
  const textOf = (mark = '') => texts.get(mark)?.text ?? '';
  const [labels, followers, lines] = LISTS.map((list) => there.filter((mark) => texts.get(mark)!.field === list));
  const values = [...fields].filter(([field]) => !texts.has(field)).map(([, mark]) => JSON.parse(textOf(mark)) as object);
  const single = Object.assign({}, ...values) as NoteContentJson;
  const content = withNoteChange(single, {
    assignedTo: single.assignedTo || undefined,
    labels: labels.map(textOf),
    followers: followers.map(textOf),
    details: lines.map((mark) => textOf(fields.get(mark)) + textOf(mark)).join('\n'),
  });

  const removed = [...kept].filter(([, { isThere }]) => !isThere).sort(([, a], [, b]) => compareAge(b, a));
  for (const [mark] of removed.slice(MOST_REMOVED)) kept.delete(mark);
  // Lines that are alike are numbered, and have other numbers once one is gone.
  const parts = partsOf({ contentJson: content });
  return { content, parts, history: withParts(kept, parts, latestIn(kept)) };
}

/**
 * The history of what a version was made from. Desktops tell it. Phones copy unread what the version that they have edited tells,
 * also when that was their own `former` one, or leave it out.
 */
function historyBefore(version: RelayJson, parts: Parts, known: History, former: PhoneVersion = {}): History {
  const { from, modifyAt } = version;
  const included = includedIn(version);
  const isTold = Object.keys(included).length > 0;
  const own = historyIn(former.changes, modifyAt) ?? NOTHING;
  if (isTold && Object.entries(included).every(([id, time]) => time <= (former.includes?.[id] ?? -1))) return own;
  const told = historyIn(contentOf(version).changes, modifyAt);
  if (told) return told;

  const knownAt = (timeOf: (id: string) => number): History => {
    const isBefore = (change: Sent) => change.modifyAt <= timeOf(change.from);
    const then = [...known].filter(([, change]) => isBefore(change) || !change.isThere);
    return new Map(then.map(([mark, change]) => [mark, isBefore(change) ? change : { ...BEGINNING, isThere: true }]));
  };
  if (isTold) return knownAt((id) => included[id] ?? -1);
  // The note was most like this version when it was made.
  const times = new Set([...known.values()].map((change) => change.modifyAt).filter((time) => time < modifyAt));
  const latestFirst = [...times].sort((a, b) => b - a);
  const histories = [own, ...latestFirst.map((time) => knownAt((id) => (id === from ? modifyAt : time)))];
  const counts = histories.map((history) => ({ history, count: changedMarks(history, parts).length }));
  return counts.sort((a, b) => a.count - b.count)[0].history;
}

/** Nothing when the version doesn't know the field. It can't have been made from what is newer than itself. */
function historyIn(changes: unknown, latest: number): History | undefined {
  if (!Array.isArray(changes)) return undefined;
  const isSound = ({ from, modifyAt, parts }: Record<keyof NoteChange, unknown>) =>
    typeof from === 'string' && typeof modifyAt === 'number' && modifyAt <= latest && isJson(parts);
  const sound = changes.filter((change: unknown): change is NoteChange => isJson(change) && isSound(change));
  return new Map(
    sound.flatMap(({ from, modifyAt, parts }) =>
      Object.entries(parts).flatMap(([mark, isThere]) =>
        typeof isThere === 'boolean' ? [[mark, { from, modifyAt, isThere }] as const] : [],
      ),
    ),
  );
}

function changesOf(history: History): NoteChange[] {
  const changes = new Map<string, Sent & { parts: Record<string, boolean> }>();
  for (const [mark, { from, modifyAt, isThere }] of history) {
    const version = `${modifyAt} ${from}`;
    if (!changes.has(version)) changes.set(version, { from, modifyAt, parts: {} });
    changes.get(version)!.parts[mark] = isThere;
  }
  return [...changes.values()].sort(compareAge);
}

/** How histories were kept before they travelled: what each version had changed of the one before it. */
function formerHistory({ versions }: RelayJson): History {
  let contentJson: Partial<NoteContentJson> = {};
  const former = Array.isArray(versions) ? (versions as (Sent & { change: Partial<NoteContentJson> })[]) : [];
  return former.toSorted(compareAge).reduce((history, version) => {
    contentJson = withNoteChange(contentJson, version.change);
    return withParts(history, partsOf({ contentJson }), version);
  }, NOTHING);
}

function partsOf(note: Pick<RelayJson, 'contentJson'>): Parts {
  const { labels, followers, details, allDay, timestamp, ...others } = noteContentOf(note);
  delete others.changes;
  delete others.includes;
  const fields = Object.entries({ assignedTo: '', ...others }).map(([name, value]) => ({
    field: name,
    text: JSON.stringify({ [name]: value }),
  }));
  const texts = [{ field: 'allDay', text: JSON.stringify({ allDay, timestamp }) }, ...fields];
  const parts = texts.map((part) => [markOf(part.text), part] as const).sort(([a], [b]) => compareTexts(a, b));
  for (const [field, entries] of Object.entries({ labels, followers }))
    for (const text of entries) parts.push([markOf(`${field}\n${text}`), { field, text }]);
  for (const [name, line] of linesOf(details)) {
    const mark = markOf(`details\n${name}`);
    const text = line.trimStart();
    const room = line.slice(0, line.length - text.length);
    parts.push([mark, { field: 'details', text }]);
    if (room) parts.push([markOf(`${mark}\n${room}`), { field: mark, text: room }]);
  }
  return new Map(parts);
}

/** Short, and different for different texts. */
function markOf(text: string): string {
  let hash = 0xcbf29ce484222325n;
  for (const byte of encoder.encode(text)) hash = BigInt.asUintN(64, (hash ^ BigInt(byte)) * 0x100000001b3n);
  return hash.toString(36).slice(-MARK_LENGTH);
}

function latestIn(history: History): Sent {
  return [...history.values()].reduce<Sent>((one, each) => (compareAge(one, each) < 0 ? each : one), BEGINNING);
}

function compareTexts(a: string, b: string): number {
  return a > b ? 1 : a < b ? -1 : 0;
}

/** Devices that change a note in the same millisecond agree all the same on which change is the newer one. */
function compareAge(a: Sent = BEGINNING, b: Sent = BEGINNING): number {
  return a.modifyAt - b.modifyAt || compareTexts(a.from, b.from);
}

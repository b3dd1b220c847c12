/**
 * What becomes of changes to a note that were made apart. A note travels whole, and says of each of its parts which version was
 * the latest to change it. Of two versions that meet, each part is taken from whichever changed it later. So all who have the same
 * versions see the same note, whatever the order in which these came.
 */
import { isJson } from '../json';
import { haveSameOrder, linesOf } from './lines';
import { contentOf, type NoteContentJson, type RelayJson } from './message';
import { noteContentOf, withNoteChange } from './note';

type Sent = Pick<RelayJson, 'from' | 'modifyAt'>;
/** Whether a part is there, or, for its place, which entry or list it stands behind. */
type Value = boolean | string;

/** All that one version was the latest to change, by the marks of the parts and of their places. */
export interface NoteChange extends Sent {
  readonly parts: Readonly<Record<string, Value>>;
}

type History = ReadonlyMap<string, Sent & { readonly value: Value }>;

/** A field's value, an entry of a list, or the room above a line. Of the values of one field only the latest counts. */
type Parts = ReadonlyMap<string, { readonly field: string; readonly text: string }>;

const LISTS = ['labels', 'followers', 'details'];
const NOTHING: History = new Map();
const BEGINNING: Sent = { from: '', modifyAt: 0 };
/** They travel with the note. Whoever was away for longer brings back what was removed before. */
const MOST_REMOVED = 500;
const MARK_LENGTH = 8;
const encoder = new TextEncoder();

/** The stored note with all that another version brings, whichever is newer. */
export function joinedNote(stored: RelayJson, version: RelayJson): Partial<RelayJson> {
  const [mine, theirs] = [stored, version].map(partsOf);
  const before = historyOf(stored, mine);
  const { from, modifyAt } = version;
  const told = historyIn(contentOf(version).changes, modifyAt) ?? historyBefore(version, theirs, before);
  // A phone copies unread what the version that it has edited tells of itself, also when that was its own.
  const former = historyIn(stored.phoneVersions?.[from], modifyAt) ?? NOTHING;
  const isFromFormer = [...told].every(([mark, change]) => compareAge(former.get(mark) ?? BEGINNING, change) >= 0);
  const other = withParts(isFromFormer ? former : told, theirs, version);
  const isByPhone = compareAge(latestIn(other), version) === 0 && compareAge(latestIn(told), version) !== 0;
  const { content, parts, history } = settled(latestOf(before, other), new Map([...mine, ...theirs]));

  const joinersOf = (newest: Sent, shown: Parts, known: History) => {
    if ([...shown.keys()].join() === [...parts.keys()].join()) return [];
    const isNew = ([mark, change]: [string, Sent]) => compareAge(change, known.get(mark) ?? BEGINNING) !== 0;
    return [newest.from, ...[...history].filter(isNew).map(([, change]) => change.from)];
  };
  const joiners = [
    ...(stored.modifyAt >= modifyAt ? [...(stored.joiners ?? []), ...joinersOf(stored, mine, before)] : []),
    ...(modifyAt >= stored.modifyAt ? joinersOf(version, theirs, other) : []),
  ];
  return {
    contentJson: { ...content, includes: latestTimes(includesOf(stored), includesOf(version)), changes: changesOf(history) },
    joiners: [...new Set(joiners)],
    phoneVersions: isByPhone ? { ...stored.phoneVersions, [from]: changesOf(other) } : stored.phoneVersions,
    versions: undefined,
  };
}

/** Whether one of these devices is to send the note anew, since its newest version lacks something. */
export function isToJoin({ joiners }: RelayJson, userIds: readonly string[]): boolean {
  return !!joiners?.some((id) => userIds.includes(id));
}

/** The content of a version of a note that is made from the stored one, if there is any. */
export function withChanges(content: NoteContentJson, sent: Sent, stored?: RelayJson): NoteContentJson {
  const history = stored ? historyOf(stored, partsOf(stored)) : NOTHING;
  return {
    ...content,
    includes: latestTimes(stored ? includesOf(stored) : {}, { [sent.from]: sent.modifyAt }),
    changes: changesOf(withParts(history, partsOf({ contentJson: content }), sent)),
  };
}

/** The time of each device's latest version that went into this one, itself included. */
function includesOf(note: RelayJson): Record<string, number> {
  const { from, modifyAt } = note;
  const { includes } = contentOf(note);
  // It can't have been made from what is newer than itself.
  const isSound = ([, time]: [string, unknown]) => typeof time === 'number' && time <= modifyAt;
  const sound = Object.entries(isJson(includes) ? includes : {}).filter(isSound);
  return latestTimes(Object.fromEntries(sound), { [from]: modifyAt });
}

function latestTimes(...all: Record<string, number>[]): Record<string, number> {
  return Object.fromEntries(all.flatMap((times) => Object.entries(times)).sort(([a, x], [b, y]) => x - y || compareTexts(a, b)));
}

function historyOf(note: RelayJson, parts: Parts): History {
  return withParts(historyIn(contentOf(note).changes, note.modifyAt) ?? formerHistory(note, parts), parts, note);
}

/** Whatever is different was changed by this version. */
function withParts(history: History, parts: Parts, { from, modifyAt }: Sent): History {
  const next = new Map(history);
  const change = (mark: string, value: Value) => next.set(mark, { from, modifyAt, value });
  for (const [mark, { value }] of history) if (value === true && !parts.has(mark)) change(mark, false);
  for (const mark of parts.keys()) if (history.get(mark)?.value !== true) change(mark, true);

  const order = LISTS.flatMap((list) => [list, ...[...parts.keys()].filter((mark) => parts.get(mark)!.field === list)]);
  const isReordered = !haveSameOrder(orderOf(history), order);
  for (const [index, mark] of order.entries())
    if (!LISTS.includes(mark) && (isReordered || !history.has(placeOf(mark)))) change(placeOf(mark), order[index - 1]);
  return next;
}

/** What a history comes to, with the texts of its parts. */
function settled(history: History, texts: Parts): { content: NoteContentJson; parts: Parts; history: History } {
  const kept = new Map(history);
  const fields = new Map<string, string>();
  const there = [...texts.keys()].filter((mark) => history.get(mark)!.value);
  for (const mark of there.sort((a, b) => compareAge(history.get(a)!, history.get(b)!) || compareTexts(a, b))) {
    const { field } = texts.get(mark)!;
    if (LISTS.includes(field)) continue;
    if (fields.has(field)) kept.set(fields.get(field)!, { ...history.get(mark)!, value: false });
    fields.set(field, mark);
  }
  const order = orderOf(history).filter((mark) => history.get(mark)?.value);
  const textOf = (mark = '') => texts.get(mark)?.text ?? '';
  const [labels, followers, lines] = LISTS.map((list) => order.filter((mark) => texts.get(mark)?.field === list));
  const values = [...fields].flatMap(([field, mark]) =>
    !field.startsWith('>') ? Object.entries(JSON.parse(textOf(mark)) as object) : [],
  );
  const content = withNoteChange(Object.fromEntries(values), {
    labels: labels.map(textOf),
    followers: followers.map(textOf),
    details: lines.map((mark) => textOf(fields.get(placeOf(mark))) + textOf(mark)).join('\n'),
  });

  const removed = [...kept].filter(([, { value }]) => value === false).sort(([, a], [, b]) => compareAge(b, a));
  for (const [mark] of removed.slice(MOST_REMOVED)) for (const each of [mark, placeOf(mark)]) kept.delete(each);
  // Lines that are alike are numbered, and have other numbers once one is gone.
  const parts = partsOf({ contentJson: content });
  return { content, parts, history: withParts(kept, parts, latestIn(kept)) };
}

/** The later an entry was put behind another one, the nearer it stands. Where that one was moved since, it went along. */
function orderOf(history: History): string[] {
  const next = new Map(LISTS.map((list, index) => [list, LISTS[index + 1]]));
  const met = new Set<string>();
  const places = [...history].filter(([, { value }]) => typeof value === 'string');
  for (const [place] of places.sort(([a, one], [b, other]) => compareAge(one, other) || compareTexts(a, b))) {
    const chain: string[] = [];
    for (let mark = place.slice(1); history.has(placeOf(mark)) && !met.has(mark); mark = `${history.get(placeOf(mark))!.value}`) {
      met.add(mark);
      chain.unshift(mark);
    }
    for (const mark of chain) {
      const after = `${history.get(placeOf(mark))!.value}`;
      const previous = next.has(after) ? after : 'details';
      next.set(mark, next.get(previous)!).set(previous, mark);
    }
  }
  const order: string[] = [];
  for (let mark: string | undefined = LISTS[0]; mark; mark = next.get(mark)) order.push(mark);
  return order;
}

/** For a version that doesn't tell its changes: what is known of those that went into it. */
function historyBefore(version: RelayJson, parts: Parts, known: History): History {
  const { from } = version;
  const included = includesOf(version);
  const nearest = Object.keys(included).length === 1 ? nearestTime(version, parts, known) : undefined;
  const isBefore = (change: Sent) => change.from === from || change.modifyAt <= (nearest ?? included[change.from] ?? -1);
  const then = [...known].filter(([, change]) => isBefore(change) || change.value === false);
  return new Map(then.map(([mark, change]) => [mark, isBefore(change) ? change : { ...BEGINNING, value: true }]));
}

/** The one at which the note was most like a version that doesn't even tell from which others it was made. */
function nearestTime({ from, modifyAt }: Sent, parts: Parts, known: History): number {
  const isBefore = (change: Sent, time: number) => change.modifyAt <= time || change.from === from;
  const differencesAt = (time: number) =>
    [...known].filter(
      ([mark, each]) => typeof each.value === 'boolean' && (isBefore(each, time) === each.value) !== parts.has(mark),
    );
  const times = [...new Set([0, ...[...known.values()].map((change) => change.modifyAt)])].filter((time) => time < modifyAt);
  const counts = times.map((time) => ({ time, count: differencesAt(time).length }));
  return counts.sort((a, b) => a.count - b.count || b.time - a.time)[0].time;
}

/** Nothing when the version doesn't know the field. It can't have been made from what is newer than itself. */
function historyIn(changes: unknown, latest: number): History | undefined {
  if (!Array.isArray(changes)) return undefined;
  const isSound = ({ from, modifyAt, parts }: Record<keyof NoteChange, unknown>) =>
    typeof from === 'string' && typeof modifyAt === 'number' && modifyAt <= latest && isJson(parts);
  const sound = changes.filter((change: unknown): change is NoteChange => isJson(change) && isSound(change));
  return new Map(
    sound.flatMap(({ from, modifyAt, parts }) =>
      Object.entries(parts)
        .filter(([mark, value]) => typeof value === (mark.startsWith('>') ? 'string' : 'boolean'))
        .map(([mark, value]) => [mark, { from, modifyAt, value }] as const),
    ),
  );
}

function changesOf(history: History): NoteChange[] {
  const changes = new Map<string, Sent & { parts: Record<string, Value> }>();
  for (const [mark, { from, modifyAt, value }] of history) {
    const version = `${modifyAt} ${from}`;
    if (!changes.has(version)) changes.set(version, { from, modifyAt, parts: {} });
    changes.get(version)!.parts[mark] = value;
  }
  return [...changes.values()].sort(compareAge);
}

/** How histories were kept before: what each version had changed of the one before it, or, by the mark of each part, its changes. */
type FormerHistory =
  | readonly (Sent & { readonly change: Partial<NoteContentJson> })[]
  | { readonly since: Sent; readonly changes: Readonly<Record<string, readonly (Sent & { readonly mark?: string })[]>> };

function formerHistory(note: RelayJson, parts: Parts): History {
  const versions = note.versions as FormerHistory | undefined;
  if (!versions) return NOTHING;
  if (!('since' in versions)) {
    let contentJson: Partial<NoteContentJson> = {};
    return [...versions].sort(compareAge).reduce((history, version) => {
      contentJson = withNoteChange(contentJson, version.change);
      return withParts(history, partsOf({ contentJson }), version);
    }, NOTHING);
  }
  const changes = Object.entries(versions.changes).flatMap(([part, past]) => {
    const { from, modifyAt, mark } = past.at(-1)!;
    // An entry has the mark of its part, a field that of its value.
    return [part, mark ?? part].map((each) => [each.slice(-MARK_LENGTH), { from, modifyAt, value: !!mark }] as const);
  });
  return new Map([...withParts(NOTHING, parts, versions.since), ...changes]);
}

function partsOf(note: Pick<RelayJson, 'contentJson'>): Parts {
  const { labels, followers, details, allDay, timestamp, ...others } = noteContentOf(note);
  delete others.changes;
  delete others.includes;
  const fields = Object.entries(others).map(([name, value]) => ({ field: name, text: JSON.stringify({ [name]: value }) }));
  const texts = [{ field: 'allDay', text: JSON.stringify({ allDay, timestamp }) }, ...fields];
  const parts = texts.map((part) => [markOf(part.text), part] as const).sort(([a], [b]) => compareTexts(a, b));
  for (const [field, entries] of Object.entries({ labels, followers }))
    for (const text of entries) parts.push([markOf(`${field}\n${text}`), { field, text }]);
  for (const [name, line] of linesOf(details)) {
    const mark = markOf(`details\n${name}`);
    const text = line.trimStart();
    const room = line.slice(0, line.length - text.length);
    parts.push([mark, { field: 'details', text }]);
    if (room) parts.push([markOf(`${mark}\n${room}`), { field: placeOf(mark), text: room }]);
  }
  return new Map(parts);
}

function placeOf(mark: string): string {
  return `>${mark}`;
}

/** Short, and different for different texts. */
function markOf(text: string): string {
  let hash = 0xcbf29ce484222325n;
  for (const byte of encoder.encode(text)) hash = BigInt.asUintN(64, (hash ^ BigInt(byte)) * 0x100000001b3n);
  return hash.toString(36).slice(-MARK_LENGTH);
}

function latestOf(one: History, other: History): History {
  return new Map([...one, ...[...other].filter(([mark, change]) => !one.has(mark) || compareAge(one.get(mark)!, change) < 0)]);
}

function latestIn(history: History): Sent {
  return [...history.values()].reduce<Sent>((one, each) => (compareAge(one, each) < 0 ? each : one), BEGINNING);
}

function compareTexts(a: string, b: string): number {
  return a > b ? 1 : a < b ? -1 : 0;
}

/** Devices that change a note in the same millisecond agree all the same on which change is the newer one. */
function compareAge(a: Sent, b: Sent): number {
  return a.modifyAt - b.modifyAt || compareTexts(a.from, b.from);
}

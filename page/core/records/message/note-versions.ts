/**
 * What becomes of changes to a note that were made apart. A note travels whole and says which versions went into it, so whatever
 * is different from those was changed by its author. Each device joins all that comes to it: what only one has changed stays so,
 * and of several changes to one part the latest counts.
 */
import { isJson } from '../json';
import { haveSameOrder, interleave, linesOf } from './lines';
import { contentOf, type NoteContentJson, type RelayJson } from './message';
import { noteContentOf, withNoteChange } from './note';

type Sent = Pick<RelayJson, 'from' | 'modifyAt'>;
/** The time of each device's latest version. */
type Included = Readonly<Record<string, number>>;

interface Change extends Sent {
  /** Stands for what the part was from then on; nothing when it was taken away. */
  readonly mark?: string;
}

type Changes = Readonly<Record<string, readonly Change[]>>;

export interface NoteHistory {
  /** By the mark of each part that was changed, the latest last. The first says how it was before. */
  readonly changes: Changes;
  /** The version with which this history begins. */
  readonly since: Sent;
  /** This device's latest version that put lines into another order. */
  readonly order?: Sent;
  /** Those who are to send the note anew, since its newest version lacks something. */
  readonly joiners: readonly string[];
}

/** How a history was kept before: what each version had changed of the one that came before it. */
type FormerHistory = readonly (Sent & { readonly change: Partial<NoteContentJson> })[];

/** "instead" when the version before it is this device's too, and has reached nobody. */
export type Making = 'anew' | 'instead';

interface Reading {
  /** Each field, each entry of a list and each line by itself. */
  readonly parts: ReadonlyMap<string, string>;
  readonly lists: Readonly<Record<'labels' | 'followers' | 'details', readonly string[]>>;
}

/** What was there before all changes. */
const BEGINNING: Sent = { from: '', modifyAt: 0 };
/** They are read with their message. Whoever was away for more than these joins his changes himself. */
const MOST_CHANGES = 500;
const MOST_DEVICES = 200;

/** The stored note with all that another version brings, whichever is newer. `making` for one that is made on this device. */
export function joinedNote(row: RelayJson, version: RelayJson, making?: Making): Pick<RelayJson, 'contentJson' | 'versions'> {
  const stored = inPresentForm(row);
  const { contentJson, versions } = stored;
  const { from, modifyAt } = version;
  const known = knownTo(stored);
  if (known[from] >= modifyAt) return { contentJson, versions };
  const history = versions ?? { since: { from: stored.from, modifyAt: stored.modifyAt }, changes: {}, joiners: [] };
  const [mine, theirs] = [stored, version].map(read);
  const origin = includesOf(version, stored.modifyAt) ?? guessedOrigin(version, theirs, history);
  const isReadable = origin[history.since.from] >= history.since.modifyAt;
  const isNewer = modifyAt > stored.modifyAt;
  if (!isReadable && !isNewer) return { contentJson, versions };

  // A phone that copies the field names what it edited, but none of its own versions since then.
  const madeAfter = Math.max(0, ...Object.values({ ...origin, [from]: 0 }));
  const isKnown = (change: Sent) =>
    !change.from || origin[change.from] >= change.modifyAt || (change.from === from && change.modifyAt > madeAfter);

  const parts = new Map(mine.parts);
  const changes = new Map(Object.entries(making === 'instead' ? retold(history.changes, stored, version) : history.changes));
  /** The authors of what the newest version lacks. */
  const missed = modifyAt === stored.modifyAt ? [from] : [];
  for (const part of new Set([...parts.keys(), ...theirs.parts.keys()])) {
    const [my, their] = [parts.get(part), theirs.parts.get(part)];
    if (my === their) continue;
    const past = changes.get(markOf(part)) ?? [{ ...BEGINNING, mark: my && markOf(my) }];
    const others = past.filter((change) => !isSameVersion(change, version));
    const change = { from, modifyAt, mark: their && markOf(their) };
    const isChanged = others.findLast(isKnown)?.mark !== change.mark;
    const all = isChanged ? [...others, change].sort(compareAge) : others;
    changes.set(markOf(part), all);
    const latest = all.at(-1)!;
    const isTheirs = latest.mark === change.mark;
    if (isTheirs !== isNewer) missed.push(isTheirs ? from : latest.from);
    if (isTheirs && their !== undefined) parts.set(part, their);
    else if (isTheirs) parts.delete(part);
  }

  const isReordered = !haveSameOrder(mine.lists.details, theirs.lists.details);
  const keepsOrder = isReordered && !!history.order && !isKnown(history.order);
  if (isNewer && keepsOrder) missed.push(history.order.from);
  const lists = (isNewer && !keepsOrder ? [theirs, mine] : [mine, theirs]).map((each) => each.lists);
  const earlier = isNewer ? [] : history.joiners;
  const content = isNewer && missed.length === 0 ? contentOf(version) : contentOfParts(parts, lists);
  return {
    contentJson: { ...content, includes: latestOf(isReadable ? known : {}, origin, { [from]: modifyAt }) },
    versions: {
      ...shortened(changes, history.since),
      order: making && isReordered ? { from, modifyAt } : history.order,
      joiners: missed.length > 0 ? [...new Set([...earlier, ...missed, isNewer ? from : stored.from])] : earlier,
    },
  };
}

/** Whether one of these devices is to send the note anew. */
export function isToJoin({ versions }: RelayJson, userIds: readonly string[]): boolean {
  return !!versions?.joiners.some((id) => userIds.includes(id));
}

/** The content of a version of a note that is made from the stored one, if there is any. */
export function withIncludes(content: NoteContentJson, { from, modifyAt }: Sent, stored?: RelayJson): NoteContentJson {
  return { ...content, includes: latestOf(stored ? knownTo(inPresentForm(stored)) : {}, { [from]: modifyAt }) };
}

function knownTo(stored: RelayJson): Included {
  return latestOf(includesOf(stored) ?? {}, { [stored.from]: stored.modifyAt });
}

/** Nothing when its author doesn't know the field. Nobody has made a note from what is newer than all that is known of it. */
function includesOf(note: RelayJson, latest = 0): Included | undefined {
  const { includes } = contentOf(note);
  const newest = Math.max(latest, note.modifyAt);
  const sound = Object.entries(isJson(includes) ? includes : {}).filter(([, time]) => typeof time === 'number' && time <= newest);
  return sound.length > 0 ? latestOf(Object.fromEntries(sound.slice(-MOST_DEVICES))) : undefined;
}

/** All up to the time at which the note was most like that version. */
function guessedOrigin({ modifyAt }: Sent, { parts }: Reading, { since, changes }: NoteHistory): Included {
  const marks = new Map([...parts].map((part) => part.map(markOf) as [string, string]));
  const sent = [since, ...Object.values(changes).flat()].filter((change) => change.from && change.modifyAt < modifyAt);
  const differences = [...new Set(sent.map((change) => change.modifyAt))].map((time) => {
    const isDifferent = ([part, past]: [string, readonly Change[]]) =>
      past.findLast((change) => change.modifyAt <= time)!.mark !== marks.get(part);
    return { time, count: Object.entries(changes).filter(isDifferent).length };
  });
  const nearest = differences.sort((a, b) => a.count - b.count || b.time - a.time)[0]?.time;
  return latestOf(...sent.filter((change) => change.modifyAt <= nearest).map((change) => ({ [change.from]: change.modifyAt })));
}

function shortened(changes: ReadonlyMap<string, readonly Change[]>, since: Sent): Pick<NoteHistory, 'changes' | 'since'> {
  const sent = [...changes.values()].flat().filter(({ from }) => from);
  const last = sent.length > MOST_CHANGES && sent.sort(compareAge).at(-MOST_CHANGES - 1);
  if (!last) return { changes: Object.fromEntries(changes), since };
  const left = [...changes].map(([part, past]) => {
    const first = past.findLastIndex((change) => compareAge(change, last) <= 0);
    return [part, [{ ...past[first], ...BEGINNING }, ...past.slice(first + 1)]] as const;
  });
  return {
    changes: Object.fromEntries(left.filter(([, past]) => past.length > 1)),
    since: { from: last.from, modifyAt: last.modifyAt },
  };
}

/** A note that was last changed when histories were kept in another form. Each of its versions counts as made from those before. */
function inPresentForm(note: RelayJson): RelayJson {
  if (!Array.isArray(note.versions)) return note;
  let contentJson: Partial<NoteContentJson> = {};
  const versions = (note.versions as FormerHistory).map(({ from, modifyAt, change }) => {
    contentJson = withNoteChange(contentJson, change);
    return { ...note, from, modifyAt, contentJson };
  });
  return [...versions.sort(compareAge), note]
    .map((version): RelayJson => ({ ...version, versions: undefined }))
    .reduce((row, next) => ({
      ...next,
      ...joinedNote(row, { ...next, contentJson: withIncludes(noteContentOf(next), next, row) }),
    }));
}

/** Nobody has seen the own version in whose place this one goes: whatever that has changed will seem to be changed by this one. */
function retold(changes: Changes, unseen: Sent, { from, modifyAt }: Sent): Changes {
  const retell = (change: Change) =>
    isSameVersion(change, { from, modifyAt: unseen.modifyAt }) ? { ...change, modifyAt } : change;
  return Object.fromEntries(Object.entries(changes).map(([part, past]) => [part, past.map(retell).sort(compareAge)]));
}

function isSameVersion(a: Sent, b: Sent): boolean {
  return a.from === b.from && a.modifyAt === b.modifyAt;
}

function read(note: RelayJson): Reading {
  const { labels, followers, details, allDay, timestamp, ...fields } = noteContentOf(note);
  delete fields.includes;
  const lines = linesOf(details);
  const lists = { labels, followers, details: [...lines.keys()] };
  const parts = new Map<string, string>([['allDay', JSON.stringify({ allDay, timestamp })]]);
  for (const [name, value] of Object.entries(fields)) parts.set(name, JSON.stringify({ [name]: value }));
  for (const [list, entries] of Object.entries(lists)) for (const entry of entries) parts.set(`${list}\n${entry}`, entry);
  for (const [name, line] of lines) if (line !== line.trimStart()) parts.set(`space\n${name}`, /^\s*/.exec(line)![0]);
  return { parts, lists };
}

/** Lines and entries stand as in the first of the lists, in which those of the other one are fitted in. */
function contentOfParts(parts: ReadonlyMap<string, string>, lists: readonly Reading['lists'][]): NoteContentJson {
  const list = (name: keyof Reading['lists']) =>
    interleave(lists.map((each) => each[name])).filter((entry) => parts.has(`${name}\n${entry}`));
  const fields = [...parts].flatMap(([part, value]) => (part.includes('\n') ? [] : Object.entries(JSON.parse(value) as object)));
  const lines = list('details').map((name) => (parts.get(`space\n${name}`) ?? '') + name.slice(name.indexOf(' ') + 1));
  const content = { labels: list('labels'), followers: list('followers'), details: lines.join('\n') };
  return withNoteChange(Object.fromEntries(fields), content);
}

/** Short, and different for different texts. */
function markOf(text: string): string {
  let hash = 0xcbf29ce484222325n;
  for (const byte of new TextEncoder().encode(text)) hash = BigInt.asUintN(64, (hash ^ BigInt(byte)) * 0x100000001b3n);
  return hash.toString(36);
}

function latestOf(...all: Included[]): Included {
  return Object.fromEntries(all.flatMap((each) => Object.entries(each)).sort(([, a], [, b]) => a - b));
}

/** Devices that change a note in the same millisecond agree all the same on which change is the newer one. */
function compareAge(a: Sent, b: Sent): number {
  return a.modifyAt - b.modifyAt || (a.from > b.from ? 1 : a.from < b.from ? -1 : 0);
}

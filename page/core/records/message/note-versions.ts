/**
 * What becomes of changes to a note that were made apart. A note travels whole, so nobody says what they have changed in it.
 * It is read off the versions that have come here: what differs from the one that a version was made from was changed by
 * its author, unless it came from somebody else.
 */
import { interleave, linesOf, textOfLines } from './lines';
import type { NoteContentJson, RelayJson } from './message';
import { noteContentOf, withNoteChange } from './note';

/** One that was sent or received. */
export interface NoteVersion {
  /** The device's user id. */
  readonly from: string;
  readonly modifyAt: number;
  /** What is different from the version that came here before it. */
  readonly change: Partial<NoteContentJson>;
}

type Sent = Pick<NoteVersion, 'from' | 'modifyAt'>;

interface WholeVersion extends Sent {
  readonly content: NoteContentJson;
}

interface Reading extends WholeVersion {
  /** Each field, each entry of a list and each line of the description by itself. */
  readonly parts: ReadonlyMap<string, string>;
  /** The time of the change that made a part what it is, or took it away. */
  readonly since: ReadonlyMap<string, number>;
}

/** Enough for whoever comes back after a week away. */
const MOST_VERSIONS = 100;
/** In characters, since they are read with their message. */
const MOST_LENGTH = 100_000;
const DUE = 'allDay, timestamp';
/** Two people often choose the same here without knowing of each other. */
const CHOICES = ['taskStatus', 'priority', 'noteType'];

/** Those of a stored note and another one of it, in the order of their arrival. */
export function versionsWith(stored: RelayJson, other: RelayJson): readonly NoteVersion[] | undefined {
  if (isSameVersion(stored, other)) return stored.versions;
  return [stored, other].reduce(withVersion, stored.versions ?? []);
}

function withVersion(versions: readonly NoteVersion[], note: RelayJson): readonly NoteVersion[] {
  if (versions.some((known) => isSameVersion(known, note))) return versions;
  const { from, modifyAt } = note;
  const content = noteContentOf(note);
  const before: Partial<NoteContentJson> = wholeVersions(versions).at(-1)?.content ?? {};
  const names = Object.keys({ ...before, ...content }) as (keyof NoteContentJson)[];
  const changed = names.filter((name) => JSON.stringify(before[name]) !== JSON.stringify(content[name]));
  return shortened([...versions, { from, modifyAt, change: Object.fromEntries(changed.map((name) => [name, content[name]])) }]);
}

/** Those that stood for the shortest time go, since others will hardly have made theirs from them. */
function shortened(versions: readonly NoteVersion[]): readonly NoteVersion[] {
  if (versions.length < 2 || (versions.length <= MOST_VERSIONS && JSON.stringify(versions).length <= MOST_LENGTH))
    return versions;
  const times = versions.map(({ modifyAt }) => modifyAt);
  const stoodFor = times.slice(0, -1).map((time) => Math.min(...times.filter((other) => other > time)) - time);
  const shortest = stoodFor.indexOf(Math.min(...stoodFor));
  const [gone, next] = versions.slice(shortest);
  return shortened(versions.toSpliced(shortest, 2, { ...next, change: { ...gone.change, ...next.change } }));
}

/**
 * What becomes of a note when a change of it arrives. Of changes made apart, the author of the newer one joins them: whoever had
 * known it would have given theirs a later time. Nothing when that is another device than this one, or when all is there already.
 */
export function joinedWith(arrived: Sent, note: RelayJson, userId: string): NoteContentJson | undefined {
  const { versions = [] } = note;
  const newer = versions.filter((version) => compareAge(version, arrived) > 0);
  if (newer.toSorted(compareAge)[0]?.from !== userId) return undefined;
  const joined = joinVersions(versions);
  // Of two changes with the same time each device would keep another one.
  return arrived.modifyAt === note.modifyAt || !haveSameParts(joined, noteContentOf(note)) ? joined : undefined;
}

/** What that device made of the note last. */
export function latestContentBy(userId: string, versions: readonly NoteVersion[]): WholeVersion | undefined {
  return wholeVersions(versions).findLast(({ from }) => from === userId);
}

/** Holds every change; of several to the same part the latest. */
function joinVersions(versions: readonly NoteVersion[]): NoteContentJson {
  const readings: Reading[] = [];
  for (const version of wholeVersions(versions)) {
    const known = readings.filter((each) => compareAge(each, version) < 0);
    readings.push(read(version, known));
  }
  const newestFirst = readings.toSorted((a, b) => compareAge(b, a));
  const latest = (name: string) =>
    newestFirst.reduce((best, reading) => (sinceOf(reading, name) > sinceOf(best, name) ? reading : best));
  const names = new Set(readings.flatMap(({ parts }) => [...parts.keys()]));
  const parts = new Map([...names].map((name) => [name, latest(name).parts.get(name)]));

  const fields = [...parts].flatMap(([name, value]) => {
    if (!value) return [];
    return name === DUE ? Object.entries(JSON.parse(value) as object) : [[name, JSON.parse(value) as unknown]];
  });
  const isThere = (list: string) => (entry: string) => parts.get(partName(list, entry)) !== undefined;
  const joined = (list: 'labels' | 'followers') =>
    interleave(newestFirst.map(({ content }) => content[list])).filter(isThere(list));
  const texts = [latest('details'), ...newestFirst].map(({ content }) => linesOf(content.details));
  return {
    ...(Object.fromEntries(fields) as NoteContentJson),
    labels: joined('labels'),
    followers: joined('followers'),
    details: textOfLines(texts, isThere('details')),
  };
}

/** Whether nothing but the order of lists is different. */
function haveSameParts(one: NoteContentJson, other: NoteContentJson): boolean {
  const [a, b] = [partsOf(one), partsOf(other)];
  return a.size === b.size && [...a].every(([name, value]) => b.get(name) === value);
}

/** `known` are the older versions that had come before. Whatever its author knew is among them, since the relay keeps the order. */
function read(version: WholeVersion, known: readonly Reading[]): Reading {
  const parts = partsOf(version.content);
  const own = known.findLast(({ from }) => from === version.from);
  const origin = nearest(parts, own ? known.filter((each) => each === own || compareAge(each, own) > 0) : known);
  if (!origin) return { ...version, parts, since: new Map() };

  const sources = own ? [origin, own] : [origin];
  const timeOf = (name: string) => {
    const latestIn = (readings: readonly Reading[]) => Math.max(...readings.map((each) => sinceOf(each, name)));
    const isSame = (each: Reading) => each.parts.get(name) === parts.get(name);
    if (sources.some(isSame)) return latestIn(sources.filter(isSame));
    const others = known.filter((each) => isSame(each) && sinceOf(each, name) > latestIn(sources));
    return others.length > 0 ? latestIn(others) : version.modifyAt;
  };
  const names = new Set([...parts.keys(), ...origin.since.keys(), ...origin.parts.keys()]);
  return { ...version, parts, since: new Map([...names].map((name) => [name, timeOf(name)])) };
}

/** The version that it was most likely made from. That an edit changes nothing is less likely than that it changes a choice. */
function nearest(parts: ReadonlyMap<string, string>, known: readonly Reading[]): Reading | undefined {
  const distances = known.map((each) => distanceBetween(parts, each.parts) || 1.5);
  return known[distances.indexOf(Math.min(...distances))];
}

function distanceBetween(one: ReadonlyMap<string, string>, other: ReadonlyMap<string, string>): number {
  let distance = 0;
  const add = (name: string) => (distance += CHOICES.includes(name) ? 1 : 3);
  for (const [name, value] of one) if (other.get(name) !== value) add(name);
  for (const name of other.keys()) if (!one.has(name)) add(name);
  return distance;
}

function partsOf({ labels, followers, details, allDay, timestamp, ...fields }: NoteContentJson): Map<string, string> {
  const entries = Object.entries({ ...fields, details, [DUE]: { allDay, timestamp } }).map(
    ([name, value]) => [name, JSON.stringify(value)] as const,
  );
  const lists = Object.entries({ labels, followers, details: [...linesOf(details).keys()] });
  return new Map([...entries, ...lists.flatMap(([list, each]) => each.map((entry) => [partName(list, entry), ''] as const))]);
}

function partName(list: string, entry: string): string {
  return `${list}\n${entry}`;
}

function sinceOf({ since }: Reading, name: string): number {
  return since.get(name) ?? 0;
}

function wholeVersions(versions: readonly NoteVersion[]): WholeVersion[] {
  let content = {} as NoteContentJson;
  return versions.map(({ from, modifyAt, change }) => {
    content = withNoteChange(content, change);
    return { from, modifyAt, content };
  });
}

function isSameVersion(a: Sent, b: Sent): boolean {
  return a.from === b.from && a.modifyAt === b.modifyAt;
}

/** Devices that change a note in the same millisecond agree all the same on which change is the newer one. */
function compareAge(a: Sent, b: Sent): number {
  return a.modifyAt - b.modifyAt || (a.from > b.from ? 1 : a.from < b.from ? -1 : 0);
}

/** How two texts become one, line by line. */
import { type ArrayChange, diffArrays } from 'diff';

/** A line that isn't blank, without what a program writes anew when other lines come or go. */
export interface Line {
  /**
   * All that stands above and before its words: blank lines, indentation, the sign of a list. There, each ">" is as wide as the sign of
   * the item that the line belongs to, and "#" is a number that counts up from 1.
   */
  readonly room: string;
  readonly words: string;
  /** The one that it begins with, if any. */
  readonly number?: number;
}

/** An item of a list. The lines below it may belong to it, or follow it in the same list. */
interface Item {
  readonly indentation: number;
  /** Where its words begin. */
  readonly start: number;
  readonly number: number;
  /** Its list counts up from 1 to here. Other numbers are dates, and stay. */
  readonly isCounted: boolean;
}

/** Blank lines, indentation, and a bullet or a number. "1. 5. 2027" begins with none. */
const BEFORE_WORDS = /^(\s*\n)?( *)[^\S\n]*(?:(?:[-*]|(\d{1,9})\.(?!\s+\d+\.(?!\d)))(?:\s+|$))?/;

/** What a text has in the place of a line that it began with. */
interface Place {
  /** That line, in its own words or in others. */
  line?: Line;
  /** What is new below it. */
  readonly added: Line[];
}

/** Stands above all lines, so that what is new there is below it. */
const TOP: Line = { room: '', words: '' };

/** A comparison takes time by the square of this. Where more lines differ, all count as changed. */
const MOST_DIFFERENT_LINES = 1000;

/**
 * One text of two that began as the same: a line stays when both have kept it, and what either has added is there, below what it was
 * written below. A line that both have changed stands there in both forms.
 */
export function mergeLines(base: string, theirs: string, mine: string): string {
  if (theirs === base) return mine;
  if (mine === base || mine === theirs) return theirs;
  const read = [base, theirs, mine].map(readLines);
  const dates = datesIn(read);
  // "2. May: Ben" is the date that it was before somebody wrote on that line.
  const isDate = ({ room, words }: Line) => room.includes('#') && [...dates].some((date) => words.startsWith(date));
  const withDate = (line: Line) => (isDate(line) ? { ...line, room: line.room.replace('#', `${line.number}`) } : line);
  const texts = read.map((lines) => byName(lines.map(withDate), dates));
  const [before, them, me] = texts;
  const [theirPlaces, myPlaces] = [them, me].map((text) => placesIn(text, before));
  const lines = [TOP, ...before.values()].flatMap((line, index) => {
    const [their, my] = [theirPlaces[index], myPlaces[index]];
    return [...joinedLine(line, their.line, my.line), ...joinedAdditions(their.added, my.added)];
  });

  // A line that no text has twice is the same one wherever it was moved to: it goes when either has taken it out, and stands once.
  const isSingle = (name: string) => before.has(`0 ${name}`) && !texts.some((text) => text.has(`1 ${name}`));
  const isKept = (name: string) => them.has(`0 ${name}`) && me.has(`0 ${name}`);
  const placed = new Set<string>();
  const stays = (name: string) => !isSingle(name) || (isKept(name) && placed.size < placed.add(name).size);
  return textFrom(lines.slice(1).filter((line) => (line.room + line.words).trim() && stays(nameOf(line, dates))));
}

/** What has become of the top and of each line of `before`. */
function placesIn(text: ReadonlyMap<string, Line>, before: ReadonlyMap<string, Line>): Place[] {
  const [old, now] = [before, text].map((lines) => [TOP, ...lines.values()]);
  // Without their order, which changes when one of several equal lines comes or goes.
  const [oldNames, names] = [before, text].map((lines) => ['', ...[...lines.keys()].map((name) => name.replace(/^\d+/, ''))]);
  const places = old.map((): Place => ({ added: [] }));
  let [place, end] = [-1, 0];
  for (const { added, removed, count } of differences(oldNames, names)) {
    if (!added && !removed) place = end - 1;
    if (!added) end += count;
    for (const line of removed ? [] : now.splice(0, count)) {
      // What is new in the room of a line that is gone is that line in other words.
      const isThatLine = !added || (place + 1 < end && old[place + 1].room === line.room);
      if (isThatLine) places[++place].line = line;
      else places[place].added.push(line);
    }
  }
  return places;
}

/** Runs of what is the same in both, and of what has gone and come. */
export function differences(
  old: string[],
  now: string[],
  comparator?: (old: string, now: string) => boolean,
): ArrayChange<string>[] {
  const allChanged = [
    { value: old, added: false, removed: true, count: old.length },
    { value: now, added: true, removed: false, count: now.length },
  ];
  return diffArrays(old, now, { comparator, maxEditLength: MOST_DIFFERENT_LINES }) ?? allChanged;
}

/** Whoever has left the line as it was goes along with the other. */
function joinedLine(before: Line, theirs?: Line, mine?: Line): Line[] {
  const changed = [theirs, mine].filter((line) => line && line.words !== before.words) as Line[];
  if (!theirs || !mine) return changed;
  const room = mine.room === before.room ? theirs.room : mine.room;
  const forms = new Set((changed.length > 0 ? changed : [before]).map(({ words }) => words));
  return [...forms].map((words) => ({ room, words }));
}

/** What both have written below the same line. What belongs to the item or paragraph above goes before what begins another. */
function joinedAdditions(theirs: readonly Line[], mine: readonly Line[]): Line[] {
  const lines: Line[] = [];
  let [their, my] = [0, 0];
  while (their < theirs.length && my < mine.length) {
    const isSame = datedWords(theirs[their]) === datedWords(mine[my]);
    const isTheirs = depthOf(theirs[their]) >= depthOf(mine[my]);
    lines.push(isTheirs ? theirs[their] : mine[my]);
    if (isTheirs || isSame) their++;
    if (!isTheirs || isSame) my++;
  }
  return [...lines, ...theirs.slice(their), ...mine.slice(my)];
}

/** A date stands furthest out: whatever is written below the one before it goes first. */
function depthOf({ room }: Line): number {
  const isDate = /\d/.test(room);
  return room.split('>').length - (isDate ? 0.75 : room.includes('\n') ? 0.5 : 0);
}

/** The lines by name and order: "0 Milk" is the first "Milk", and "1 Milk" the next. Notes are stored and sent with marks of these. */
export function linesOf(text: string): Map<string, Line> {
  const lines = readLines(text);
  const known = new Set<string>();
  const repeated = lines.map(({ words }) => words).filter((words) => known.size === known.add(words).size);
  return byName(lines, new Set(repeated));
}

function byName(lines: readonly Line[], dated: ReadonlySet<string>): Map<string, Line> {
  const counts = new Map<string, number>();
  const count = (name: string) => counts.set(name, (counts.get(name) ?? 0) + 1).get(name)! - 1;
  return new Map(lines.map((line) => [`${count(nameOf(line, dated))} ${nameOf(line, dated)}`, line]));
}

/** A line is known by its words. Where these are `dated`, so is its number, as in "3. May" and "17. May". */
function nameOf(line: Line, dated: ReadonlySet<string>): string {
  return dated.has(line.words) ? datedWords(line) : line.words;
}

/**
 * The words that stand beside several dates. "2. May" looks like the step after "1. May" until a name stands between them, so what is a
 * date in one of the texts is one in all. "4. Rest" after "3. Row" stays a step.
 */
function datesIn(texts: readonly (readonly Line[])[]): Set<string> {
  const dates = new Set<string>();
  for (const text of texts) {
    const known = new Set<string>();
    const above: Line[] = [];
    for (const line of text) {
      const { room, words, number } = line;
      if (!number) continue;
      const level = room.lastIndexOf('>') + 1;
      const isStep = above[level]?.number === number - 1 && above[level].words !== words;
      if (/\d/.test(room) && known.has(words) && !isStep) dates.add(words);
      known.add(words);
      above[level] = line;
    }
  }
  return dates;
}

function readLines(text: string): Line[] {
  const outline = new Outline();
  return text ? text.split(/\n(?<=\S.*\n)/).map((line) => outline.read(line)) : [];
}

function datedWords({ room, words }: Line): string {
  return (/\d+\./.exec(room)?.[0] ?? '') + words;
}

/** What `text` says and `before` doesn't. */
export function newLines(text: string, before: string): string {
  const known = linesOf(before);
  return textFrom([...linesOf(text)].filter(([name]) => !known.has(name)).map(([, line]) => line)).trim();
}

export function textFrom(lines: readonly Line[]): string {
  const outline = new Outline();
  return lines.map((line) => outline.write(line)).join('\n');
}

/** Follows the lists of a text from line to line. */
class Outline {
  private items: Item[] = [];

  read(line: string): Line {
    const [{ length }, above = '', { length: indentation }, digits] = BEFORE_WORDS.exec(line)!;
    const [room, words] = [line.slice(above.length, length), line.slice(length)];
    const owners = this.items.filter(({ start }) => start <= indentation);
    const previous = this.previous(above, indentation);
    const isCounted = !digits || (previous?.isCounted !== false && digits === `${(previous?.number ?? 0) + 1}`);
    const item = { indentation, start: room.length, number: Number(digits ?? 0), isCounted };
    this.items = /\S/.test(room) ? [...owners, item] : owners;
    const sign = room.slice(owners.at(-1)?.start ?? 0);
    return {
      room: above + '>'.repeat(owners.length) + (isCounted ? sign.replace(/\d+/, '#') : sign),
      words,
      number: item.number,
    };
  }

  write({ room, words }: Line): string {
    const owned = room.replace(/>+/, ({ length }) => ' '.repeat(this.items.slice(0, length).at(-1)?.start ?? 0));
    const [, above = '', { length: indentation }] = BEFORE_WORDS.exec(owned)!;
    const line = owned.replace('#', () => `${(this.previous(above, indentation)?.number ?? 0) + 1}`) + words;
    this.read(line);
    return line;
  }

  /** The item before this one in the same list, which ends at a blank line. */
  private previous(above: string, indentation: number): Item | undefined {
    return above ? undefined : this.items.find((item) => item.indentation === indentation);
  }
}

/** All that is in any of the lists, once. What only a later one has follows what it follows there. */
export function interleave(lists: readonly (readonly string[])[]): string[] {
  const next = new Map<string | undefined, string | undefined>();
  for (const list of lists) {
    let previous: string | undefined;
    for (const entry of list) {
      if (!next.has(entry)) next.set(entry, next.get(previous)).set(previous, entry);
      previous = entry;
    }
  }
  const all: string[] = [];
  for (let entry = next.get(undefined); entry !== undefined; entry = next.get(entry)) all.push(entry);
  return all;
}

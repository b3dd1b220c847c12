/** How two texts become one, line by line. */

/** A line that isn't blank, without what a program writes anew when other lines come or go. */
export interface Line {
  /**
   * All that stands above and before its words: blank lines, indentation, the sign of a list. There, each ">" is as wide as the sign of
   * the item that the line belongs to, and "#" is a number that counts up from 1.
   */
  readonly room: string;
  readonly words: string;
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

/**
 * One text of two that began as the same: a line stays when both have kept it, and what either has added is there. A line that both
 * have changed stands there in both forms.
 */
export function mergeLines(base: string, theirs: string, mine: string): string {
  if (theirs === base) return mine;
  if (mine === base) return theirs;
  const [before, them, me] = [base, theirs, mine].map(linesOf);
  const stays = (name: string) => !before.has(name) || (them.has(name) && me.has(name));
  const names = interleave([me, them].map((text) => [...text.keys()])).filter(stays);
  const isTheirs = (name: string) => me.get(name)?.room === before.get(name)?.room;
  return textFrom(names.map((name) => (isTheirs(name) ? them : me).get(name)!));
}

/** The lines by name. Equal ones are told apart by their dates, as in "3. May" and "17. May", or else by their order. */
export function linesOf(text: string): Map<string, Line> {
  if (!text) return new Map();
  const outline = new Outline();
  const lines = text.split(/\n(?<=\S.*\n)/).map((line) => outline.read(line));
  const counts = new Map<string, number>();
  const count = (name: string) => counts.set(name, (counts.get(name) ?? 0) + 1).get(name)! - 1;
  for (const { words } of lines) count(words);
  return new Map(
    lines.map((line) => {
      const date = counts.get(line.words)! > 1 ? (/\d+\./.exec(line.room)?.[0] ?? '') : '';
      return [`${count(`${date}\n${line.words}`)} ${date}${line.words}`, line];
    }),
  );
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
    return { room: above + '>'.repeat(owners.length) + (isCounted ? sign.replace(/\d+/, '#') : sign), words };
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

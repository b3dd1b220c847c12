/** How two texts become one, line by line. */

/**
 * One text of two that began as the same: a line stays when both have kept it, and what either has added is there. A line that both
 * have changed stands there in both forms.
 */
export function mergeLines(base: string, theirs: string, mine: string): string {
  if (theirs === base) return mine;
  if (mine === base) return theirs;
  const [before, them, me] = [base, theirs, mine].map(linesOf);
  const stays = (name: string) => !before.has(name) || (them.has(name) && me.has(name));
  return textOfLines([me, them], stays);
}

/** The lines by name: equal ones are told apart by their number. Blank lines belong to the line below them. */
export function linesOf(text: string): Map<string, string> {
  if (!text) return new Map();
  const counts = new Map<string, number>();
  return new Map(
    text.split(/(?<=[^\n])\n/).map((line) => {
      const words = line.trimStart();
      const count = counts.get(words) ?? 0;
      counts.set(words, count + 1);
      return [`${count} ${words}`, line];
    }),
  );
}

/** The lines that pass, as the first text has them, in whose order the others are fitted in. */
export function textOfLines(texts: readonly Map<string, string>[], stays: (name: string) => boolean): string {
  const lines = new Map(texts.toReversed().flatMap((text) => [...text]));
  return interleave(texts.map((text) => [...text.keys()]))
    .filter(stays)
    .map((name) => lines.get(name))
    .join('\n');
}

/** All that is in any of the lists, once. What only a later one has follows what it follows there. */
export function interleave(lists: readonly (readonly string[])[]): string[] {
  const all: string[] = [];
  for (const list of lists) {
    let place = -1;
    for (const entry of list) {
      const found = all.indexOf(entry);
      if (found < 0) all.splice(++place, 0, entry);
      else place = found;
    }
  }
  return all;
}

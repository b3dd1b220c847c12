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
  const names = interleave([me, them].map((text) => [...text.keys()])).filter(stays);
  return names.map((name) => me.get(name) ?? them.get(name)).join('\n');
}

/** The lines by name: equal ones are told apart by their number. Blank lines belong to the line below them. */
export function linesOf(text: string): Map<string, string> {
  if (!text) return new Map();
  const counts = new Map<string, number>();
  return new Map(
    text.split(/\n(?<=\S.*\n)/).map((line) => {
      const words = line.trimStart();
      const count = counts.get(words) ?? 0;
      counts.set(words, count + 1);
      return [`${count} ${words}`, line];
    }),
  );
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

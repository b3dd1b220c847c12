/**
 * One text of two that began as the same: a line stays when both have kept it, and what either has added is there. A line that both
 * have changed stands there in both forms.
 */
export function mergeLines(base: string, theirs: string, mine: string): string {
  const lines = base.split('\n');
  const [them, me] = [theirs, mine].map((text) => changesTo(lines, text.split('\n')));
  return [...lines, null]
    .flatMap((line, index) => {
      const [first, second] = [them.added[index], me.added[index]];
      const added = first.join('\n') === second.join('\n') ? first : [...first, ...second];
      return line !== null && them.kept[index] && me.kept[index] ? [...added, line] : added;
    })
    .join('\n');
}

interface Changes {
  kept: boolean[];
  /** Before each line of the base, and after its last. */
  added: string[][];
}

function changesTo(base: string[], text: string[]): Changes {
  const common = commonLines(base, text);
  const changes: Changes = { kept: [], added: [[]] };
  for (let [at, from] = [0, 0]; at < text.length || from < base.length;) {
    const isKept = at < text.length && from < base.length && text[at] === base[from];
    if (!isKept && at < text.length && (from === base.length || common[from][at + 1] >= common[from + 1][at])) {
      changes.added[from].push(text[at++]);
      continue;
    }
    changes.kept.push(isKept);
    changes.added.push([]);
    from++;
    if (isKept) at++;
  }
  return changes;
}

/** How many lines the rests of two texts have in common, in order, for each place where the rests may begin. */
function commonLines(one: string[], other: string[]): number[][] {
  const counts = Array.from({ length: one.length + 1 }, () => Array<number>(other.length + 1).fill(0));
  for (let i = one.length - 1; i >= 0; i--) {
    for (let j = other.length - 1; j >= 0; j--) {
      counts[i][j] = one[i] === other[j] ? counts[i + 1][j + 1] + 1 : Math.max(counts[i + 1][j], counts[i][j + 1]);
    }
  }
  return counts;
}

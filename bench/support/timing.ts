/** Stopwatches that work in Node and in a page alike. All answer milliseconds. */

type Work = () => Promise<unknown>;

export async function timed(work: Work): Promise<number> {
  const start = performance.now();
  await work();
  return performance.now() - start;
}

/** The medians of both, taken in turns, so that whatever else the machine does weighs on them alike. */
export async function sideBySide(rounds: number, ours: Work, bare: Work): Promise<{ cost: number; bare: number }> {
  const [costs, bareCosts]: number[][] = [[], []];
  for (let round = 0; round < rounds; round++) {
    costs.push(await timed(ours));
    bareCosts.push(await timed(bare));
  }
  return { cost: median(costs), bare: median(bareCosts) };
}

export function median(values: number[]): number {
  return values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)];
}

/** The longest time for which this thread ran no timer while the work was under way. */
export async function longestHold(work: Work): Promise<number> {
  // What earlier measurements left behind is not this work's to pay for.
  (globalThis as { gc?: () => void }).gc?.();
  let longest = 0;
  let last = performance.now();
  const beat = () => {
    longest = Math.max(longest, performance.now() - last);
    last = performance.now();
  };
  const timer = setInterval(beat, 1);
  await work().finally(() => clearInterval(timer));
  beat();
  return longest;
}

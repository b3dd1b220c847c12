/**
 * How a measurement reports. Each subject is one `bench/<subject>.bench.ts` whose tests measure and call `report`;
 * `npm run bench` runs them all, `npm run bench -- <subject>` one.
 */

export interface Figure {
  name: string;
  /** Milliseconds. */
  cost: number;
  /** What the same work cost in the same run with nothing of ours around it. On a busy machine, judge by the ratio. */
  bare?: number;
  goals?: Goal[];
}

export interface Goal {
  /** Where the limit comes from, such as "bare + 2 ms". */
  rule?: string;
  atMost: number;
}

/** Prints the figures as a table. A missed goal fails the test, which goes on to its end all the same. */
export function report(title: string, figures: Figure[]): void {
  const rows = figures.map(({ name, cost, bare, goals = [] }) => [
    name,
    milliseconds(cost),
    bare === undefined ? '' : milliseconds(bare),
    bare ? `${(cost / bare).toFixed(2)}×` : '',
    goals.map((goal) => describeGoal(goal, cost)).join('; '),
  ]);
  process.stdout.write(`\n${asTable([[title, 'cost', 'bare', 'ratio', 'goal'], ...rows])}\n`);
  for (const { name, cost, goals = [] } of figures) {
    for (const { atMost } of goals) expect.soft(cost, `${title}: ${name}`).toBeLessThanOrEqual(atMost);
  }
}

function milliseconds(value: number): string {
  return `${value.toFixed(value < 10 ? 2 : 0)} ms`;
}

function describeGoal({ rule, atMost }: Goal, cost: number): string {
  return `${cost <= atMost ? 'met' : 'MISSED'}: ≤ ${milliseconds(atMost)}${rule ? ` (${rule})` : ''}`;
}

/** Words to the left, numbers to the right. */
function asTable(rows: string[][]): string {
  const widths = rows[0].map((_, column) => Math.max(...rows.map((row) => row[column].length)));
  const pad = (cell: string, column: number) =>
    column === 0 || column === widths.length - 1 ? cell.padEnd(widths[column]) : cell.padStart(widths[column]);
  return rows.map((row) => row.map(pad).join('   ').trimEnd()).join('\n');
}

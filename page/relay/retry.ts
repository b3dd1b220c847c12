import { isDiskFull } from '@db/db-errors';
import { KeyedQueue } from './keyed-queue';

const FIRST_PAUSE_MS = 1000;
const LONGEST_PAUSE_MS = 30_000;

/**
 * For many questions to one server, which fail together: they are repeated one by one, with a pause after each failure and none
 * after an answer. What always fails goes to the end of the line each time.
 */
export class RetryLine {
  private readonly turns = new KeyedQueue();
  private pauseMs = FIRST_PAUSE_MS;

  /** Settles as the attempt does, which must not wait for another one in the line. */
  run<Result>(attempt: () => Promise<Result>): Promise<Result> {
    return this.turns.run('', async () => {
      await new Promise((resolve) => setTimeout(resolve, partlyByChance(this.pauseMs)));
      this.pauseMs = Math.min(2 * this.pauseMs || FIRST_PAUSE_MS, LONGEST_PAUSE_MS);
      const answer = await attempt();
      this.pauseMs = 0;
      return answer;
    });
  }
}

/** Repeats what fails, less and less often, until it succeeds. `onFailure` hears of each failure, and gives up by throwing. */
export async function retry<Result>(
  attempt: () => Promise<Result>,
  onFailure: (error: unknown) => void,
  line = new RetryLine(),
): Promise<Result> {
  for (let next = attempt; ; next = () => line.run(attempt)) {
    try {
      return await next();
    } catch (error) {
      onFailure(error);
    }
  }
}

/** Repeats what fails on a full disk, of which `waits` hears. */
export function untilThereIsRoom<Result>(attempt: () => Promise<Result>, waits: () => unknown): Promise<Result> {
  return retry(attempt, (error) => {
    if (!isDiskFull(error)) throw error;
    waits();
  });
}

/** The same, but resolves after the first try: what comes next waits for no more than that. */
export function insist(attempt: () => Promise<unknown>, onFailure: (error: unknown) => void, line?: RetryLine): Promise<void> {
  return new Promise((resolve) => {
    const noteFailure = (error: unknown) => {
      resolve();
      onFailure(error);
    };
    void retry(attempt, noteFailure, line).then(() => resolve());
  });
}

/** No longer than that. All computers lose a server at the same moment, and must not come back to it together. */
export function partlyByChance(pauseMs: number): number {
  return pauseMs * (0.5 + Math.random() / 2);
}

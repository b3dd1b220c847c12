const FIRST_PAUSE_MS = 1000;
const LONGEST_PAUSE_MS = 30_000;

/** Repeats what fails, less and less often, until it succeeds. `onFailure` hears of each failure, and gives up by throwing. */
export async function retry<Result>(attempt: () => Promise<Result>, onFailure: (error: unknown) => void): Promise<Result> {
  for (let pauseMs = FIRST_PAUSE_MS; ; pauseMs = Math.min(2 * pauseMs, LONGEST_PAUSE_MS)) {
    try {
      return await attempt();
    } catch (error) {
      onFailure(error);
    }
    await new Promise((resolve) => setTimeout(resolve, pauseMs));
  }
}

/** The same, but resolves after the first try: what comes next waits for no more than that. */
export function insist(attempt: () => Promise<unknown>, onFailure: (error: unknown) => void): Promise<void> {
  return new Promise((resolve) => {
    const noteFailure = (error: unknown) => {
      resolve();
      onFailure(error);
    };
    void retry(attempt, noteFailure).then(() => resolve());
  });
}

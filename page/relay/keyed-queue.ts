/** Runs the jobs of one key one after another, and those of different keys side by side. */
export class KeyedQueue {
  private readonly tails = new Map<string, Promise<void>>();
  private readonly waiting = new Map<string, Promise<unknown>>();

  /** Settles as the job does; a job that fails does not hold up the next. */
  run<Result>(key: string, job: () => Result | Promise<Result>): Promise<Result> {
    const result = this.idle(key).then(job);
    const release = () => {
      if (this.tails.get(key) === tail) this.tails.delete(key);
    };
    const tail = result.then(release, release);
    this.tails.set(key, tail);
    return result;
  }

  /** For a job that always takes the latest state: however often it is asked for while it runs, it runs once more. */
  refresh<Result>(key: string, job: () => Promise<Result>): Promise<Result> {
    const begin = () => {
      this.waiting.delete(key);
      return job();
    };
    const refreshing = (this.waiting.get(key) as Promise<Result> | undefined) ?? this.run(key, begin);
    this.waiting.set(key, refreshing);
    return refreshing;
  }

  isBusy(key: string): boolean {
    return this.tails.has(key);
  }

  /** Resolves once the jobs queued so far under the key have settled. */
  idle(key: string): Promise<void> {
    return this.tails.get(key) ?? Promise.resolve();
  }
}

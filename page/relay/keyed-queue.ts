/** Runs the jobs of one key one after another, and those of different keys side by side. */
export class KeyedQueue {
  private readonly tails = new Map<string, Promise<void>>();
  private readonly waiting = new Map<string, Promise<void>>();

  /** Settles as the job does; a job that fails does not hold up the next. */
  run<Result>(key: string, job: () => Promise<Result>): Promise<Result> {
    const result = this.idle(key).then(job);
    const release = () => {
      if (this.tails.get(key) === tail) this.tails.delete(key);
    };
    const tail = result.then(release, release);
    this.tails.set(key, tail);
    return result;
  }

  /** For a job that always takes the latest state: however often it is asked for while it runs, it runs once more. */
  refresh(key: string, job: () => Promise<void>): Promise<void> {
    const begin = () => {
      this.waiting.delete(key);
      return job();
    };
    const refreshing = this.waiting.get(key) ?? this.run(key, begin);
    this.waiting.set(key, refreshing);
    return refreshing;
  }

  /** Resolves once the jobs queued so far under the key have settled. */
  idle(key: string): Promise<void> {
    return this.tails.get(key) ?? Promise.resolve();
  }
}

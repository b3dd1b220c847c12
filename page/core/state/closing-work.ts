import { Injectable } from '@angular/core';

/** How long a quit waits for others, who may be out of reach. */
const PATIENCE_MS = 500;

/** Work that a quit waits for. */
@Injectable({ providedIn: 'root' })
export class ClosingWork {
  private readonly storing = new Set<Promise<unknown>>();
  private readonly leaving = new Set<Promise<unknown>>();

  /** For what is to be stored: a large file takes its time. Settles as `work` does. */
  hold<Result>(work: Promise<Result>): Promise<Result> {
    return holdIn(this.storing, work);
  }

  /** For what needs the relay or the back end. */
  holdBriefly<Result>(work: Promise<Result>): Promise<Result> {
    return holdIn(this.leaving, work);
  }

  /** Also of what these have begun, and of what others still hand over in the same turn. Never rejects. */
  async done(): Promise<void> {
    let isLate = false;
    const patience = new Promise((resolve) => setTimeout(resolve, PATIENCE_MS)).then(() => (isLate = true));
    do await Promise.all([Promise.allSettled(this.storing), Promise.race([Promise.allSettled(this.leaving), patience])]);
    while (this.storing.size > 0 || (this.leaving.size > 0 && !isLate));
  }
}

function holdIn<Result>(works: Set<Promise<unknown>>, work: Promise<Result>): Promise<Result> {
  works.add(work);
  return work.finally(() => works.delete(work));
}

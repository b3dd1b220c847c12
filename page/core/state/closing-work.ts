import { Injectable } from '@angular/core';

/** Work that a quit waits for, in the short time that the shell grants. */
@Injectable({ providedIn: 'root' })
export class ClosingWork {
  private readonly underWay = new Set<Promise<unknown>>();

  /** Settles as `work` does. */
  hold<Result>(work: Promise<Result>): Promise<Result> {
    this.underWay.add(work);
    return work.finally(() => this.underWay.delete(work));
  }

  /** Also of what these have begun, and of what others still hand over in the same turn. Never rejects. */
  async done(): Promise<void> {
    do await Promise.allSettled(this.underWay);
    while (this.underWay.size > 0);
  }
}

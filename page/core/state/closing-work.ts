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

  /** Also of what these have begun. Never rejects. */
  async done(): Promise<void> {
    while (this.underWay.size > 0) await Promise.allSettled(this.underWay);
  }
}

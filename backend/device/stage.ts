import { setMaxListeners } from 'node:events';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Deployment } from '@core/records';
import type { Store, Table } from '../store';

/** What all scripted devices share: the addresses, a place for their state, the sequence counter, and their end. */
export class Stage {
  private readonly counters: Table<number>;
  private readonly ending = new AbortController();

  constructor(
    readonly deployment: Deployment,
    readonly store: Store,
  ) {
    this.counters = store.table('stage');
    setMaxListeners(0, this.ending.signal);
  }

  /** One counter for all, so that whatever any of them writes sorts below all that any of them has seen. */
  get sequenceId(): number {
    return this.counters.get('sequence') ?? 0;
  }

  nextSequenceId(): number {
    return this.counters.set('sequence', this.sequenceId + 1);
  }

  raiseSequenceId(seen: number): void {
    if (Number.isSafeInteger(seen) && seen > this.sequenceId) this.counters.set('sequence', seen);
  }

  /** Rejects when the back end stops, which ends the script that was waiting. */
  pause(milliseconds: number): Promise<void> {
    return sleep(milliseconds, undefined, { signal: this.ending.signal });
  }

  /** Lets a script run without anybody waiting for it. Never rejects. */
  async play(script: Promise<unknown>): Promise<void> {
    try {
      await script;
    } catch (error) {
      if (!this.ending.signal.aborted) console.error('A scripted device failed:', error);
    }
  }

  end(): void {
    this.ending.abort();
  }
}

import { Injectable } from '@angular/core';

/** Leaves the page time to draw a frame, even when one more job runs over. */
const SLICE_MS = 8;

/** Runs short computations in the order given, and lets the page breathe whenever they have taken a slice of its time. */
@Injectable({ providedIn: 'root' })
export class TimeSlices {
  private tail: Promise<unknown> = Promise.resolve();
  private spentMs = 0;

  run<Result>(compute: () => Result): Promise<Result> {
    const result = this.tail.then(async () => {
      if (this.spentMs > SLICE_MS) {
        await nextTask();
        this.spentMs = 0;
      }
      const start = performance.now();
      try {
        return await compute();
      } finally {
        this.spentMs += performance.now() - start;
      }
    });
    this.tail = result.catch(() => undefined);
    return result;
  }
}

/** A message and no timer, since timers are slowed down in a hidden window. */
function nextTask(): Promise<void> {
  const { port1, port2 } = new MessageChannel();
  return new Promise((resolve) => {
    port1.onmessage = () => {
      port1.close();
      resolve();
    };
    port2.postMessage(null);
  });
}

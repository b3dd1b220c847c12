import { DestroyRef, inject, signal } from '@angular/core';

/** Counts seconds down to 0. It ends with the view in whose construction it was made. */
export class Countdown {
  private readonly left = signal(0);
  private timer?: ReturnType<typeof setInterval>;

  readonly secondsLeft = this.left.asReadonly();

  constructor(private readonly onEnd?: () => void) {
    inject(DestroyRef).onDestroy(() => clearInterval(this.timer));
  }

  /** The first second goes at once: started with 60 it shows 59. */
  restart(seconds: number): void {
    clearInterval(this.timer);
    this.left.set(seconds);
    this.timer = setInterval(() => this.tick(), 1000);
    this.tick();
  }

  private tick(): void {
    this.left.update((seconds) => seconds - 1);
    if (this.left() > 0) return;
    clearInterval(this.timer);
    this.onEnd?.();
  }
}

import { DestroyRef, inject, Injectable } from '@angular/core';

/** Counts the open panels that are no dialogs. While there is one, Escape is meant for it. */
@Injectable({ providedIn: 'root' })
export class ExtraOverlayRegistry {
  private count = 0;

  /** For as long as the caller lives. Call it where `inject` works. */
  register(): void {
    this.count++;
    inject(DestroyRef).onDestroy(() => this.count--);
  }

  hasActiveEntries(): boolean {
    return this.count > 0;
  }
}

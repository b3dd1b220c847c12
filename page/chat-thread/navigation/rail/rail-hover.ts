import { DestroyRef, inject, Injectable, signal } from '@angular/core';

const SHOW_MS = { first: 1000, other: 160, same: 80 };
const HIDE_MS = 220;

export interface HoveredTile {
  messageId: string;
  anchor: HTMLElement;
}

/** When a tile's preview shows. The first one waits until it is plainly wanted; from then on they come quickly. */
@Injectable()
export class RailHover {
  private timer?: ReturnType<typeof setTimeout>;
  /** The tile that was pointed at last, until it has been left for a moment. */
  private heldId: string | null = null;
  private isPrimed = false;

  readonly previewed = signal<HoveredTile | null>(null);

  constructor() {
    inject(DestroyRef).onDestroy(() => this.hold());
  }

  scheduleShow(tile: HoveredTile): void {
    const delayMs = this.delayFor(tile);
    this.heldId = tile.messageId;
    this.after(delayMs, () => {
      this.isPrimed = true;
      if (this.previewed()?.anchor !== tile.anchor) this.previewed.set(tile);
    });
  }

  scheduleHide(): void {
    this.after(HIDE_MS, () => this.reset());
  }

  /** The pointer is on the preview itself. */
  hold(): void {
    clearTimeout(this.timer);
  }

  reset(): void {
    this.hold();
    this.heldId = null;
    this.previewed.set(null);
  }

  private delayFor({ messageId }: HoveredTile): number {
    if (this.previewed()) return 0;
    if (!this.isPrimed) return SHOW_MS.first;
    return messageId === this.heldId ? SHOW_MS.same : SHOW_MS.other;
  }

  private after(delayMs: number, run: () => void): void {
    this.hold();
    this.timer = setTimeout(run, delayMs);
  }
}

import { DestroyRef, inject, Injectable, signal } from '@angular/core';

const TRANSIENT_HIGHLIGHT_MS = 2400;

/** A message, or the date above it. */
export interface MessageSelection {
  messageId: string;
  isDate: boolean;
}

/** Which row of a column stands out: the one that a jump or a menu points at, and the one that the arrow keys start from. */
@Injectable()
export class MessageHighlights {
  /** `pulse` differs with every jump, so that a second one to the same message plays again. */
  readonly highlighted = signal<{ messageId: string; pulse: number | null } | null>(null);
  /** `isMarked` once the keys have moved it: a click only sets where they start. */
  readonly selection = signal<(MessageSelection & { isMarked: boolean }) | null>(null);

  private pulses = 0;
  private removalTimer?: ReturnType<typeof setTimeout>;

  constructor() {
    inject(DestroyRef).onDestroy(() => clearTimeout(this.removalTimer));
  }

  /** One at a time. A highlight that doesn't persist pulses and ends by itself. */
  highlightMessage(messageId: string, { persist = true, durationMs = TRANSIENT_HIGHLIGHT_MS } = {}): void {
    clearTimeout(this.removalTimer);
    this.highlighted.set({ messageId, pulse: persist ? null : ++this.pulses });
    if (!persist) this.removalTimer = setTimeout(() => this.highlighted.set(null), durationMs);
  }

  removeHighlightFromMessage(messageId: string): void {
    if (this.highlighted()?.messageId === messageId) this.highlighted.set(null);
  }

  reset(): void {
    clearTimeout(this.removalTimer);
    this.highlighted.set(null);
    this.selection.set(null);
  }
}

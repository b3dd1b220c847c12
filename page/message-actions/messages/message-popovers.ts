import { DestroyRef, inject, Injectable } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { MessageHighlights, MessageWindow } from '@chat-thread/core';
import type { RelayJson } from '@core/records';
import { Overlays } from '@ui/overlays';

/** Ties a popover to its message: the message stands out while it is open, and it closes when the message goes. */
@Injectable()
export class MessagePopovers {
  private readonly highlights = inject(MessageHighlights);
  private readonly overlays = inject(Overlays);

  private subjectId: string | null = null;

  constructor() {
    inject(MessageWindow)
      .removed$.pipe(takeUntilDestroyed())
      .subscribe((messageId) => {
        if (messageId === this.subjectId) this.reset();
      });
    inject(DestroyRef).onDestroy(() => this.reset());
  }

  /** `choice` settles when the popover has closed. */
  async about<Choice>({ messageId }: RelayJson, choice: Promise<Choice>): Promise<Choice> {
    this.subjectId = messageId;
    this.highlights.highlightMessage(messageId);
    try {
      return await choice;
    } finally {
      this.subjectId = null;
      this.highlights.removeHighlightFromMessage(messageId);
    }
  }

  /** Closes what is open without a choice. */
  reset(): void {
    if (this.subjectId) this.overlays.closePopovers();
  }
}

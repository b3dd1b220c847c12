import { computed, DestroyRef, effect, inject, Injectable, untracked } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { ChatThreadState, MessageHighlights, MessageWindow } from '@chat-thread/core';
import type { RelayJson } from '@core/records';
import { Overlays } from '@ui/overlays';

/** Ties a popover to its message: the message stands out while it is open, and it closes when the message goes or the user's rights change. */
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
    const { facts } = inject(ChatThreadState);
    const rights = computed(() => [facts().isCutOff, facts().isRestrictedGroup].join());
    effect(() => {
      rights();
      untracked(() => this.reset());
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

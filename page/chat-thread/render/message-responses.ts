import { inject, Injectable, signal } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { LoggerService } from '@core/logging/logger.service';
import type { RelayJson } from '@core/records';
import { MessageReactionService, type ReactionSummary } from '@relay/reactions/message-reaction.service';
import { MessageThreadService } from '@relay/threads/message-thread.service';
import { merge } from 'rxjs';
import { MessageWindow } from '../core';

/** The reactions to the messages on screen, and how many replies each has. What a bubble asks here is tracked as a signal. */
@Injectable()
export class MessageResponses {
  private readonly window = inject(MessageWindow);
  private readonly reactionService = inject(MessageReactionService);
  private readonly threadService = inject(MessageThreadService);
  private readonly loggerService = inject(LoggerService);

  private readonly revision = signal(0);

  constructor() {
    this.window.entered$.pipe(takeUntilDestroyed()).subscribe((messages) => {
      this.load(messages).catch((error) => this.loggerService.error('ChatThread: reading reactions and replies failed', error));
    });
    merge(this.reactionService.reactionsUpdated$, this.threadService.threadsUpdated$)
      .pipe(takeUntilDestroyed())
      .subscribe((messageIds) => {
        if (messageIds.some((id) => this.window.findLoadedMessageById(id))) this.revision.update((count) => count + 1);
      });
  }

  reactionsTo(messageId: string): ReactionSummary {
    this.revision();
    return this.reactionService.getReactionFromState(messageId);
  }

  replyCountOf(messageId: string): number {
    this.revision();
    return this.threadService.getThreadFromState(messageId).size;
  }

  hasAttachments(messageId: string): boolean {
    return this.threadService.getAttachmentsFromState(messageId).length > 0;
  }

  private async load(messages: RelayJson[]): Promise<void> {
    await Promise.all([
      this.reactionService.processMessageReactionSummaryBulk(messages),
      this.threadService.getThreadCountOfGivenMessages(messages),
    ]);
  }
}

import { inject, Injectable } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { LoggerService } from '@core/logging/logger.service';
import { generateMessageSortingId } from '@core/records';
import { MessageJumps, type PendingFetchAndScrollRequest } from '@core/state/message-jumps';
import { DbOperationService } from '@db/db-operation.service';
import { Toasts } from '@ui/overlays';
import { ChatThreadState, ColumnScroll, getMessageThreadId } from '../../core';
import { MessageJump } from '../message-jump';

/** Serves the page's requests to show a message, as far as they are this column's. */
@Injectable()
export class FetchAndScroll {
  private readonly state = inject(ChatThreadState);
  private readonly scroll = inject(ColumnScroll);
  private readonly jump = inject(MessageJump);
  private readonly jumps = inject(MessageJumps);
  private readonly messageTable = inject(DbOperationService).messageTable;
  private readonly toasts = inject(Toasts);
  private readonly loggerService = inject(LoggerService);

  constructor() {
    // A column that is still opening asks for the waiting requests itself.
    this.jumps.fetchAndScrollToMessageInConvo$.pipe(takeUntilDestroyed()).subscribe(() => {
      if (this.state.initialMsgLoadCompleted()) void this.serveWaiting();
    });
  }

  /** Of several requests the last one counts. True when the column now shows its message. */
  async serveWaiting(): Promise<boolean> {
    const request = this.jumps.consumeFetchAndScrollRequests((waiting) => this.canHandle(waiting)).at(-1);
    return !!request && this.show(request.message.messageId);
  }

  /**
   * Brings a message of this column into view. The phone may take its time, so the column is neither enabled nor uncovered by it:
   * the press that asks for the message has done so. In a thread, a failure is told to the person.
   */
  async show(messageId: string, isCurrent = this.scroll.claimPlace()): Promise<boolean> {
    try {
      if (this.state.isConversationColumn()) await this.repairRootThreadMessageSortingIdInDb(messageId);
      if (await this.jump.scrollToMessage(messageId, isCurrent)) return true;
      this.loggerService.warn('ChatThread: dropping fetchAndScroll request', messageId);
      const isMissed = this.state.isThreadContextActive() && !(await this.messageTable.getById(messageId));
      if (isMissed && isCurrent()) this.toasts.presentToast('Message not found');
    } catch (error) {
      this.loggerService.error('ChatThread: fetchAndScroll handler error', error);
    }
    return false;
  }

  private canHandle({ message, isForViewer }: PendingFetchAndScrollRequest): boolean {
    return getMessageThreadId(message) === this.state.getThreadId() && isForViewer === (this.state.threadShell() === 'modal');
  }

  /** Older rows of thread roots lie under their own id, where no page of their conversation finds them. */
  private async repairRootThreadMessageSortingIdInDb(messageId: string): Promise<void> {
    const row = await this.messageTable.getById(messageId);
    if (row?.threadId !== messageId || !row.orderId) return;
    const sortingId = generateMessageSortingId(row);
    if (sortingId !== row.sortingId) await this.messageTable.updateFieldsInMessageDB({ messageId, sortingId });
  }
}

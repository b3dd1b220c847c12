import { Injectable, inject, signal } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { ChatThreadInfoList, ColumnType } from '@core/columns';
import type { Conversation } from '@core/conversations/conversation';
import { DataShareService } from '@core/state/data-share.service';
import { ThreadViews } from '@core/state/thread-views';

/** Turns what the person and the other parts of the page ask for into changes of the columns. */
@Injectable()
export class PageColumns {
  private readonly columns = inject(ChatThreadInfoList);
  private readonly dataShareService = inject(DataShareService);
  private readonly threadViews = inject(ThreadViews);
  private readonly isNoticeShown = signal(false);

  /** The request to update the phone's app stands in the chat area, until a column opens or the layout changes. */
  readonly showMobileAppVersion = this.isNoticeShown.asReadonly();

  constructor() {
    this.dataShareService.sendMessageRequested$
      .pipe(takeUntilDestroyed())
      .subscribe(({ conversation, currentConversationId }) => this.onSendMessage(conversation, currentConversationId));
    this.columns.onChatThreadListChange.pipe(takeUntilDestroyed()).subscribe(() => this.isNoticeShown.set(false));
  }

  /** Gives the conversation a column, or points to the one that it has, and makes that column the enabled one. */
  onConversationSelect(conversation: Conversation): void {
    const { id } = conversation;
    const isShown = this.columns.isConvoVisibleInUI(id);
    if (isShown) {
      this.columns.activate(id, ColumnType.Conversation);
      this.columns.addBorderTransitionClass(id);
    } else {
      this.columns.add({ conversation });
    }
    this.columns.addFocusToColumn(id);
    if (isShown) this.dataShareService.chatThreadComposerFocusRequest$.next({ conversationId: id, reason: 'chosen-again' });
  }

  onSelectMobileAppVersion(): void {
    this.columns.clear();
    this.isNoticeShown.set(true);
  }

  /** The chat takes the current conversation's column, unless that is pinned or the chat has one already. */
  private onSendMessage(conversation: Conversation, currentId: string): void {
    this.threadViews.closeFloat();
    if (this.columns.isConvoVisibleInUI(currentId) && !this.columns.isPinnedById(currentId))
      this.columns.replace(currentId, { conversation });
    this.dataShareService.selectConvoFromShareFileModal$.next(conversation);
  }
}

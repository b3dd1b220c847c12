import { effect, inject, Injectable, signal, untracked } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { Subject } from 'rxjs';
import { ChatThreadInfoList, ColumnType } from '@core/columns';
import type { Conversation } from '@core/conversations/conversation';
import { DataShareService } from '@core/state/data-share.service';
import { AppUtils } from '@core/utils';
import { NotificationService } from '@relay/notifications/notification.service';
import { Overlays } from '@ui/overlays';

/** Every way in which the sidebar opens a conversation: a row, a notification, an invitation, the page's address. */
@Injectable()
export class ListOpening {
  private readonly columns = inject(ChatThreadInfoList);
  private readonly dataShareService = inject(DataShareService);
  private readonly overlays = inject(Overlays);

  /** A conversation that no column shows yet. */
  readonly columnWanted$ = new Subject<Conversation>();
  /** Every conversation that is opened, in a new column or in its own. */
  readonly opened$ = new Subject<Conversation>();

  /** Asked for from outside; it may take a moment to reach the list. */
  private readonly awaitedId = signal(this.takeIdFromAddress());

  constructor() {
    inject(NotificationService)
      .notificationObserver.pipe(takeUntilDestroyed())
      .subscribe(({ conversation }) => {
        void this.overlays.getTop('modal')?.dismiss();
        this.awaitedId.set(conversation.id);
      });
    this.dataShareService.onOpenConversationFromShareUrl$
      .pipe(takeUntilDestroyed())
      .subscribe(({ id }) => this.awaitedId.set(id));
    this.dataShareService.selectConvoFromShareFileModal$
      .pipe(takeUntilDestroyed())
      .subscribe((conversation) => this.onConversationSelectEmit(conversation));

    effect(() => {
      const conversation = this.dataShareService.getConvoState(this.awaitedId());
      if (conversation) untracked(() => this.onConversationSelectEmit(conversation));
    });
  }

  /** Opens the conversation, or goes to the column that shows it. */
  onConversationSelectEmit(conversation: Conversation): void {
    const { id } = conversation;
    this.awaitedId.set(undefined);
    this.opened$.next(conversation);
    AppUtils.setCurrentActiveConversationId(id);
    if (!this.columns.isConvoVisibleInUI(id)) return this.columnWanted$.next(conversation);

    this.columns.activate(id, ColumnType.Conversation);
    this.columns.addBorderTransitionClass(id);
    this.columns.addFocusToColumn(id);
    this.dataShareService.chatThreadComposerFocusRequest$.next({ conversationId: id, reason: 'chosen-again' });
  }

  private takeIdFromAddress(): string | undefined {
    const { groupNavigation, conversationNavigation } = this.dataShareService;
    return [groupNavigation, conversationNavigation].find((navigation) => navigation?.isEnteredGroupByUrl)?.groupId;
  }
}

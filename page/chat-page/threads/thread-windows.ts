import { DestroyRef, inject, Injectable } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { ThreadViewFacadeService, ThreadViewFloatShellService } from '@chat-thread/hosts';
import { ChatThreadInfoList, dockedThreadColumnId } from '@core/columns';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import type { RelayJson } from '@core/records';
import { DataShareService } from '@core/state/data-share.service';
import { MessageJumps } from '@core/state/message-jumps';
import { type ThreadOpenRequest, ThreadViews } from '@core/state/thread-views';
import { MediaViewer } from '@media';
import { KeyboardOwner } from '@ui/keyboard';
import { Overlays, Toasts } from '@ui/overlays';
import { map, merge } from 'rxjs';

/** Decides where on the page a thread is shown: in its docked column if it has one, else in the floating window. */
@Injectable()
export class ThreadWindows {
  private readonly floatShell = inject(ThreadViewFloatShellService);
  private readonly threadViews = inject(ThreadViews);
  private readonly columns = inject(ChatThreadInfoList);
  private readonly jumps = inject(MessageJumps);
  private readonly dataShareService = inject(DataShareService);
  private readonly conversations = inject(ConversationListModel);
  private readonly keyboard = inject(KeyboardOwner);
  private readonly overlays = inject(Overlays);
  private readonly toasts = inject(Toasts);

  constructor() {
    inject(MediaViewer).offerThreads(inject(ThreadViewFacadeService));
    const { onMessageReplies$, dockRequested$ } = this.floatShell;
    onMessageReplies$.pipe(takeUntilDestroyed()).subscribe((request) => this.updateUiInfoOnMessageRepliesClick(request));
    dockRequested$.pipe(takeUntilDestroyed()).subscribe((root) => this.handleThreadDockRequested(root));
    const emptiedIds$ = this.dataShareService.historyDeleted$.pipe(map(({ conversationId }) => conversationId));
    merge(this.conversations.deletedConversationIds$, emptiedIds$)
      .pipe(takeUntilDestroyed())
      .subscribe((id) => this.closeThreadsOf(id));
    inject(DestroyRef).onDestroy(() => this.floatShell.close());
  }

  /** While a dialog is open, no window opens over it. */
  updateUiInfoOnMessageRepliesClick(request: ThreadOpenRequest): void {
    const { conversationRefId, messageId } = request.root;
    if (!this.conversations.getConversationById(conversationRefId)) return this.toasts.presentToast('Conversation not found');
    if (request.cameFromThreadList) this.threadViews.clearThreadsStack(conversationRefId);

    const dockedId = dockedThreadColumnId(conversationRefId, messageId);
    if (this.columns.getColumn(dockedId)) this.showDocked(dockedId, request);
    else if (this.floatShell.isOpen() || !this.overlays.isAnyModalOpen()) this.floatShell.open(request);
  }

  private showDocked(dockedId: string, { root, jumpTo }: ThreadOpenRequest): void {
    this.floatShell.close();
    this.columns.addBorderTransitionClass(dockedId);
    this.columns.addFocusToColumn(dockedId);
    this.jumps.showInThread(root, jumpTo?.messageId);
    this.dataShareService.chatThreadComposerFocusRequest$.next({ conversationId: root.messageId, reason: 'chosen-again' });
  }

  /** The new column's outlet takes the view out of the window. */
  private handleThreadDockRequested(root: RelayJson): void {
    const dockedId = dockedThreadColumnId(root.conversationRefId, root.messageId);
    this.columns.addDockedThread(dockedId, { currentSelectedMessage: root });
    this.columns.addFocusToColumn(dockedId);
  }

  private closeThreadsOf(conversationId: string): void {
    if (this.threadViews.floatingRoot()?.conversationRefId === conversationId) {
      this.keyboard.withdraw();
      this.floatShell.close();
    }
    for (const { key, threadInfo } of this.columns.columns()) {
      if (threadInfo?.currentSelectedMessage.conversationRefId === conversationId) this.columns.withdraw(key);
    }
  }
}

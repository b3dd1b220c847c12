import { ChangeDetectionStrategy, Component, computed, inject, input } from '@angular/core';
import { toObservable, toSignal } from '@angular/core/rxjs-interop';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import { ThreadUnreadCounts } from '@core/conversations/thread-unread-counts';
import { resolveThreadPreview, resolveThreadTypeFallbackLabel } from '@core/messages/thread-texts';
import { DataShareService } from '@core/state/data-share.service';
import { UserState } from '@core/state/user-state';
import { DbOperationService } from '@db/db-operation.service';
import { ThreadPicture } from '@media';
import { MessageThreadService } from '@relay/threads/message-thread.service';
import { filter, map, merge, startWith, switchMap } from 'rxjs';

/** Names the thread of a disabled column, on its veil. */
@Component({
  selector: 'app-docked-thread-card',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [ThreadPicture],
  host: { class: 'active-indicator' },
  template: `
    <app-thread-picture size="lg" [root]="root() ?? {}" [conversation]="conversation()">
      @if (hasUnread()) {
        <b class="vm-badge thread-unread-dot" role="img" aria-label="Unread replies"></b>
      }
    </app-thread-picture>
    <div class="conversation-name vm-cut" dir="auto">{{ conversation()?.fullName || 'Thread' }}</div>
    @if (preview(); as text) {
      <div class="conversation-preview" dir="auto">{{ text }}</div>
    }
  `,
  styles: `
    .conversation-preview {
      max-width: 100%;
      overflow-wrap: anywhere;
    }
  `,
})
export class DockedThreadCardComponent {
  readonly rootId = input.required<string>();
  readonly conversationId = input.required<string>();

  private readonly conversations = inject(ConversationListModel);
  private readonly threadService = inject(MessageThreadService);
  private readonly messageTable = inject(DbOperationService).messageTable;
  private readonly deletedIds$ = inject(DataShareService).singleMessageDelete$;
  private readonly people = inject(UserState);
  private readonly unreadCounts = inject(ThreadUnreadCounts).unreadCounterForThread;

  /** As it is stored now: it may have been edited or deleted since the thread was docked. */
  protected readonly root = toSignal(
    toObservable(this.rootId).pipe(
      switchMap((rootId) =>
        merge(this.messageTable.onMessageDbChanges().pipe(map(({ messageId }) => messageId)), this.deletedIds$).pipe(
          filter((changedId) => changedId === rootId),
          startWith(rootId),
          switchMap(() => this.threadService.findRoot(rootId)),
        ),
      ),
    ),
  );
  protected readonly conversation = computed(() => this.conversations.getConversationById(this.conversationId()));
  protected readonly hasUnread = computed(() => this.unreadCounts().has(this.rootId()));
  protected readonly preview = computed(() => {
    const root = this.root();
    return root && (resolveThreadPreview(root, this.people) || resolveThreadTypeFallbackLabel(root) || root.threadTitle);
  });
}

import { ChangeDetectionStrategy, Component, computed, inject, input } from '@angular/core';
import { ThreadUnreadCounts } from '@core/conversations/thread-unread-counts';
import type { RelayJson } from '@core/records';
import { DataShareService } from '@core/state/data-share.service';
import { ThreadPicture } from '@media/index';
import { MessageThreadService } from '@relay/threads/message-thread.service';

/** Names the thread of a disabled column, on its veil. */
@Component({
  selector: 'app-thread-card',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [ThreadPicture],
  host: { class: 'active-indicator' },
  template: `
    <app-thread-picture size="lg" [root]="root()" [conversation]="conversation()">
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
export class ThreadCardComponent {
  readonly root = input.required<RelayJson>();

  private readonly dataShareService = inject(DataShareService);
  private readonly threadService = inject(MessageThreadService);
  private readonly unreadCounts = inject(ThreadUnreadCounts).unreadCounterForThread;

  protected readonly conversation = computed(() => this.dataShareService.getConvoState(this.root().conversationRefId));
  protected readonly preview = computed(() => this.threadService.getThreadTitle(this.root()));
  protected readonly hasUnread = computed(() => this.unreadCounts().has(this.root().messageId));
}

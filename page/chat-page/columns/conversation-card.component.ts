import { ChangeDetectionStrategy, Component, computed, inject, input } from '@angular/core';
import type { Conversation } from '@core/conversations/conversation';
import { MessageInfoService } from '@relay/receipts/message-info.service';
import { Avatar } from '@ui/avatar';
import { badgeText } from '@ui/badge-text';

/** Names the conversation of a disabled column, on its veil. */
@Component({
  selector: 'app-conversation-card',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Avatar],
  host: { class: 'active-indicator' },
  template: `
    @let shown = conversation();
    <app-avatar size="lg" [kind]="shown.isOneToOne() ? 'person' : 'group'" [name]="shown.fullName" [picture]="shown.avatar">
      @if (unreadLabel(); as label) {
        <b
          class="vm-badge convo-unread-count-badge"
          role="img"
          [attr.aria-label]="label + ' unread'"
          [id]="'unread_indicator_' + shown.id"
          >{{ label }}</b
        >
      }
    </app-avatar>
    <div class="conversation-name vm-cut" dir="auto">{{ shown.fullName }}</div>
  `,
})
export class ConversationCardComponent {
  readonly conversation = input.required<Conversation>();

  private readonly messageInfoService = inject(MessageInfoService);

  protected readonly unreadLabel = computed(() => {
    // The conversation's own count is the tracked one, but includes the replies in its threads.
    const { id, unreadCount } = this.conversation();
    const count = unreadCount ? this.messageInfoService.getSelfUnreadMessages(id).size : 0;
    return badgeText(count);
  });
}

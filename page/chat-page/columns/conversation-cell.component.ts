import { ChangeDetectionStrategy, Component, computed, inject, input } from '@angular/core';
import { ChatThreadComponent } from '@chat-thread/index';
import { type ChatColumn, ChatThreadInfoList, TOTAL_COLUMN_SIZE } from '@core/columns';
import type { Conversation } from '@core/conversations/conversation';
import { MessageInfoService } from '@relay/receipts/message-info.service';
import { Avatar } from '@ui/avatar';

const MAX_SHOWN_COUNT = 99;

/** The place of one conversation in the page's row. While its column is disabled it lies under a veil with a card. */
@Component({
  selector: 'app-conversation-cell',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Avatar, ChatThreadComponent],
  host: {
    class: 'app-column border-permanent',
    '[class.app-column--focus]': 'isFocused()',
    '[class.app-column--offscreen]': 'isOffscreen()',
    '[class.border-transition]': 'columns.isHighlighted(column())',
    '[style.width.%]': 'widthPercent()',
    '(click)': 'addFocus()',
    '(keyup.tab)': 'addFocus()',
    '(keyup.shift.tab)': 'addFocus()',
  },
  template: `
    @let shown = conversation();
    <chat-thread
      [class.disabled-ct]="column().isDisabled"
      [chatType]="'_conversation_' + shown.id"
      [currentSelectedConversation]="shown"
    />
    @if (column().isDisabled) {
      <div class="active-indicator">
        <app-avatar size="lg" [kind]="shown.isOneToOne() ? 'person' : 'group'" [name]="name()" [picture]="shown.avatar">
          @if (unreadLabel(); as label) {
            <b class="vm-badge convo-unread-count-badge" [id]="'unread_indicator_' + shown.id">{{ label }}</b>
          }
        </app-avatar>
        <div class="conversation-name vm-cut" dir="auto">{{ name() }}</div>
      </div>
    }
  `,
})
export class ConversationCellComponent {
  readonly column = input.required<ChatColumn>();
  readonly conversation = input.required<Conversation>();

  protected readonly columns = inject(ChatThreadInfoList);
  private readonly messageInfoService = inject(MessageInfoService);

  protected readonly name = computed(() => this.conversation().fullName);
  protected readonly isFocused = computed(() => this.columns.isColumnFocused(this.column().key));
  protected readonly isOffscreen = computed(
    () => this.column().conversationInfo?.isHidden || (this.columns.isFocusModeActive() && !this.isFocused()),
  );

  /** Off screen a cell keeps its share: at no width its messages would wrap anew and the scroll place be lost. */
  protected readonly widthPercent = computed(() => {
    const share = this.columns.totalThreadColumnSize() / this.columns.columns().length;
    return (100 * (this.columns.sizeOf(this.column(), 'conversationInfo') || share)) / TOTAL_COLUMN_SIZE;
  });

  protected readonly unreadLabel = computed(() => {
    // The conversation's own count is the tracked one, but includes the replies in its threads.
    const { id, unreadCount } = this.conversation();
    const count = unreadCount ? this.messageInfoService.getSelfUnreadMessages(id).size : 0;
    return count > MAX_SHOWN_COUNT ? `${MAX_SHOWN_COUNT}+` : count;
  });

  /** Goes by the column as it was drawn: the same click may have closed it, or enabled another. */
  protected addFocus(): void {
    if (this.column().isDisabled) this.columns.addFocusToColumn(this.column().key);
  }
}

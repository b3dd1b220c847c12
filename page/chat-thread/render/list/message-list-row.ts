import { ChangeDetectionStrategy, Component, computed, effect, ElementRef, inject, input } from '@angular/core';
import { Today } from '@core/state/today';
import { AppUtils } from '@core/utils';
import {
  ChatThreadState,
  ColumnScroll,
  elementId,
  MessageHighlights,
  MessagePaging,
  type MessageRow,
  MessageWindow,
} from '../../core';
import { MessageBubble } from '../bubble/message-bubble';

/** One message in the list, with the date and the unread divider that may stand above it. Its content takes the bubble's place. */
@Component({
  selector: 'app-message-list-row',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [MessageBubble],
  host: {
    '[id]': 'id()',
    '[attr.data-message-id]': 'messageId()',
    '[class.pagination-fade-in]': 'wasPagedIn()',
  },
  template: `
    @if (day(); as label) {
      <div class="vm-day" [class.is-focused]="marked() === 'date'">{{ label }}</div>
    }
    @if (isFirstUnread()) {
      <div class="vm-unread">New Messages</div>
    }
    <div class="message" [class.selected-message]="isHighlighted() || marked() === 'message'">
      @for (pulse of pulses(); track pulse) {
        <i class="backgroundAnimated"></i>
      }
      <ng-content><app-message-bubble [row]="row()" /></ng-content>
    </div>
  `,
  styleUrl: './message-list-row.css',
})
export class MessageListRow {
  readonly row = input.required<MessageRow>();

  private readonly state = inject(ChatThreadState);
  private readonly window = inject(MessageWindow);
  private readonly highlights = inject(MessageHighlights);
  private readonly paging = inject(MessagePaging);
  private readonly today = inject(Today);

  private readonly message = computed(() => this.row()());
  protected readonly messageId = computed(() => this.message().messageId);
  protected readonly id = computed(() => elementId('msgDiv_', this.state.chatType(), this.messageId()));
  protected readonly day = computed(() => {
    this.today.date();
    const message = this.message();
    return this.window.shapeOf(message).isShowDateSection ? AppUtils.getWeekDateFromEpochTIme(message.createAt) : '';
  });
  protected readonly isFirstUnread = computed(() => this.state.unreadMessageDividerId() === this.messageId());
  protected readonly wasPagedIn = computed(() => this.paging.lastPagedIds().has(this.messageId()));
  protected readonly isHighlighted = computed(() => this.highlights.highlighted()?.messageId === this.messageId());
  private readonly pulse = computed(() => (this.isHighlighted() ? this.highlights.highlighted()?.pulse : null));
  /** A list of at most one, so that each jump gets a new element and with it a new run of the animation. */
  protected readonly pulses = computed(() => (this.pulse() ? [this.pulse()] : []));
  protected readonly marked = computed(() => {
    const selection = this.highlights.selection();
    if (selection?.messageId !== this.messageId() || !selection.isMarked) return null;
    return selection.isDate ? 'date' : 'message';
  });

  constructor() {
    const scroll = inject(ColumnScroll);
    const host = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
    effect((onCleanup) => onCleanup(scroll.register(this.messageId(), host)));
  }
}

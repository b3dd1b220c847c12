import {
  ChangeDetectionStrategy,
  Component,
  computed,
  effect,
  ElementRef,
  inject,
  input,
  ViewEncapsulation,
} from '@angular/core';
import { Today } from '@core/state/today';
import { getWeekDateFromEpochTime } from '@core/utils/dates';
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
  // Scoped styles would put a further attribute on each element of each row.
  encapsulation: ViewEncapsulation.None,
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

  protected readonly messageId = computed(() => this.row()().messageId);
  protected readonly day = computed(() => {
    this.today.date();
    const { isShowDateSection, datedAt } = this.window.shapeOf(this.row()());
    return isShowDateSection ? getWeekDateFromEpochTime(datedAt) : '';
  });
  protected readonly isHighlighted = computed(() => this.highlights.highlighted()?.messageId === this.messageId());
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

  protected id(): string {
    return elementId('msgDiv_', this.state.chatType(), this.messageId());
  }

  protected isFirstUnread(): boolean {
    return this.state.unreadMessageDividerId() === this.messageId();
  }

  protected wasPagedIn(): boolean {
    return this.paging.lastPagedIds().has(this.messageId());
  }

  /** A list of at most one, so that each jump gets a new element and with it a new run of the animation. */
  protected pulses(): number[] {
    const pulse = this.isHighlighted() && this.highlights.highlighted()?.pulse;
    return pulse ? [pulse] : [];
  }
}

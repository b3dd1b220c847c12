import { ChangeDetectionStrategy, Component, computed, inject, input } from '@angular/core';
import type { RelayJson } from '@core/records';
import { customDate, getClockTime } from '@core/utils/dates';
import { Icon } from '@ui/icon';
import { checkmarkDoneOutline, checkmarkOutline, eyeOutline, timeOutline } from 'ionicons/icons';
import { ChatThreadState, MessageStatusDisplay, type StatusMark } from '../../core';

const MARKS: Record<StatusMark, { icon: string; label: string; isSeen?: boolean }> = {
  pending: { icon: timeOutline, label: 'Pending' },
  sent: { icon: checkmarkOutline, label: 'Sent' },
  delivered: { icon: checkmarkDoneOutline, label: 'Delivered' },
  seen: { icon: checkmarkDoneOutline, label: 'Seen', isSeen: true },
  seenBySome: { icon: eyeOutline, label: 'Seen by some' },
  seenByAll: { icon: eyeOutline, label: 'Seen by all', isSeen: true },
};

/** The corner of a bubble: its time, its tick, and in a group how many have read it. */
@Component({
  selector: 'app-message-meta',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Icon],
  host: { class: 'vm-meta', '[attr.data-status]': 'status()' },
  styles: ':host { user-select: none; } span { display: flex; }',
  template: `
    {{ time() }}
    @if (mark(); as mark) {
      <span role="img" [attr.aria-label]="mark.label"><app-icon [icon]="mark.icon" [class.is-seen]="mark.isSeen" /></span>
      @if (readCount(); as count) {
        <span class="vm-meta__count vm-fixed" [class.is-seen]="mark.isSeen">{{ count }}</span>
      }
    }
  `,
})
export class MessageMeta {
  readonly message = input.required<RelayJson>();

  private readonly state = inject(ChatThreadState);
  private readonly statusDisplay = inject(MessageStatusDisplay);

  protected readonly status = computed(() => this.statusDisplay.statusMarkOf(this.message()));
  protected readonly mark = computed(() => {
    const status = this.status();
    return status && MARKS[status];
  });
  protected readonly readCount = computed(() => (this.state.isGroup() ? this.statusDisplay.readCountOf(this.message()) : 0));
  protected readonly time = computed(() => {
    const { messageId, createAt } = this.message();
    // No date stands above a thread's root.
    return this.state.isCurrentThreadRootMessage(messageId) ? customDate(createAt) : getClockTime(createAt);
  });
}

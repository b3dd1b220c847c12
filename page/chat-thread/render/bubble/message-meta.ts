import { ChangeDetectionStrategy, Component, computed, inject, input } from '@angular/core';
import type { RelayJson } from '@core/records';
import { customDate, getClockTime } from '@core/utils/dates';
import { ChatThreadState, MessageStatusDisplay, type StatusMark } from '../../core';

const LABELS: Record<StatusMark, string> = {
  pending: 'Pending',
  sent: 'Sent',
  delivered: 'Delivered',
  seen: 'Seen',
  seenBySome: 'Seen by some',
  seenByAll: 'Seen by all',
};

/** The corner of a bubble: its time, its tick, and in a group how many have read it. */
@Component({
  selector: 'app-message-meta',
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: { class: 'vm-meta', '[attr.data-status]': 'status()' },
  template: `
    {{ time() }}
    <span class="vm-meta__mark" role="img" [attr.aria-label]="label()"></span>
    @if (readCount(); as count) {
      <span class="vm-meta__count vm-fixed" [class.is-seen]="status() === 'seenByAll'">{{ count }}</span>
    }
  `,
})
export class MessageMeta {
  readonly message = input.required<RelayJson>();

  private readonly state = inject(ChatThreadState);
  private readonly statusDisplay = inject(MessageStatusDisplay);

  protected readonly status = computed(() => this.statusDisplay.statusMarkOf(this.message()));
  protected readonly readCount = computed(() =>
    this.state.isGroup() && this.status() ? this.statusDisplay.readCountOf(this.message()) : 0,
  );

  protected label(): string | null {
    const status = this.status();
    return status && LABELS[status];
  }

  protected time(): string {
    const { messageId, createAt } = this.message();
    // No date stands above a thread's root.
    return this.state.isCurrentThreadRootMessage(messageId) ? customDate(createAt) : getClockTime(createAt);
  }
}

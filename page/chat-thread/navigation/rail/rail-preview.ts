import { ChangeDetectionStrategy, Component, computed, effect, inject, input, untracked } from '@angular/core';
import { getWeekDateFromEpochTime } from '@core/utils/dates';
import { type MessageRow, ReadReceipts } from '../../core';
import { MessageBubble } from '../../render';
import { RailHover } from './rail-hover';

/** The card at a tile: its message's whole bubble. What was shown in it counts as read. */
@Component({
  selector: 'app-rail-preview',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [MessageBubble],
  host: { class: 'attachment-rail__preview', '(mouseenter)': 'hover.hold()', '(mouseleave)': 'hover.scheduleHide()' },
  styles: `
    :host {
      display: flex;
      flex-direction: column;
      width: min(440px, 100vw - 24px);
      max-height: min(50vh, 420px);
      padding: 0 var(--vm-5) var(--vm-5);
      overflow: hidden auto;
      overscroll-behavior: contain;
      container-type: inline-size;
      border-radius: var(--vm-r-lg);
      background: var(--vm-surface-2);
      box-shadow: var(--vm-shadow-3);
      animation: vm-arrive var(--vm-fast) var(--vm-ease-out);
    }
    .vm-day {
      margin-bottom: 0;
    }
  `,
  template: `
    <div class="vm-day">{{ day() }}</div>
    <app-message-bubble [row]="row()" />
  `,
})
export class RailPreview {
  readonly row = input.required<MessageRow>();

  protected readonly hover = inject(RailHover);
  protected readonly day = computed(() => getWeekDateFromEpochTime(this.row()().createAt));

  constructor() {
    const receipts = inject(ReadReceipts);
    effect(() => {
      const row = this.row();
      untracked(() => receipts.markAttachmentMessageRead(row()));
    });
  }
}

import { ChangeDetectionStrategy, Component, inject } from '@angular/core';
import { Icon } from '@ui/icon';
import { chatbubblesOutline } from 'ionicons/icons';
import { ChatThreadState } from '../../core';
import { ThreadReplies } from './thread-replies';

/** The line above the replies: their number, and the switch that shows the attachments among them. */
@Component({
  selector: 'app-replies-heading',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Icon],
  host: { role: 'group', 'aria-label': 'Thread replies' },
  styles: `
    :host {
      display: flex;
      align-items: center;
      justify-content: space-between;
      gap: var(--vm-4);
      height: 36px;
      margin-top: var(--vm-2);
    }
    .vm-section {
      width: auto;
      margin: 0;
      padding: 0;
      font-size: 13px;
      color: var(--vm-text);
    }
    button.vm-section {
      gap: var(--vm-3);
      min-width: 0;
      padding-inline: var(--vm-3);
      font: var(--vm-type-small);
      color: var(--vm-text-2);
    }
    :host-context(.has-wallpaper) .vm-section {
      padding-inline: var(--vm-4);
      background: var(--vm-veil);
    }
  `,
  template: `
    <span class="vm-section vm-section--plain">
      <app-icon [icon]="icon" />Replies
      @if (replies.getThreadRepliesCount(); as count) {
        <span class="vm-section__count">{{ count }}</span>
      }
    </span>
    @if (replies.attachments().length; as count) {
      @let isOn = state.showThreadAttachmentsInReplies();
      <button
        type="button"
        class="vm-section vm-section--plain"
        role="switch"
        aria-label="Show attachments inside replies"
        [attr.aria-checked]="isOn"
        (click)="replies.setShowThreadAttachmentsInReplies(!isOn)"
      >
        <span class="vm-cut">Show attachments</span>
        @if (isOn) {
          <span class="vm-section__count">{{ count }}</span>
        }
        <span class="vm-switch" [class.is-on]="isOn"></span>
      </button>
    }
  `,
})
export class RepliesHeading {
  protected readonly state = inject(ChatThreadState);
  protected readonly replies = inject(ThreadReplies);
  protected readonly icon = chatbubblesOutline;
}

import { ChangeDetectionStrategy, Component, inject } from '@angular/core';
import { Icon } from '@ui/icon';
import { chatbubblesOutline, closeOutline } from 'ionicons/icons';
import { ChatThreadState, ColumnOutputs, UnreadDivider } from '../core';

/** Counts the unread replies in a conversation's threads, and leads to the list of them. */
@Component({
  selector: 'app-unread-threads-chip',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Icon],
  host: { class: 'unread-thread-count-div' },
  template: `
    <button type="button" class="count" (click)="outputs.updateUiInfoOnMessageThreadsClickEmit()">
      <app-icon class="vm-icon--sm" [icon]="icons.threads" />{{ state.unreadCountInThreads() }} unread in threads
    </button>
    <button
      type="button"
      class="unread-thread-count-div-close-button"
      aria-label="Hide"
      (click)="unread.hideThreadsUnreadCount()"
    >
      <app-icon class="vm-icon--xs" [icon]="icons.close" />
    </button>
  `,
  styles: `
    .count {
      display: flex;
      align-items: center;
      gap: var(--vm-3);
      height: 100%;
    }
  `,
})
export class UnreadThreadsChip {
  protected readonly state = inject(ChatThreadState);
  protected readonly outputs = inject(ColumnOutputs);
  protected readonly unread = inject(UnreadDivider);

  protected readonly icons = { threads: chatbubblesOutline, close: closeOutline };
}

/*
 * Draws a thread list in a page column, for one conversation or, when the column names none, for
 * all threads. The conversation is derived from the column signal, so the list and the strip shown
 * while the column is dimmed follow the same value. Clicks on replies go to ThreadWindows, and
 * closing goes to SidePanels with the column's key.
 */
import { ChangeDetectionStrategy, Component, computed, inject } from '@angular/core';
import { allThreadsTitle } from '@core/messages/thread-texts';
import { ThreadListComponent } from '@notes/thread-list';
import { ThreadWindows } from '../threads/thread-windows';
import { ColumnCell } from './column-cell';
import { ConversationCardComponent } from './conversation-card.component';
import { SidePanels } from './side-panels';

/** The threads of a column's conversation in the page's row or, in a column without one, all threads. */
@Component({
  selector: 'app-thread-list-cell',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [ConversationCardComponent, ThreadListComponent],
  template: `
    <app-thread-list
      [class.disabled-ct]="column().isDisabled"
      [currentSelectedConversation]="conversation()"
      (updateUiInfoOnMessageRepliesClick)="threadWindows.updateUiInfoOnMessageRepliesClick($event)"
      (updateUiInfoOnThirdColClose)="sidePanels.updateUiInfoOnThirdColClose(column().key)"
    />
    @if (column().isDisabled) {
      @if (conversation(); as shown) {
        <app-conversation-card [conversation]="shown" />
      } @else {
        <div class="active-indicator">
          <div class="conversation-name">{{ allThreadsTitle }}</div>
        </div>
      }
    }
  `,
})
export class ThreadListCellComponent {
  protected readonly column = inject(ColumnCell).column;
  protected readonly sidePanels = inject(SidePanels);
  protected readonly threadWindows = inject(ThreadWindows);

  /**
   * Evaluated once per cell, when it is created.
   */
  protected readonly allThreadsTitle = allThreadsTitle();
  /**
   * A missing threadListInfo and a missing openedConversation both end as null. The template takes
   * that as the case of all threads and shows the title where the card would be.
   */
  protected readonly conversation = computed(() => this.column().threadListInfo?.openedConversation ?? null);
}

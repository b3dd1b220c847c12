import { ChangeDetectionStrategy, Component, inject } from '@angular/core';
import { HiddenChatsComponent } from '@convo-list';
import { ColumnCell } from './column-cell';
import { PageColumns } from './page-columns';
import { SidePanels } from './side-panels';

/** The hidden chats in the page's row. */
@Component({
  selector: 'app-hidden-chats-cell',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [HiddenChatsComponent],
  template: `
    <app-hidden-chats
      (onConversationSelect)="pageColumns.onConversationSelect($event)"
      (updateUiInfoOnMessageThreadsClick)="sidePanels.updateUiInfoOnConvoThreadsClick($event)"
    />
    @if (column().isDisabled) {
      <div class="active-indicator"><div class="conversation-name">Hidden Chats</div></div>
    }
  `,
})
export class HiddenChatsCellComponent {
  protected readonly column = inject(ColumnCell).column;
  protected readonly pageColumns = inject(PageColumns);
  protected readonly sidePanels = inject(SidePanels);
}

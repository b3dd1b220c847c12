import { ChangeDetectionStrategy, Component, inject, input } from '@angular/core';
import { ChatThreadComponent } from '@chat-thread';
import { shows } from '@core/columns';
import type { Conversation } from '@core/conversations/conversation';
import { ThreadWindows } from '../threads/thread-windows';
import { ColumnCell } from './column-cell';
import { ConversationCardComponent } from './conversation-card.component';
import { SidePanels } from './side-panels';

/** A conversation in the page's row. While its column is disabled it lies under a veil with a card. */
@Component({
  selector: 'app-conversation-cell',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [ChatThreadComponent, ConversationCardComponent],
  hostDirectives: [{ directive: ColumnCell, inputs: ['column'] }],
  template: `
    @let shown = conversation();
    <chat-thread
      [class.disabled-ct]="column().isDisabled"
      [chatType]="'_conversation_' + shown.id"
      [currentSelectedConversation]="shown"
      [threadColumnIsInVisible]="shows(column(), 'threadListInfo')"
      (updateUiInfoOnSecondColClick)="sidePanels.updateUiInfoOnSecondColClick($event)"
      (updateUiInfoOnMessageRepliesClick)="threadWindows.updateUiInfoOnMessageRepliesClick($event)"
      (updateUiInfoOnMessageThreadsClick)="sidePanels.updateUiInfoOnMessageThreadsClick($event)"
    />
    @if (column().isDisabled && shows(column(), 'conversationInfo')) {
      <app-conversation-card [conversation]="shown" />
    }
  `,
})
export class ConversationCellComponent {
  readonly conversation = input.required<Conversation>();

  protected readonly column = inject(ColumnCell).column;
  protected readonly sidePanels = inject(SidePanels);
  protected readonly threadWindows = inject(ThreadWindows);
  protected readonly shows = shows;
}

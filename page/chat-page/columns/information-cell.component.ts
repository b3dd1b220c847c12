/*
 * Draws the information panel of a page column and, while that column is dimmed, a conversation
 * card after it. The subject is looked up by the id in the column's groupInfo, and without a match
 * the template stays empty. A request to close the panel goes to SidePanels with the column's key,
 * while a deletion reported by the panel passes through closeConversation first.
 */
import { ChangeDetectionStrategy, Component, computed, inject } from '@angular/core';
import { ChatThreadInfoList, ColumnType } from '@core/columns';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import { ThreadInfoComponent } from '@groups/info';
import { ColumnCell } from './column-cell';
import { ConversationCardComponent } from './conversation-card.component';
import { SidePanels } from './side-panels';

/** The information about a column's group or contact, or about somebody who writes in it. */
@Component({
  selector: 'app-information-cell',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [ConversationCardComponent, ThreadInfoComponent],
  template: `
    @if (subject(); as shown) {
      <thread-info
        [class.disabled-ct]="column().isDisabled"
        [currentSelectedConversation]="shown"
        (updateUiInfoOnThirdColClose)="sidePanels.updateUiInfoOnThirdColClose(column().key)"
        (closeConversation)="closeConversation($event)"
      />
      @if (column().isDisabled) {
        <app-conversation-card [conversation]="column().conversationInfo?.conversation ?? shown" />
      }
    }
  `,
})
export class InformationCellComponent {
  protected readonly column = inject(ColumnCell).column;
  protected readonly sidePanels = inject(SidePanels);
  private readonly columns = inject(ChatThreadInfoList);
  private readonly conversations = inject(ConversationListModel);

  /**
   * The subject can differ from the conversation that the column is keyed by, since SidePanels
   * opens the panel under conversationRefId when the record has one and keeps the record's own id
   * in groupInfo.
   */
  protected readonly subject = computed(() =>
    this.conversations.getConversationById(this.column().groupInfo?.selectedConversationThreadInfo.id),
  );

  /** A long deletion ends when the person writes elsewhere by now, and the column stays as dimmed as it is. */
  protected closeConversation(deletedId: string): void {
    const { key } = this.column();
    // With key 'g1' and deletedId 'g1' the whole column closes. With deletedId 'p7' it returns to
    // conversation 'g1', and without addFocusToColumn.
    if (deletedId === key) this.sidePanels.closeConversation(key);
    else this.columns.activate(key, ColumnType.Conversation);
  }
}

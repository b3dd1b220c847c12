import { ChangeDetectionStrategy, Component, computed, inject, output } from '@angular/core';
import { SpecialColumnId } from '@core/columns';
import type { Conversation } from '@core/conversations/conversation';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import { setCurrentActiveConversationId } from '@core/device/stored-keys';
import { ColumnSwitches } from '@message-actions/conversation-menu';
import { SwitchStrip } from '@ui/switch-strip';
import { ConvoRow } from './convo-row';

/** The hidden conversations as a column of their own. One that is unhidden stays until the column is opened again. */
@Component({
  selector: 'app-hidden-chats',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [ConvoRow, SwitchStrip],
  host: { class: 'vm-panel', role: 'region', 'aria-label': 'Hidden Chats' },
  styles: `
    .second-col-header {
      cursor: default;
    }
    .vm-panel__body {
      padding-top: var(--vm-4);
      box-shadow: none;
    }
  `,
  template: `
    <app-switch-strip [switches]="switches" />
    <header class="second-col-header"><h1 class="chat-thread-header-label__name">Hidden Chats</h1></header>
    <div class="vm-panel__body vm-scroll" tabindex="-1">
      <!-- A row's click stays there, or this column would be enabled in place of the chosen one. -->
      @for (conversation of rows(); track conversation.id) {
        <app-convo-row
          tabindex="0"
          [entry]="conversation"
          [withReplies]="true"
          (chosen)="onConversationSelectEmit(conversation)"
          (click)="$event.stopPropagation()"
          (keydown.enter)="pressRow($event)"
          (threadsChosen)="updateUiInfoOnMessageThreadsClick.emit(conversation)"
        >
          Threads
        </app-convo-row>
      }
    </div>
  `,
})
export class HiddenChatsComponent {
  readonly onConversationSelect = output<Conversation>();
  readonly updateUiInfoOnMessageThreadsClick = output<Conversation>();

  private readonly cdkConvoList = inject(ConversationListModel).archivedUiList;

  protected readonly rows = computed(() => this.cdkConvoList.filter(({ deleted }) => !deleted));
  protected readonly switches = [inject(ColumnSwitches).close(SpecialColumnId.HIDDEN_CHATS, 'Close Hidden Chats column')];

  /** A button inside the row keeps its Enter. */
  protected pressRow(event: Event): void {
    if (event.target !== event.currentTarget) return;
    event.preventDefault();
    (event.target as HTMLElement).click();
  }

  protected onConversationSelectEmit(conversation: Conversation): void {
    setCurrentActiveConversationId(conversation.id);
    this.onConversationSelect.emit(conversation);
  }
}

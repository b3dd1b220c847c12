import { Injectable, inject } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import {
  type ChatColumn,
  ChatThreadInfoList,
  type ColumnOpenRequest,
  ColumnType,
  type GroupInfoRequest,
  isCloseShortcut,
  shows,
  SpecialColumnId,
} from '@core/columns';
import type { Conversation } from '@core/conversations/conversation';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import { KeyboardOwner, ShortcutRank } from '@ui/keyboard';
import { ShellBridge } from '@core/shell/shell-bridge';
import { DataShareService } from '@core/state/data-share.service';
import { ExtraOverlayRegistry } from '@core/state/extra-overlay-registry';
import { ThreadViews } from '@core/state/thread-views';
import { DbOperationService } from '@db/db-operation.service';
import { PageColumns } from './page-columns';

/** Opens and closes what a column shows besides its conversation, and the columns that have none. */
@Injectable()
export class SidePanels {
  private readonly columns = inject(ChatThreadInfoList);
  private readonly pageColumns = inject(PageColumns);
  private readonly dataShareService = inject(DataShareService);
  private readonly conversations = inject(ConversationListModel);
  private readonly conversationTable = inject(DbOperationService).conversationTable;
  private readonly extraOverlays = inject(ExtraOverlayRegistry);
  private readonly threadViews = inject(ThreadViews);

  constructor() {
    const [keyboard, { isInShell }] = [inject(KeyboardOwner), inject(ShellBridge)];
    keyboard.addShortcut(ShortcutRank.SidePanel, (event) => event.key === 'Escape' && this.closeThirdColumnIfVisible());
    keyboard.addShortcut(
      ShortcutRank.Page,
      (event) => isCloseShortcut(event, isInShell) && !event.repeat && this.closeEnabledColumn(),
    );
    this.conversations.deletedConversationIds$.pipe(takeUntilDestroyed()).subscribe((id) => this.onConversationDelete(id));
    this.dataShareService.userProfileRequested$.pipe(takeUntilDestroyed()).subscribe((record) => {
      // It would lie over the panel.
      this.threadViews.closeFloat();
      void this.updateUiInfoOnSecondColClick(record);
    });
  }

  /** Shows the information of a group or a contact. Its conversation opens with it, if this device knows one. */
  async updateUiInfoOnSecondColClick(record: GroupInfoRequest['selectedConversationThreadInfo']): Promise<void> {
    const id = record.conversationRefId || record.id;
    if (!this.columns.isConvoVisibleInUI(id)) {
      const conversation = this.conversations.getConversationById(id) ?? (await this.storedConversation(id));
      if (conversation) this.pageColumns.onConversationSelect(conversation);
    }
    this.showPanel(id, ColumnType.GroupInfo, { selectedConversationThreadInfo: record });
  }

  /** Shows a conversation's thread list, asked for from outside its column. */
  updateUiInfoOnConvoThreadsClick(conversation: Conversation): void {
    this.pageColumns.onConversationSelect(conversation);
    this.updateUiInfoOnMessageThreadsClick(conversation);
  }

  updateUiInfoOnMessageThreadsClick(conversation: Conversation): void {
    if (!this.columns.isConvoVisibleInUI(conversation.id)) this.columns.add({ conversation });
    this.showPanel(conversation.id, ColumnType.ThreadList, { openedConversation: conversation });
  }

  onConvoListOptionsSelect(option: SpecialColumnId): void {
    if (this.columns.getColumn(option)) this.columns.addBorderTransitionClass(option);
    else this.columns.add(option === SpecialColumnId.HIDDEN_CHATS ? { openHiddenChats: true } : { openAllThreadAndNotes: true });
    this.columns.addFocusToColumn(option);
  }

  /** Returns from a side panel to its conversation. */
  updateUiInfoOnThirdColClose(conversationId: string): void {
    // A panel that came without a conversation has nothing to return to.
    if (!this.columns.getColumn(conversationId)?.conversationInfo) return this.closeConversation(conversationId);
    this.columns.activate(conversationId, ColumnType.Conversation);
    this.columns.addFocusToColumn(conversationId);
  }

  closeConversation(conversationId: string): void {
    this.columns.remove(conversationId);
    this.ensureConversationOrLandingFallback();
  }

  /** When no conversation is left on screen, the columns that only stood beside one give way to the landing view. */
  private ensureConversationOrLandingFallback(): void {
    const all = this.columns.columns();
    if (all.some((column) => shows(column, 'conversationInfo'))) return;
    for (const { key, conversationInfo } of all) if (!conversationInfo) this.columns.remove(key);
  }

  /** The column is enabled first: in focus mode the panel would else take the place of the focused one, and its own be closed. */
  private showPanel(key: string, type: ColumnType, request: ColumnOpenRequest): void {
    this.columns.addFocusToColumn(key);
    this.columns.add(request);
    this.columns.activate(key, type);
  }

  /** The profile of its person goes too, from whichever column shows it. */
  private onConversationDelete(id: string): void {
    for (const column of this.columns.columns()) {
      const isAboutIt = shows(column, 'groupInfo') && column.groupInfo?.selectedConversationThreadInfo.id === id;
      if (isAboutIt) this.columns.activate(column.key, ColumnType.Conversation);
    }
    if (!this.columns.getColumn(id)) return;
    this.columns.withdraw(id);
    this.ensureConversationOrLandingFallback();
  }

  /** Only a column that shows a panel or a list comes here: a conversation or a thread takes the key itself. */
  private closeEnabledColumn(): boolean {
    const column = this.columns.enabledColumn();
    if (column) this.columns.remove(column.key);
    return !!column;
  }

  /** While a filter menu lies above the panel, the key is meant for that. */
  private closeThirdColumnIfVisible(): boolean {
    const open = this.columns.columns().filter(showsClosablePanel);
    const column = open.find(({ isDisabled }) => !isDisabled) ?? open.at(-1);
    if (!column || this.extraOverlays.hasActiveEntries()) return false;
    this.updateUiInfoOnThirdColClose(column.key);
    return true;
  }

  private async storedConversation(id: string): Promise<Conversation | undefined> {
    const record = await this.conversationTable.getById(id);
    return record ? this.conversations.addOrUpdate(record) : undefined;
  }
}

function showsClosablePanel(column: ChatColumn): boolean {
  return shows(column, 'groupInfo', 'threadListInfo');
}

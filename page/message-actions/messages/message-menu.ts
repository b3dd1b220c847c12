import { DOCUMENT, inject, Injectable } from '@angular/core';
import { ComposerEditor, ComposerSession } from '@chat-thread/composer';
import { ChatThreadState, ColumnScroll, MessageHighlights, MessageWindow, ReadReceipts } from '@chat-thread/core';
import { ThreadNavigation } from '@chat-thread/navigation';
import { MediaHydration } from '@chat-thread/render';
import { LoggerService } from '@core/logging/logger.service';
import { coerceToString } from '@core/messages/content-json';
import {
  canPostInGroup,
  contentOf,
  isGroupOwnerOrAdmin,
  isThreadAttachmentMessage,
  isThreadReply,
  quoteOf,
  type RelayJson,
} from '@core/records';
import { DataShareService } from '@core/state/data-share.service';
import { UserState } from '@core/state/user-state';
import { UtilityService } from '@core/utility.service';
import { type Anchor, Menus } from '@ui/overlays';
import { buildContextMenuForMessage, labelOf, type MenuFacts, type MenuOptionId } from './menu-rules';
import { MessageDeletion } from './message-deletion';
import { MessageOpeners } from './message-openers';
import { MessagePopovers } from './message-popovers';

/** After these the arrow keys go on from the message; after all others the keyboard returns to the composer. */
const KEEP_SELECTION: MenuOptionId[] = ['copy', 'delete'];

/** Opens the menu of a message, and carries out what is chosen. */
@Injectable()
export class MessageMenu {
  private readonly state = inject(ChatThreadState);
  private readonly window = inject(MessageWindow);
  private readonly highlights = inject(MessageHighlights);
  private readonly scroll = inject(ColumnScroll);
  private readonly receipts = inject(ReadReceipts);
  private readonly hydration = inject(MediaHydration);
  private readonly editor = inject(ComposerEditor);
  private readonly session = inject(ComposerSession);
  private readonly navigation = inject(ThreadNavigation);
  private readonly popovers = inject(MessagePopovers);
  private readonly deletion = inject(MessageDeletion);
  private readonly openers = inject(MessageOpeners);
  private readonly dataShareService = inject(DataShareService);
  private readonly users = inject(UserState);
  private readonly utilityService = inject(UtilityService);
  private readonly menus = inject(Menus);
  private readonly document = inject(DOCUMENT);
  private readonly loggerService = inject(LoggerService);

  async onRightClick(message: RelayJson, at: Anchor): Promise<void> {
    const selectedText = this.selectedTextOf(message);
    const facts = this.factsOf(message, !!selectedText);
    const items = buildContextMenuForMessage(message, facts).map((id) => ({
      label: labelOf(id, facts),
      value: id,
      danger: id === 'delete',
    }));
    if (items.length === 0) return;

    const choice = await this.popovers.about(message, this.menus.choose(at, items, { menuClass: 'vm-menu--message' }));
    if (!choice) return;
    if (!KEEP_SELECTION.includes(choice)) this.focusToTextEditor();
    try {
      await this.carryOut(choice, this.window.findLoadedMessageById(message.messageId) ?? message, selectedText);
    } catch (error) {
      this.loggerService.error(`ChatThread: "${choice}" failed for ${message.messageId}`, error);
    }
  }

  canDeleteMessageWithMenuRules(message: RelayJson): boolean {
    return buildContextMenuForMessage(message, this.factsOf(message, false)).includes('delete');
  }

  private factsOf(message: RelayJson, hasSelection: boolean): MenuFacts {
    const { state, users, dataShareService } = this;
    const [conversation, ownLinkId] = [state.currentSelectedConversation(), users.getCurrentUserLinkId()];
    const isShownRoot = state.isCurrentThreadRootMessage(message.messageId);
    return {
      ...state.facts(),
      // A root stays a message of the main line, also where its thread shows it.
      isRestrictedGroup: !isThreadReply(message) && !canPostInGroup(conversation, ownLinkId),
      isShownRoot,
      isOwn: state.isOwn(message),
      isAdmin: isGroupOwnerOrAdmin(conversation, ownLinkId),
      isNoteAttachment: state.isHeroNoteVariant() && isThreadAttachmentMessage(message),
      isMarkedUnread: dataShareService.markAsUnreadPerConversationMap.get(message.conversationRefId) === message.messageId,
      hasSelection,
      isDownloaded: this.hydration.isDownloaded(message),
    };
  }

  /** Read before the menu opens, since a click in it ends the selection. */
  private selectedTextOf({ messageId }: RelayJson): string {
    const [selection, row] = [this.document.getSelection(), this.scroll.elementOf(messageId)];
    return row && selection?.containsNode(row, true) ? selection.toString() : '';
  }

  private focusToTextEditor(): void {
    this.highlights.selection.set(null);
    this.editor.focusTextArea();
  }

  private async carryOut(choice: MenuOptionId, message: RelayJson, selectedText: string): Promise<void> {
    switch (choice) {
      case 'copy':
        return navigator.clipboard.writeText(this.utilityService.removeMentionIdFromMessage(message.msg, message));
      case 'selectedCopy':
        return navigator.clipboard.writeText(selectedText);
      case 'copyWeblink':
        return navigator.clipboard.writeText(coerceToString(contentOf(message).url));
      case 'forward':
        return this.openers.shareMediaFilesHandler(message, 'forward');
      case 'download':
        return this.hydration.downloadFileToDirectory(message);
      case 'showInFinder':
        return this.hydration.showDownloadedMessageInFolder(message);
      case 'edit':
        return this.session.handleEditOptionSelection(message);
      case 'info':
        return this.openers.openMessageInfo(message);
      case 'markAsUnread':
        return this.receipts.markAsUnreadMessage(message);
      case 'goToSource':
        return this.navigation.goToMessage(coerceToString(quoteOf(message).forwardedSourceMessageId), message.messageId);
      case 'createNote':
        return this.openers.onAddNoteClick(message);
      case 'delete':
        return this.deletion.deleteMessage(message);
    }
  }
}

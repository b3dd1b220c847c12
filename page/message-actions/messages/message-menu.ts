import { DOCUMENT, inject, Injectable } from '@angular/core';
import { ComposerEditor, ComposerSession } from '@chat-thread/composer';
import { ChatThreadState, ColumnScroll, MessageHighlights, MessageWindow, ReadReceipts } from '@chat-thread/core';
import { ThreadNavigation } from '@chat-thread/navigation';
import { MediaHydration } from '@chat-thread/render';
import { LoggerService } from '@core/logging/logger.service';
import { canPostInGroup, isGroupOwnerOrAdmin, isThreadAttachmentMessage, isThreadReply, type RelayJson } from '@core/records';
import { DataShareService } from '@core/state/data-share.service';
import { UserState } from '@core/state/user-state';
import { selectedText } from '@ui/markdown/message-clipboard';
import { type Anchor, Menus } from '@ui/overlays';
import { buildContextMenuForMessage, type MenuEntry, type MenuFacts, type MenuServices } from './menu-rules';
import { MessageDeletion } from './message-deletion';
import { MessageOpeners } from './message-openers';
import { MessagePopovers } from './message-popovers';

/** Opens the menu of a message, and carries out what is chosen. */
@Injectable()
export class MessageMenu {
  private readonly state = inject(ChatThreadState);
  private readonly window = inject(MessageWindow);
  private readonly highlights = inject(MessageHighlights);
  private readonly scroll = inject(ColumnScroll);
  private readonly hydration = inject(MediaHydration);
  private readonly editor = inject(ComposerEditor);
  private readonly popovers = inject(MessagePopovers);
  private readonly dataShareService = inject(DataShareService);
  private readonly users = inject(UserState);
  private readonly menus = inject(Menus);
  private readonly document = inject(DOCUMENT);
  private readonly loggerService = inject(LoggerService);
  private readonly services: MenuServices = {
    deletion: inject(MessageDeletion),
    hydration: this.hydration,
    navigation: inject(ThreadNavigation),
    openers: inject(MessageOpeners),
    receipts: inject(ReadReceipts),
    session: inject(ComposerSession),
    users: this.users,
  };

  /** While messages are ticked there is none: it would be about one of them alone. */
  async onRightClick(message: RelayJson, at: Anchor): Promise<void> {
    if (this.state.dragForwardMultiSelectActive()) return;
    const items = this.entriesOf(message, this.selectedTextOf(message)).map((entry) => ({ ...entry, value: entry }));
    if (items.length === 0) return;

    const choice = await this.popovers.about(message, this.menus.choose(at, items, { menuClass: 'vm-menu--message' }));
    if (!choice) return;
    if (!choice.keepsSelection) this.focusToTextEditor();
    try {
      await choice.run(this.window.findLoadedMessageById(message.messageId) ?? message);
    } catch (error) {
      this.loggerService.error(`ChatThread: "${choice.label}" failed for ${message.messageId}`, error);
    }
  }

  canDeleteMessageWithMenuRules(message: RelayJson): boolean {
    return this.entriesOf(message).some(({ danger }) => danger);
  }

  private entriesOf(message: RelayJson, selectedText = ''): MenuEntry[] {
    return buildContextMenuForMessage(message, this.factsOf(message, selectedText), this.services);
  }

  private factsOf(message: RelayJson, selectedText: string): MenuFacts {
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
      selectedText,
      isDownloaded: this.hydration.isDownloaded(message),
      hasFailed: this.hydration.hasFailed(message),
    };
  }

  /** Read before the menu opens, since a click in it ends the selection. */
  private selectedTextOf({ messageId }: RelayJson): string {
    const [selection, row] = [this.document.getSelection(), this.scroll.elementOf(messageId)];
    return row && selection?.containsNode(row, true) ? selectedText(selection) : '';
  }

  private focusToTextEditor(): void {
    this.highlights.selection.set(null);
    this.editor.focusTextArea();
  }
}

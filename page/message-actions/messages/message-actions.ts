import { inject, Injectable } from '@angular/core';
import { ComposerSession } from '@chat-thread/composer';
import type { ColumnActions } from '@chat-thread/core';
import { ThreadNavigation } from '@chat-thread/navigation';
import type { RelayJson } from '@core/records';
import type { Anchor } from '@ui/overlays';
import { DragSelection } from './drag/drag-selection';
import { MessageDrag } from './drag/message-drag';
import { MessageMenu } from './message-menu';
import { MessageOpeners } from './message-openers';
import { MessageReactions } from './message-reactions';

/** Passes what a column's views ask for on to the feature that does it. */
@Injectable()
export class MessageActions implements ColumnActions {
  private readonly session = inject(ComposerSession);
  private readonly navigation = inject(ThreadNavigation);
  private readonly reactions = inject(MessageReactions);
  private readonly openers = inject(MessageOpeners);
  private readonly menu = inject(MessageMenu);
  private readonly selection = inject(DragSelection);
  private readonly drag = inject(MessageDrag);

  onRightClick(message: RelayJson, at: Anchor): void {
    void this.menu.onRightClick(message, at);
  }

  onReplyButtonClick(message: RelayJson): void {
    this.session.onReplyButtonClick(message);
  }

  onAddNoteClick(message?: RelayJson): void {
    void this.openers.onAddNoteClick(message);
  }

  onMoreReactionClick(message: RelayJson, at: Element): void {
    void this.reactions.onMoreReactionClick(message, at);
  }

  sendReaction(message: RelayJson, emoji: string): void {
    void this.reactions.sendReaction(message, emoji);
  }

  openMessageReactions(message: RelayJson): void {
    this.reactions.openMessageReactions(message);
  }

  openMessageInfo(message: RelayJson): void {
    this.openers.openMessageInfo(message);
  }

  openReplies(message: RelayJson): void {
    this.navigation.openReplies(message);
  }

  goToRepliedMessage(reply: RelayJson): void {
    void this.navigation.goToRepliedMessage(reply);
  }

  openUserDetailsPopover(userId: string, at: Anchor): void {
    void this.openers.openUserDetailsPopover(userId, at);
  }

  handleMessagePrimaryAction(message: RelayJson, event: MouseEvent): void {
    void this.openers.handleMessagePrimaryAction(message, event);
  }

  onDragHandlePress(message: RelayJson, press: PointerEvent): void {
    void this.drag.onDragHandlePress(message, press);
  }

  onDragForwardCheckboxClick(message: RelayJson, isRange: boolean): void {
    this.selection.onDragForwardCheckboxClick(message, isRange);
  }

  onClickChatMessage(event: MouseEvent): void {
    void this.openers.onClickChatMessage(event);
  }
}

import type { RelayJson } from '@core/records';
import type { Anchor } from '@ui/overlays';

/** What the views of a column ask to have done to a message. Those who do it stand above them, so they come by this name. */
export abstract class ColumnActions {
  /** Opens the message's menu. */
  abstract onRightClick(message: RelayJson, at: Anchor): void;
  abstract onReplyButtonClick(message: RelayJson): void;
  /** Opens the window for a new note, made from the message if one is given. */
  abstract onAddNoteClick(message?: RelayJson): void;
  /** Offers the quick reactions, and from there all emoji. */
  abstract onMoreReactionClick(message: RelayJson, at: Element): void;
  /** Adds the user's reaction with this emoji, or takes it back. */
  abstract sendReaction(message: RelayJson, emoji: string): void;
  abstract openMessageReactions(message: RelayJson): void;
  abstract openMessageInfo(message: RelayJson): void;
  /** Opens the thread under this message. */
  abstract openReplies(message: RelayJson): void;
  abstract goToRepliedMessage(reply: RelayJson): void;
  /** For a member of the conversation, by user id or link id. */
  abstract openUserDetailsPopover(userId: string, at: Anchor): void;
  /** A click on a picture or a file. */
  abstract handleMessagePrimaryAction(message: RelayJson, event: MouseEvent): void;
  /** The primary button went down on the message's handle; it becomes a drag once the pointer moves. */
  abstract onDragHandlePress(message: RelayJson, press: PointerEvent): void;
  /** Ticks or unticks the message for dragging; as a range, all from the last ticked one to it. */
  abstract onDragForwardCheckboxClick(message: RelayJson, isRange: boolean): void;
  /** A click in a message's text. */
  abstract onClickChatMessage(event: MouseEvent): void;
}

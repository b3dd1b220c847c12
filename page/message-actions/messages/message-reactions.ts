import { inject, Injectable } from '@angular/core';
import { ComposerEditor } from '@chat-thread/composer';
import { ChatThreadState, LatestMessages, MessageWindow } from '@chat-thread/core';
import { LoggerService } from '@core/logging/logger.service';
import type { RelayJson } from '@core/records';
import { OutgoingMessages } from '@relay/outgoing/outgoing-messages';
import { EmojiPicker } from '@ui/editor/emoji-picker';
import { Overlays, Toasts } from '@ui/overlays';
import { MessageReactionModalComponent, ReactionStrip } from '@message-actions/dialogs';
import { MessagePopovers } from './message-popovers';

/** Picks, sends and takes back the user's reactions, and shows who reacted. */
@Injectable()
export class MessageReactions {
  private readonly state = inject(ChatThreadState);
  private readonly window = inject(MessageWindow);
  private readonly latest = inject(LatestMessages);
  private readonly editor = inject(ComposerEditor);
  private readonly popovers = inject(MessagePopovers);
  private readonly outgoing = inject(OutgoingMessages);
  private readonly overlays = inject(Overlays);
  private readonly toasts = inject(Toasts);
  private readonly loggerService = inject(LoggerService);

  /** Adds the user's reaction with this emoji, or takes it back. */
  async sendReaction(message: RelayJson, emoji: string): Promise<void> {
    const { state } = this;
    if (state.facts().isCutOff) return;
    // Under the last message the reaction would come to lie below the edge.
    const isLast = state.newestMessageLoaded() && this.window.newest()?.messageId === message.messageId;
    if (isLast) void this.latest.scrollToLastChatMessage();
    try {
      await this.outgoing.toggleReaction(state.currentSelectedConversation(), message, emoji, state.currentThreadRootMessage());
    } catch (error) {
      this.loggerService.error(`ChatThread: reacting to ${message.messageId} failed`, error);
      this.toasts.presentToast('Could not send the reaction');
    }
  }

  async onMoreReactionClick(message: RelayJson, at: Element): Promise<void> {
    const emoji = await this.popovers.about(message, this.chooseEmoji(at));
    if (!emoji) return;
    this.editor.focusTextArea();
    await this.sendReaction(message, emoji);
  }

  openMessageReactions(message: RelayJson): void {
    this.overlays.open(MessageReactionModalComponent, {
      ariaLabel: 'Reactions',
      inputs: {
        message,
        canUndo: !this.state.facts().isCutOff,
        onUndo: (emoji: string) => void this.sendReaction(message, emoji),
      },
    });
  }

  private async chooseEmoji(at: Element): Promise<string | undefined> {
    const quick = await this.overlays.open<string>(ReactionStrip, { at, isAbove: true, ariaLabel: 'Add reaction' }).didDismiss;
    if (quick.role !== 'more') return quick.data;

    const onChosen = (emoji: string): void => void picker.dismiss(emoji);
    const picker = this.overlays.open<string>(EmojiPicker, { at, isAbove: true, ariaLabel: 'Emoji', inputs: { onChosen } });
    return (await picker.didDismiss).data;
  }
}

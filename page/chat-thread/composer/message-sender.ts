import { inject, Injectable } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { LoggerService } from '@core/logging/logger.service';
import type { RelayJson } from '@core/records';
import { OutgoingMessages } from '@relay/outgoing/outgoing-messages';
import { Toasts } from '@ui/overlays';
import { ChatThreadState } from '../core';
import { ComposerDrafts } from './composer-drafts';
import { ComposerEditor } from './composer-editor';
import { ComposerSession } from './composer-session';
import { ComposerState } from './composer-state';

/** Sends what the composer holds. The message reaches the column like any other: by way of the store. */
@Injectable()
export class MessageSender {
  private readonly state = inject(ChatThreadState);
  private readonly composer = inject(ComposerState);
  private readonly editor = inject(ComposerEditor);
  private readonly drafts = inject(ComposerDrafts);
  private readonly session = inject(ComposerSession);
  private readonly outgoing = inject(OutgoingMessages);
  private readonly toasts = inject(Toasts);
  private readonly loggerService = inject(LoggerService);

  constructor() {
    this.editor.submit$.pipe(takeUntilDestroyed()).subscribe(() => void this.sendMessage());
  }

  /** The composer is free for the next message at once. A text that cannot be stored comes back into it. */
  async sendMessage(): Promise<void> {
    const [key, text] = [this.state.getThreadId(), this.editor.getMarkdownFromHtml().trim()];
    if (!key || !this.composer.canWrite()) return;
    const session = this.composer.replyWindowData();
    if (session?.isEditing) await this.updateMessageHandler(session.msgPayload, text);
    else if (text) await this.newMessageHandler(key, text, session?.msgPayload);
  }

  private async newMessageHandler(key: string, text: string, quoted: RelayJson | undefined): Promise<void> {
    const isCurrent = this.state.sameSwitch();
    this.session.reset();
    this.drafts.clear();
    try {
      const threadRoot = this.state.currentThreadRootMessage();
      await this.outgoing.sendText(this.state.currentSelectedConversation(), text, { threadRoot, quoted });
    } catch (error) {
      this.reportFailure(error);
      this.drafts.giveBack(key, text);
      if (quoted && isCurrent() && !this.composer.replyWindowData()) this.session.onReplyButtonClick(quoted);
    }
  }

  private async updateMessageHandler(target: RelayJson, text: string): Promise<void> {
    if (!text) return this.toasts.presentToast('Message cannot be empty', 2200);
    const isCurrent = this.state.sameSwitch();
    this.session.closeReplyUI();
    try {
      await this.outgoing.editText(this.state.currentSelectedConversation(), target, text);
    } catch (error) {
      this.reportFailure(error);
      if (isCurrent() && !this.composer.replyWindowData()) this.session.handleEditOptionSelection(target, text);
    }
  }

  private reportFailure(error: unknown): void {
    this.loggerService.error('ChatThread: error in saving message in message db', error);
    this.toasts.presentToast('Could not send the message');
  }
}

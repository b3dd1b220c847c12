import { inject, Injectable } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { LoggerService } from '@core/logging/logger.service';
import { OutgoingMessages } from '@relay/outgoing/outgoing-messages';
import { Toasts } from '@ui/overlays';
import { ChatThreadState } from '../core';
import { ComposerDrafts } from './composer-drafts';
import { ComposerEditor } from './composer-editor';
import { ComposerState } from './composer-state';

/** Sends what the composer holds. The message reaches the column like any other: by way of the store. */
@Injectable()
export class MessageSender {
  private readonly state = inject(ChatThreadState);
  private readonly composer = inject(ComposerState);
  private readonly editor = inject(ComposerEditor);
  private readonly drafts = inject(ComposerDrafts);
  private readonly outgoing = inject(OutgoingMessages);
  private readonly toasts = inject(Toasts);
  private readonly loggerService = inject(LoggerService);

  constructor() {
    this.editor.submit$.pipe(takeUntilDestroyed()).subscribe(() => void this.sendMessage());
  }

  /** The composer is free for the next message at once. A text that cannot be stored comes back into it. */
  async sendMessage(): Promise<void> {
    const [key, text] = [this.state.getThreadId(), this.editor.getMarkdownFromHtml().trim()];
    if (!key || !text || !this.composer.canWrite()) return;
    this.drafts.clear();
    try {
      await this.outgoing.sendText(this.state.currentSelectedConversation(), text, {
        threadRoot: this.state.currentThreadRootMessage(),
      });
    } catch (error) {
      this.loggerService.error('ChatThread: error in saving message in message db', error);
      this.drafts.giveBack(key, text);
      this.toasts.presentToast('Could not send the message');
    }
  }
}

import { inject, Injectable } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { isMedia } from '@core/files/file-kinds';
import { LoggerService } from '@core/logging/logger.service';
import { UploadBatches, WebLinkSender } from '@media';
import { type DraftOptions, OutgoingMessages } from '@relay/outgoing/outgoing-messages';
import { MessageTooLongError } from '@relay/publishing/message.service';
import { Toasts } from '@ui/overlays';
import { ChatThreadState } from '../core';
import { ComposerAttachments } from './composer-attachments';
import { ComposerDrafts } from './composer-drafts';
import { ComposerEditor } from './composer-editor';
import { ComposerSession } from './composer-session';
import { ComposerState } from './composer-state';
import { LinkPreview } from './link-preview';

/** Sends what the composer holds. The message reaches the column like any other: by way of the store. */
@Injectable()
export class MessageSender {
  private readonly state = inject(ChatThreadState);
  private readonly composer = inject(ComposerState);
  private readonly editor = inject(ComposerEditor);
  private readonly linkPreview = inject(LinkPreview);
  private readonly attachments = inject(ComposerAttachments);
  private readonly drafts = inject(ComposerDrafts);
  private readonly session = inject(ComposerSession);
  private readonly outgoing = inject(OutgoingMessages);
  private readonly batches = inject(UploadBatches);
  private readonly links = inject(WebLinkSender);
  private readonly toasts = inject(Toasts);
  private readonly loggerService = inject(LoggerService);

  constructor() {
    this.editor.submit$.pipe(takeUntilDestroyed()).subscribe(() => void this.sendMessage());
  }

  /** The composer is free for the next message at once. A text that cannot be stored comes back into it. */
  async sendMessage(): Promise<void> {
    const { composer } = this;
    const [key, text] = [this.state.getThreadId(), this.editor.getMarkdownFromHtml().trimEnd()];
    if (!key || !composer.canWrite()) return;
    const hasContent = !!text || composer.hasAttachments() || !!this.linkPreview.cardFor(text);
    if (!composer.isEditing()) return hasContent ? this.newMessageHandler(key, text) : undefined;
    return hasContent ? this.updateMessageHandler(text) : this.toasts.presentToast('Message cannot be empty', 2200);
  }

  private async newMessageHandler(key: string, text: string): Promise<void> {
    const isCurrent = this.state.sameSwitch();
    const quoted = this.composer.replyWindowData()?.msgPayload;
    const options = { quoted, threadRoot: this.state.currentThreadRootMessage(), layout: this.composer.mediaAttachmentLayout() };
    const sending = this.handOver(text, options);
    this.attachments.clearComposerAttachments();
    this.session.closeReplyUI();
    this.drafts.clear(sending);
    if (await sending) return;
    this.drafts.giveBack(key, text);
    if (!isCurrent() || this.composer.replyWindowData()) return;
    if (quoted) this.session.onReplyButtonClick(quoted);
    else if (options.layout) this.session.activateThreadAttachmentComposer();
  }

  private async updateMessageHandler(text: string): Promise<void> {
    const isCurrent = this.state.sameSwitch();
    const edited = this.composer.replyWindowData()!.msgPayload;
    const sending = this.handOver(text, { edited });
    this.session.closeReplyUI();
    if (!(await sending) && isCurrent() && !this.composer.replyWindowData()) this.session.handleEditOptionSelection(edited, text);
  }

  /** Reads the composer before it first waits. Answers whether a message came of it; if not, the person has been told. */
  private async handOver(text: string, options: DraftOptions): Promise<boolean> {
    const conversation = this.state.currentSelectedConversation();
    const [files, card, { edited }] = [this.composer.draftFiles(), this.linkPreview.cardFor(text), options];
    if (files.length > 0) return this.uploadAndSendMediaMsg(files, text, options);
    try {
      if (card && !card.keptOf) await this.links.send(conversation, text, card, options);
      else if (!edited) await this.outgoing.sendText(conversation, text, options);
      else {
        const dropsAttachment = isMedia(edited.contentType) && !card && !this.composer.keptAttachment();
        await this.outgoing.editText(conversation, edited, text, { dropsAttachment });
      }
      return true;
    } catch (error) {
      this.reportFailure(error);
      return false;
    }
  }

  private async uploadAndSendMediaMsg(files: readonly File[], caption: string, options: DraftOptions): Promise<boolean> {
    const conversation = this.state.currentSelectedConversation();
    const isActualSize = this.composer.composerActualSizeAll();
    return (await this.batches.send(conversation, files, { ...options, caption, isActualSize })) > 0;
  }

  private reportFailure(error: unknown): void {
    this.loggerService.error('ChatThread: error in saving message in message db', error);
    const isTooLong = error instanceof MessageTooLongError;
    this.toasts.presentToast(
      isTooLong ? 'This text is too long for a message. Send it as a file.' : 'Could not send the message',
    );
  }
}

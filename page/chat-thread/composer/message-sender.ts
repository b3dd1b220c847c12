import { inject, Injectable } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { isMedia } from '@core/files/file-kinds';
import { LoggerService } from '@core/logging/logger.service';
import type { RelayJson } from '@core/records';
import type { MessageDraft } from '@db/drafts';
import { UploadBatches, WebLinkSender } from '@media';
import { type DraftOptions, OutgoingMessages } from '@relay/outgoing/outgoing-messages';
import { MessageTooLongError } from '@relay/publishing/message.service';
import { readAlike } from '@ui/markdown/editor-html';
import { finished } from '@ui/markdown/message-syntax';
import { Toasts } from '@ui/overlays';
import { ChatThreadState } from '../core';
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

  /** The composer is free for the next message at once. What cannot be stored comes back into it. */
  async sendMessage(): Promise<void> {
    const { composer } = this;
    const [key, text] = [this.state.getThreadId(), finished(this.editor.getMarkdownFromHtml())];
    if (!key || !composer.canWrite()) return;
    const draft = composer.draft();
    const hasContent = !!text || composer.hasAttachments() || !!this.linkPreview.cardFor(text);
    if (!hasContent) return draft.edit ? this.toasts.presentToast('Message cannot be empty', 2200) : undefined;
    if (draft.edit && this.isUnchanged(draft.edit.message, text)) return this.session.closeReplyUI();
    const sending = this.handOver(text, draft.edit ? { edited: draft.edit.message } : this.optionsOf(draft), key);
    this.drafts.clear(sending);
    if (!(await sending)) this.drafts.giveBack(key, draft, text);
  }

  private isUnchanged(edited: RelayJson, text: string): boolean {
    const card = this.linkPreview.cardFor(text);
    const addsAttachment = this.composer.draftFiles().length > 0 || (!!card && !card.keptOf);
    return !addsAttachment && !this.dropsAttachment(edited, text) && readAlike(text, finished(edited.msg));
  }

  private dropsAttachment({ contentType }: RelayJson, text: string): boolean {
    return isMedia(contentType) && !this.linkPreview.cardFor(text) && !this.composer.keptAttachment();
  }

  private optionsOf({ quoted, layout }: MessageDraft): DraftOptions {
    return { quoted, layout, threadRoot: this.state.currentThreadRootMessage() };
  }

  /** Reads the composer before it first waits. Answers whether a message came of it; if not, the person has been told. */
  private async handOver(text: string, place: DraftOptions, draftId: string): Promise<boolean> {
    const conversation = this.state.currentSelectedConversation();
    const [files, card, { edited }] = [this.composer.draftFiles(), this.linkPreview.cardFor(text), place];
    const options = { ...place, draftId };
    try {
      if (files.length > 0) {
        const isActualSize = this.composer.composerActualSizeAll();
        return (await this.batches.send(conversation, files, { ...options, caption: text, isActualSize })).length > 0;
      }
      if (card && !card.keptOf) await this.links.send(conversation, text, card, options);
      else if (!edited) await this.outgoing.sendText(conversation, text, options);
      else {
        const dropsAttachment = this.dropsAttachment(edited, text);
        await this.outgoing.editText(conversation, edited, text, { dropsAttachment, draftId });
      }
      return true;
    } catch (error) {
      this.reportFailure(error);
      return false;
    }
  }

  private reportFailure(error: unknown): void {
    this.loggerService.error('ChatThread: error in saving message in message db', error);
    const isTooLong = error instanceof MessageTooLongError;
    this.toasts.presentToast(
      isTooLong ? 'This text is too long for a message. Send it as a file.' : 'Could not send the message',
    );
  }
}

import { effect, inject, Injectable } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { isTombstone, MessageLayout, type RelayJson } from '@core/records';
import { DbOperationService } from '@db/db-operation.service';
import { MessageWindow } from '../core';
import { ComposerDrafts } from './composer-drafts';
import { ComposerEditor } from './composer-editor';
import { ComposerState } from './composer-state';
import { LinkPreview } from './link-preview';

/** Begins and ends a reply, an edit or an attachment. What had been written before an edit waits as the draft, and returns after it. */
@Injectable()
export class ComposerSession {
  private readonly composer = inject(ComposerState);
  private readonly editor = inject(ComposerEditor);
  private readonly linkPreview = inject(LinkPreview);
  private readonly drafts = inject(ComposerDrafts);

  constructor() {
    inject(MessageWindow)
      .removed$.pipe(takeUntilDestroyed())
      .subscribe((messageId) => {
        if (messageId === this.composer.replyWindowData()?.msgPayload.messageId) this.closeReplyUI();
      });
    inject(DbOperationService)
      .messageTable.onMessageDbChanges()
      .pipe(takeUntilDestroyed())
      .subscribe((message) => this.follow(message));
    effect(() => {
      if (this.composer.isShutOut()) this.reset();
    });
  }

  onReplyButtonClick(message: RelayJson): void {
    this.closeReplyUI();
    this.composer.replyWindowData.set({ msgPayload: message, isEditing: false });
    this.editor.focusTextArea();
  }

  handleEditOptionSelection(message: RelayJson, text = message.msg): void {
    this.drafts.save();
    this.reset();
    this.composer.editFiles.set(null);
    this.composer.replyWindowData.set({ msgPayload: message, isEditing: true });
    this.linkPreview.applyWebLinkEditState(message);
    this.editor.setComposerMarkdownValue(text);
    this.editor.focusTextArea();
  }

  /** What is sent next becomes an attachment of the thread's root. What has been written or chosen so far stays. */
  activateThreadAttachmentComposer(): void {
    this.closeReplyUI();
    this.composer.mediaAttachmentLayout.set(MessageLayout.note);
    this.editor.focusTextArea();
  }

  /** Ends a reply, whose text stays, or an edit, whose text goes. */
  closeReplyUI(): void {
    const wasEditing = this.composer.isEditing();
    this.reset();
    if (wasEditing) this.drafts.restore();
  }

  /** Leaves the text to the caller. */
  reset(): void {
    this.composer.replyWindowData.set(null);
    this.composer.mediaAttachmentLayout.set(undefined);
  }

  /** A reply quotes its message as it reads when the reply is sent. */
  private follow(message: RelayJson): void {
    const session = this.composer.replyWindowData();
    if (session?.msgPayload.messageId !== message.messageId) return;
    if (isTombstone(message)) this.closeReplyUI();
    else this.composer.replyWindowData.set({ ...session, msgPayload: message });
  }
}

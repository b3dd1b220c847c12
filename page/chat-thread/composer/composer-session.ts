import { inject, Injectable } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { isTombstone, MessageLayout, type RelayJson } from '@core/records';
import { DbOperationService } from '@db/db-operation.service';
import { Drafts, type MessageDraft } from '@db/drafts';
import { ChatThreadState, MessageWindow } from '../core';
import { ComposerDrafts } from './composer-drafts';
import { ComposerEditor } from './composer-editor';
import { ComposerState } from './composer-state';

/** Begins and ends a reply, an edit or an attachment. What had been written before an edit waits as the draft, and returns after it. */
@Injectable()
export class ComposerSession {
  private readonly state = inject(ChatThreadState);
  private readonly composer = inject(ComposerState);
  private readonly editor = inject(ComposerEditor);
  private readonly drafts = inject(ComposerDrafts);
  private readonly keptDrafts = inject(Drafts);
  private readonly messageTable = inject(DbOperationService).messageTable;

  constructor() {
    inject(MessageWindow)
      .removed$.pipe(takeUntilDestroyed())
      .subscribe((messageId) => {
        if (messageId === this.composer.replyWindowData()?.msgPayload.messageId) this.closeReplyUI();
      });
    this.messageTable
      .onMessageDbChanges()
      .pipe(takeUntilDestroyed())
      .subscribe((message) => this.follow(message));
  }

  onReplyButtonClick(message: RelayJson): void {
    this.closeReplyUI();
    this.keep({ quoted: message, layout: undefined });
    this.editor.focusTextArea();
  }

  handleEditOptionSelection(message: RelayJson, text = message.unsentText ?? message.msg): void {
    this.drafts.save();
    this.keep({ edit: { message, text, replacement: null } });
    this.drafts.restore();
    // From here on the draft has it.
    if (message.unsentText)
      void this.messageTable.updateFieldsInMessageDB({ messageId: message.messageId, unsentText: undefined });
    this.catchUp();
    this.editor.focusTextArea();
  }

  /** What is sent next becomes an attachment of the thread's root. What has been written or chosen so far stays. */
  activateThreadAttachmentComposer(): void {
    this.closeReplyUI();
    this.keep({ layout: MessageLayout.note });
    this.editor.focusTextArea();
  }

  resetMediaAttachmentLayout(): void {
    if (this.composer.mediaAttachmentLayout()) this.keep({ layout: undefined });
  }

  /** Ends an edit, whose text goes, or else a reply or an attachment, whose text stays. */
  closeReplyUI(): void {
    const { edit, quoted, layout } = this.composer.draft();
    if (edit) {
      this.keep({ edit: null });
      this.drafts.restore();
    } else if (quoted || layout) this.keep({ quoted: null, layout: undefined });
  }

  /** The message that is answered or edited may have been changed or deleted while nobody followed it. */
  catchUp(): void {
    const message = this.composer.replyWindowData()?.msgPayload;
    if (!message) return;
    const isCurrent = this.state.sameSwitch();
    void this.messageTable.getById(message.messageId).then((stored) => {
      if (!isCurrent() || this.composer.replyWindowData()?.msgPayload !== message) return;
      if (stored) this.follow(stored);
      else this.closeReplyUI();
    });
  }

  private keep(changes: Partial<MessageDraft>): void {
    this.keptDrafts.setDraft(this.state.getThreadId() ?? '', changes);
  }

  /** A reply quotes its message as it reads when the reply is sent. */
  private follow(message: RelayJson): void {
    const { edit, quoted } = this.composer.draft();
    if ((edit?.message ?? quoted)?.messageId !== message.messageId) return;
    if (isTombstone(message)) this.closeReplyUI();
    else this.keep(edit ? { edit: { ...edit, message } } : { quoted: message });
  }
}

import { effect, inject, Injectable, untracked } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { isTombstone, MessageLayout, type RelayJson } from '@core/records';
import { Drafts, type MessageDraft } from '@core/state/drafts';
import { DbOperationService } from '@db/db-operation.service';
import { ChatThreadState, MessageWindow } from '../core';
import { ComposerDrafts } from './composer-drafts';
import { ComposerEditor } from './composer-editor';
import { ComposerState } from './composer-state';
import { LinkPreview } from './link-preview';

/** Begins and ends a reply, an edit or an attachment. What had been written before an edit waits as the draft, and returns after it. */
@Injectable()
export class ComposerSession {
  private readonly state = inject(ChatThreadState);
  private readonly composer = inject(ComposerState);
  private readonly editor = inject(ComposerEditor);
  private readonly linkPreview = inject(LinkPreview);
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
    effect(() => {
      if (this.state.getThreadId() && this.composer.isShutOut()) untracked(() => this.giveUp());
    });
  }

  onReplyButtonClick(message: RelayJson): void {
    this.closeReplyUI();
    this.resetMediaAttachmentLayout();
    this.composer.replyWindowData.set({ msgPayload: message, isEditing: false });
    this.editor.focusTextArea();
  }

  handleEditOptionSelection(message: RelayJson, text = message.msg): void {
    this.drafts.save();
    this.openEdit({ message, text, replacement: null });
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
    const wasEditing = this.composer.isEditing();
    this.composer.replyWindowData.set(null);
    if (wasEditing) this.drafts.restore();
    else this.resetMediaAttachmentLayout();
  }

  /** The column moves on, its draft saved: a reply ends, while an edit and an attachment that was begun wait for `resume`. */
  suspend(): void {
    const [session, { msg, files }] = [this.composer.replyWindowData(), this.composer.draft()];
    if (session?.isEditing) {
      const text = this.editor.getMarkdownFromHtml();
      this.keep({ edit: { message: session.msgPayload, text, replacement: this.composer.editFiles() } });
    }
    if (!msg && files.length === 0) this.resetMediaAttachmentLayout();
    this.composer.replyWindowData.set(null);
  }

  resume(): void {
    const { edit } = this.composer.draft();
    if (!edit) return;
    this.keep({ edit: null });
    if (this.composer.isShutOut()) return;
    this.openEdit(edit);
    if (edit.text !== edit.message.msg) this.linkPreview.detect();
  }

  /** The message may have been changed or deleted while nobody followed it. */
  private openEdit({ message, text, replacement }: NonNullable<MessageDraft['edit']>): void {
    const session = { msgPayload: message, isEditing: true };
    this.composer.editFiles.set(replacement);
    this.composer.replyWindowData.set(session);
    this.linkPreview.applyWebLinkEditState(message);
    this.editor.setComposerMarkdownValue(text);
    void this.messageTable.getById(message.messageId).then((stored) => {
      if (this.composer.replyWindowData() !== session) return;
      if (stored) this.follow(stored);
      else this.closeReplyUI();
    });
  }

  private giveUp(): void {
    this.composer.replyWindowData.set(null);
    this.keptDrafts.deleteDraftFromMap(this.state.getThreadId() ?? '');
    this.drafts.clear();
  }

  private keep(changes: Partial<MessageDraft>): void {
    this.keptDrafts.setDraft(this.state.getThreadId() ?? '', changes);
  }

  /** A reply quotes its message as it reads when the reply is sent. */
  private follow(message: RelayJson): void {
    const session = this.composer.replyWindowData();
    if (session?.msgPayload.messageId !== message.messageId) return;
    if (isTombstone(message)) this.closeReplyUI();
    else this.composer.replyWindowData.set({ ...session, msgPayload: message });
  }
}

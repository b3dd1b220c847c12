import { computed, DOCUMENT, inject, Injectable } from '@angular/core';
import { Drafts } from '@db/drafts';
import { chooseAsDocuments, isMedia } from '@media';
import { Alerts } from '@ui/overlays';
import { ChatThreadState } from '../core';
import { ComposerEditor } from './composer-editor';
import { ComposerState } from './composer-state';

const MAX_COMPOSER_ATTACHMENTS = 30;
/** Bytes: 1.01 GB. */
const MAX_COMPOSER_FILE_SIZE = 1_084_479_242;

/** The files in the composer: picked, dropped or pasted. They belong to the draft, except for the one file of an edit. */
@Injectable()
export class ComposerAttachments {
  private readonly state = inject(ChatThreadState);
  private readonly composer = inject(ComposerState);
  private readonly editor = inject(ComposerEditor);
  private readonly drafts = inject(Drafts);
  private readonly alerts = inject(Alerts);
  private readonly document = inject(DOCUMENT);

  /** The picker that is open. It is in no document, so nothing else would keep it alive. */
  private picker?: HTMLInputElement;

  readonly canAcceptComposerFileDrops = this.composer.canWrite;
  readonly shouldShowComposerActualSizeToggle = computed(() => this.composer.draftFiles().some((file) => isMedia(file)));

  /** Opens the system's file dialog. Answers whether files were chosen; call it while a press is being handled. */
  async pickFiles({ accept = '', areDocuments = false } = {}): Promise<boolean> {
    const isCurrent = this.state.sameSwitch();
    const picker = (this.picker = Object.assign(this.document.createElement('input'), { type: 'file', multiple: true, accept }));
    await new Promise((resolve) => {
      picker.onchange = picker.oncancel = resolve;
      picker.click();
    });
    if (this.picker === picker) this.picker = undefined;
    const files = isCurrent() ? [...(picker.files ?? [])] : [];
    if (areDocuments) chooseAsDocuments(files);
    this.attachFilesToComposer(files);
    return files.length > 0;
  }

  /** What doesn't fit is named in an alert, and the rest is added. */
  attachFilesToComposer(files: readonly File[]): void {
    if (files.length === 0 || !this.canAcceptComposerFileDrops()) return;
    const present = this.composer.isEditing() ? [] : this.composer.draftFiles();
    const room = this.composer.isEditing() ? 1 : Math.max(0, MAX_COMPOSER_ATTACHMENTS - present.length);
    if (files.length > room) this.presentNoRoomAlert();
    const accepted = files.slice(0, room).filter((file) => this.checkSize(file));
    if (accepted.length > 0) this.setFiles([...present, ...accepted]);
    this.editor.focusTextArea();
  }

  removeComposerAttachment(index: number): void {
    this.setFiles(this.composer.draftFiles().toSpliced(index, 1));
  }

  /** In an edit, this also gives up the message's own file. */
  clearComposerAttachments(): void {
    if (this.composer.hasAttachments()) this.setFiles([]);
  }

  toggleComposerActualSizeAll(): void {
    this.setFiles(this.composer.draftFiles(), !this.composer.composerActualSizeAll());
  }

  private setFiles(files: readonly File[], isActualSize = files.length > 0 && this.composer.composerActualSizeAll()): void {
    const [attached, { edit }] = [{ files, isActualSize }, this.composer.draft()];
    this.drafts.setDraft(this.state.getThreadId() ?? '', edit ? { edit: { ...edit, replacement: attached } } : attached);
  }

  private checkSize({ name, size }: File): boolean {
    if (size <= MAX_COMPOSER_FILE_SIZE) return true;
    void this.alerts.present({ header: 'File too large', message: `${name} is too large to attach.` });
    return false;
  }

  private presentNoRoomAlert(): void {
    void this.alerts.present(
      this.composer.isEditing()
        ? { header: 'Edit attachment', message: 'You can replace an edited message with one attachment at a time.' }
        : { header: 'Too many attachments', message: `You can attach up to ${MAX_COMPOSER_ATTACHMENTS} items at a time.` },
    );
  }
}

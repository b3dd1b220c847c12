import { afterRenderEffect, DestroyRef, DOCUMENT, inject, Injectable, signal, untracked } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { ChatThreadInfoList } from '@core/columns';
import { LoggerService } from '@core/logging/logger.service';
import { DataShareService } from '@core/state/data-share.service';
import { UserState } from '@core/state/user-state';
import type { EditorHost, Mentionable, TextFormat } from '@ui/editor/editor-host';
import type { RichEditor } from '@ui/editor/rich-editor';
import { Overlays } from '@ui/overlays';
import { Subject } from 'rxjs';
import { ChatThreadState, ColumnConversation } from '../core';
import { ComposerState } from './composer-state';

/** A column's editor: its text as Markdown, its commands, its mentions, and when it has the keyboard. */
@Injectable()
export class ComposerEditor {
  private readonly state = inject(ChatThreadState);
  private readonly composer = inject(ComposerState);
  private readonly conversation = inject(ColumnConversation);
  private readonly columns = inject(ChatThreadInfoList);
  private readonly users = inject(UserState);
  private readonly overlays = inject(Overlays);
  private readonly loggerService = inject(LoggerService);
  private readonly document = inject(DOCUMENT);
  private readonly destroyRef = inject(DestroyRef);

  /** The view mounts this, so text, caret and undo history survive when the composer moves. */
  readonly element = this.document.createElement('div');
  /** Enter was pressed. */
  readonly submit$ = new Subject<void>();
  /** The person changed the text. */
  readonly changed$ = new Subject<void>();

  private readonly editor = signal<RichEditor | null>(null);
  /** The text while there is no editor to hold it: before its code is loaded, and after the column has closed. */
  private heldText = '';

  constructor() {
    this.load().catch((error) => this.loggerService.error('ChatThread: the editor could not be loaded', error));
    this.destroyRef.onDestroy(() => this.unload());
    afterRenderEffect(() => {
      const isActive = !this.state.isCurrentColumnDisabled() && this.composer.canWrite() && !this.composer.isSuspended();
      this.state.getThreadId();
      if (this.editor()) untracked(() => (isActive ? this.focusUnlessBusy() : this.blurTextArea()));
    });
    inject(DataShareService)
      .chatThreadComposerFocusRequest$.pipe(takeUntilDestroyed())
      .subscribe(({ conversationId }) => {
        if (conversationId === this.state.getThreadId()) this.focusTextArea();
      });
  }

  getMarkdownFromHtml(): string {
    return this.editor()?.getMarkdown() ?? this.heldText;
  }

  /** Replaces the text and the undo history, and leaves the caret at the end. */
  setComposerMarkdownValue(markdown: string): void {
    this.heldText = markdown;
    this.editor()?.setMarkdown(markdown);
  }

  insertTextIntoEditorAtCurrentCursorPos(text: string): void {
    this.editor()?.insertText(text);
    this.focusTextArea();
  }

  toggleFormat(format: TextFormat): void {
    this.editor()?.toggle(format);
  }

  /** Only the enabled column takes the keyboard. */
  focusTextArea(): void {
    if (!this.state.isCurrentColumnDisabled()) this.editor()?.focus();
  }

  blurTextArea(): void {
    this.editor()?.blur();
  }

  /** A dialog over the column keeps the keyboard, and so does text that the person has just selected in this column. */
  private focusUnlessBusy(): void {
    const selection = this.document.getSelection();
    const isSelecting = !selection?.isCollapsed && this.element.closest('chat-thread')?.contains(selection?.anchorNode ?? null);
    const top = this.overlays.getTop();
    const isCovered = top && !this.document.getElementById(top.id)?.contains(this.element);
    if (!isCovered && !isSelecting) this.focusTextArea();
  }

  private async load(): Promise<void> {
    const { RichEditor } = await import('@ui/editor/rich-editor');
    if (this.destroyRef.destroyed) return;
    const editor = new RichEditor(this.element, this.host());
    editor.setMarkdown(this.heldText);
    this.editor.set(editor);
  }

  private unload(): void {
    this.heldText = this.getMarkdownFromHtml();
    this.editor()?.destroy();
    this.editor.set(null);
  }

  private host(): EditorHost {
    return {
      placeholder: 'Type a message',
      getFeedItems: (query) => this.getFeedItems(query),
      nameOf: (id) => this.users.getMentionName(id),
      onSubmit: () => this.submit$.next(),
      onChange: () => this.changed$.next(),
      onFocus: () => {
        if (this.state.isCurrentColumnDisabled()) this.columns.addFocusToColumn(this.state.getColumnFocusId());
      },
      onFormats: (formats) => this.composer.activeFormats.set(formats),
      onSuggestions: (suggestions) => this.composer.mentionSuggestions.set(suggestions),
    };
  }

  private getFeedItems(query: string): Mentionable[] {
    return this.conversation
      .optionList()
      .map(({ id, linkId, fullName, photo }) => ({ id: linkId ?? id, name: fullName ?? '', photo }))
      .filter(({ name }) => name.toLowerCase().includes(query.toLowerCase()));
  }
}

import {
  afterRenderEffect,
  computed,
  DestroyRef,
  DOCUMENT,
  effect,
  ElementRef,
  inject,
  Injectable,
  signal,
  untracked,
} from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { ChatThreadInfoList } from '@core/columns';
import { KeyboardOwner } from '@ui/keyboard';
import { LoggerService } from '@core/logging/logger.service';
import { DataShareService } from '@core/state/data-share.service';
import { UserState } from '@core/state/user-state';
import type { EditorHost } from '@ui/editor/editor-host';
import { DirectoryEntries } from '@groups';
import { PlainEditor } from '@ui/editor/plain-editor';
import type { RichEditor } from '@ui/editor/rich-editor';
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
  private readonly entries = inject(DirectoryEntries);
  private readonly users = inject(UserState);
  private readonly keyboard = inject(KeyboardOwner);
  private readonly loggerService = inject(LoggerService);
  private readonly document = inject(DOCUMENT);
  private readonly destroyRef = inject(DestroyRef);

  /** The view mounts this, so text, caret and undo history survive when the composer moves. */
  readonly element = this.document.createElement('div');
  /** Enter was pressed. */
  readonly submit$ = new Subject<void>();
  /** The person changed the text. */
  readonly changed$ = new Subject<void>();
  /** The person took all of the text out. */
  readonly cleared$ = new Subject<void>();

  /** Holds the text before the rich editor's code is loaded, and after the column has closed. */
  private readonly plain = new PlainEditor(this.element, this.host());
  readonly rich = signal<RichEditor | null>(null);
  private readonly editor = computed(() => this.rich() ?? this.plain);

  constructor() {
    this.load().catch((error) => this.loggerService.error('ChatThread: the editor could not be loaded', error));
    this.destroyRef.onDestroy(() => this.unload());
    const place = inject<ElementRef<Element>>(ElementRef).nativeElement;
    const target = {
      place,
      isText: true,
      isOpen: () => this.composer.isActive(),
      take: () => this.focusTextArea(),
      preview: (signs: string) => this.rich()?.preview(signs),
      insert: (signs: string) => this.editor().insertText(signs),
    };
    this.keyboard.addTarget(target);
    const followColumn = () => {
      const isActive = this.composer.isActive();
      this.state.getThreadId();
      untracked(() => {
        if (!isActive) return this.blurTextArea();
        this.keyboard.bringUpDraft();
        this.keyboard.enter(target);
      });
    };
    // Taking the keyboard lays the page out. An editor that is on screen already does so before the column has changed.
    effect(followColumn);
    afterRenderEffect(followColumn);
    inject(DataShareService)
      .chatThreadComposerFocusRequest$.pipe(takeUntilDestroyed())
      .subscribe(({ conversationId }) => {
        if (conversationId === this.state.getThreadId()) this.focusTextArea();
      });
  }

  /** It may end in a blank or in empty lines, after which the person goes on. */
  getMarkdownFromHtml(): string {
    return this.editor().getDraft();
  }

  /** Replaces the text and the undo history, and leaves the caret at the end. */
  setComposerMarkdownValue(markdown: string): void {
    this.editor().setMarkdown(markdown);
    if (markdown) this.keyboard.bringUpDraft();
  }

  insertTextIntoEditorAtCurrentCursorPos(text: string): void {
    this.editor().insertText(text);
    this.focusTextArea();
  }

  /** Only the enabled column takes the keyboard, and only if it may move. */
  focusTextArea(): void {
    if (!this.state.isCurrentColumnDisabled() && this.keyboard.mayMove()) this.editor().focus();
  }

  blurTextArea(): void {
    this.editor().blur();
  }

  enableColumn(): void {
    if (this.state.isCurrentColumnDisabled()) this.columns.addFocusToColumn(this.state.getColumnFocusId());
  }

  /** Somebody else has taken away what is being written here: the rest of it, and its Enter, must not go into another message. */
  withdraw(): void {
    if (!this.composer.isActive()) return;
    this.keyboard.withdraw(this.element);
    this.blurTextArea();
  }

  private async load(): Promise<void> {
    const { RichEditor } = await import('@ui/editor/rich-editor');
    if (this.destroyRef.destroyed) return;
    const editor = new RichEditor(this.element, this.host());
    editor.setMarkdown(this.plain.getDraft());
    if (this.plain.hasFocus) editor.focus();
    this.plain.destroy();
    this.rich.set(editor);
  }

  private unload(): void {
    this.plain.setMarkdown(this.getMarkdownFromHtml());
    this.editor().destroy();
    this.rich.set(null);
  }

  private host(): EditorHost {
    return {
      placeholder: 'Type a message',
      getFeedItems: (query) => this.entries.mentionable(this.conversation.optionList(), query),
      nameOf: (id) => this.users.getMentionName(id),
      onSubmit: () => this.submit$.next(),
      onChange: () => this.changed$.next(),
      onCleared: () => this.cleared$.next(),
      onFocus: () => this.enableColumn(),
      onFormats: (formats) => this.composer.activeFormats.set(formats),
      onSuggestions: (suggestions) => this.composer.mentionSuggestions.set(suggestions),
    };
  }
}

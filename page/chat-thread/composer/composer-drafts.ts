import { DestroyRef, inject, Injectable } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { Drafts } from '@core/state/drafts';
import { ChatThreadState, Presence } from '../core';
import { ComposerEditor } from './composer-editor';
import { ComposerState } from './composer-state';
import { LinkPreview } from './link-preview';

const TYPING_PAUSE_MS = 300;

/** Keeps what was written and not sent, and tells the other side that the user is typing. */
@Injectable()
export class ComposerDrafts {
  private readonly state = inject(ChatThreadState);
  private readonly composer = inject(ComposerState);
  private readonly editor = inject(ComposerEditor);
  private readonly linkPreview = inject(LinkPreview);
  private readonly presence = inject(Presence);
  private readonly drafts = inject(Drafts);
  private readonly destroyRef = inject(DestroyRef);

  private pauseTimer?: ReturnType<typeof setTimeout>;
  /** What came back last, so that several failed messages return in their order. */
  private givenBack = '';

  constructor() {
    this.editor.changed$.pipe(takeUntilDestroyed()).subscribe(() => {
      clearTimeout(this.pauseTimer);
      this.pauseTimer = setTimeout(() => this.onTypingPause(), TYPING_PAUSE_MS);
    });
  }

  /** Under the key that the column has now: call it before a switch. The text of an edit is no draft. */
  save(): void {
    clearTimeout(this.pauseTimer);
    const key = this.state.getThreadId();
    const msg = this.editor.getMarkdownFromHtml();
    if (this.composer.isEditing()) return;
    if (key && msg !== this.drafts.getMsgDraftFromMap(key).msg) this.drafts.setDraft(key, { msg });
  }

  /** Call it in the same turn as the switch, so that no key can fall between the two. */
  restore(): void {
    this.editor.setComposerMarkdownValue(this.composer.draft().msg);
    this.linkPreview.cancelLinkPreview();
    this.linkPreview.detect();
  }

  clear(): void {
    clearTimeout(this.pauseTimer);
    this.editor.setComposerMarkdownValue('');
    this.linkPreview.cancelLinkPreview();
    this.drafts.setDraft(this.state.getThreadId() ?? '', { msg: '' });
  }

  /** Puts a text that could not be sent before whatever was written since, also when the column has moved on. */
  giveBack(key: string, text: string): void {
    if (!text) return;
    const isShown = key === this.state.getThreadId() && !this.destroyRef.destroyed && !this.composer.isEditing();
    if (isShown) this.save();
    const { msg } = this.drafts.getMsgDraftFromMap(key);
    const earlier = msg.startsWith(this.givenBack) ? this.givenBack : '';
    this.givenBack = `${earlier}\n${text}`.trimStart();
    this.drafts.setDraft(key, { msg: `${this.givenBack}\n${msg.slice(earlier.length).trimStart()}`.trimEnd() });
    if (isShown) this.restore();
  }

  private onTypingPause(): void {
    this.save();
    this.linkPreview.detect();
    if (this.editor.getMarkdownFromHtml() && !this.state.isSelfChat()) this.presence.publishTypingStatus();
  }
}

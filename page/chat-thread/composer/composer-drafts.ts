import { DestroyRef, DOCUMENT, inject, Injectable } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { WindowEvents } from '@account/host/window-events.service';
import { Drafts, type MessageDraft } from '@db/drafts';
import { auditTime, debounceTime, filter, fromEvent, map, merge } from 'rxjs';
import { ChatThreadState, Presence } from '../core';
import { ComposerEditor } from './composer-editor';
import { ComposerState } from './composer-state';
import { LinkPreview } from './link-preview';

const TYPING_PAUSE_MS = 300;
/** No more than what was typed in this time is lost when the program is killed. */
const SAVE_INTERVAL_MS = 300;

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

  /** What came back last, so that several failed messages return in their order. */
  private givenBack = '';

  constructor() {
    const { changed$ } = this.editor;
    const wasTypedHere$ = changed$.pipe(map(() => this.state.sameSwitch()));
    wasTypedHere$.pipe(debounceTime(TYPING_PAUSE_MS), takeUntilDestroyed()).subscribe((isCurrent) => {
      if (isCurrent()) this.onTypingPause();
    });
    const isLeaving$ = merge(fromEvent(inject(DOCUMENT), 'visibilitychange'), inject(WindowEvents).appClosedCall);
    merge(changed$.pipe(auditTime(SAVE_INTERVAL_MS)), isLeaving$)
      .pipe(takeUntilDestroyed())
      .subscribe(() => this.save());
    const isShown = (id: string) => id === this.state.getThreadId();
    this.drafts.replaced$.pipe(filter(isShown), takeUntilDestroyed()).subscribe(() => this.restore());
    this.drafts.withdrawn$.pipe(filter(isShown), takeUntilDestroyed()).subscribe(() => {
      this.editor.withdraw();
      this.restore();
    });
  }

  /** Under the key that the column has now: call it before a switch. */
  save(): void {
    const [{ msg, edit }, text] = [this.composer.draft(), this.editor.getMarkdownFromHtml()];
    if (text === (edit ? edit.text : msg)) return;
    this.drafts.setDraft(this.state.getThreadId() ?? '', edit ? { edit: { ...edit, text } } : { msg: text });
  }

  /** Call it in the same turn as the switch, so that no key can fall between the two. */
  restore(): void {
    const { msg, edit } = this.composer.draft();
    this.editor.setComposerMarkdownValue(edit ? edit.text : msg);
    if (edit) this.linkPreview.applyWebLinkEditState(edit.message);
    else this.linkPreview.cancelLinkPreview();
    if (!edit || edit.text !== edit.message.msg) this.linkPreview.detect();
  }

  /** Takes out what is being sent: an edit, or else the message with its files. `sending` stores the draft that is left. */
  clear(sending: Promise<unknown>): void {
    const message = { msg: '', files: [], isActualSize: false, quoted: null, layout: undefined };
    this.drafts.setDraft(this.state.getThreadId() ?? '', this.composer.isEditing() ? { edit: null } : message, sending);
    this.restore();
  }

  /** Puts what could not be sent before whatever was written since, also when the column has moved on. */
  giveBack(key: string, { edit, files, isActualSize, quoted, layout }: MessageDraft, text: string): void {
    const isShown = key === this.state.getThreadId() && !this.destroyRef.destroyed && !this.composer.isEditing();
    if (isShown) this.save();
    const now = this.drafts.getMsgDraftFromMap(key);
    if (edit) this.drafts.setDraft(key, { edit: now.edit ?? { ...edit, text } });
    else {
      const earlier = now.msg.startsWith(this.givenBack) ? this.givenBack : '';
      this.givenBack = `${earlier}\n${text}`.trim();
      this.drafts.setDraft(key, {
        msg: `${this.givenBack}\n${now.msg.slice(earlier.length).trimStart()}`.trim(),
        ...(files.length > 0 && { files: [...files, ...now.files], isActualSize }),
        ...(!now.quoted && !now.layout && { quoted, layout }),
      });
    }
    if (isShown) this.restore();
  }

  private onTypingPause(): void {
    this.linkPreview.detect();
    if (this.editor.getMarkdownFromHtml() && !this.state.isSelfChat()) this.presence.publishTypingStatus();
  }
}

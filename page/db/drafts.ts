import { inject, Injectable, signal } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { LoggerService } from '@core/logging/logger.service';
import type { DraftRecord, RelayJson } from '@core/records';
import { ClosingWork } from '@core/state/closing-work';
import { DataShareService } from '@core/state/data-share.service';
import { Subject } from 'rxjs';
import { DbOperationService } from './db-operation.service';
import type { RowWrite } from './worker/message-operations';

export interface DraftFiles {
  readonly files: readonly File[];
  /** The pictures and films among them are to be sent as they are. */
  readonly isActualSize: boolean;
}

export interface DraftEdit {
  readonly message: RelayJson;
  /** Markdown. */
  readonly text: string;
  /** What it has in place of its message's own file; null as long as that stays. */
  readonly replacement: DraftFiles | null;
}

export interface DraftNote extends NonNullable<DraftRecord['note']> {
  readonly files: readonly File[];
}

export interface MessageDraft extends DraftFiles, Omit<DraftRecord, 'id' | 'edit' | 'note'> {
  /** Messages to a conversation that is yet to be made. The text goes on after them, and the store has both as one. */
  readonly ended: readonly string[];
  /** The draft itself waits behind it. */
  readonly edit: DraftEdit | null;
  readonly note: DraftNote | null;
}

const EMPTY: MessageDraft = {
  ended: [],
  msg: '',
  files: [],
  isActualSize: false,
  layout: undefined,
  quoted: null,
  edit: null,
  note: null,
  noteTexts: null,
};

/**
 * What was written and not sent, by the id of the conversation or thread, with the message that it answers or edits. A note that is
 * made from a message lies under that one's id. Tracked as a signal. All but the files is stored too, and outlasts the program.
 */
@Injectable({ providedIn: 'root' })
export class Drafts {
  private readonly table = inject(DbOperationService).draftTable;
  private readonly closingWork = inject(ClosingWork);
  private readonly loggerService = inject(LoggerService);
  /** Sends that are not settled. Until then the store leaves the drafts as they were, since the messages could be lost with the program. */
  private readonly leaving = new Map<string, Promise<unknown>>();
  private readonly messageDraft = signal<ReadonlyMap<string, MessageDraft>>(new Map());
  readonly all = this.messageDraft.asReadonly();

  /** The ids of drafts that were changed from elsewhere. An open composer still has the text from before. */
  readonly replaced$ = new Subject<string>();
  /** The ids of drafts whose message was deleted while it was being edited. What had been written before is the draft again. */
  readonly withdrawn$ = new Subject<string>();

  constructor() {
    inject(DataShareService)
      .signedOut$.pipe(takeUntilDestroyed())
      .subscribe(() => this.messageDraft.set(new Map()));
  }

  /** Call it before the first composer opens. */
  async load(): Promise<void> {
    const stored = await this.table.getAllDrafts();
    const drafts = stored.map(({ id, edit, note, ...draft }): [string, MessageDraft] => [
      id,
      { ...EMPTY, ...draft, edit: edit && { ...edit, replacement: null }, note: note ? { ...note, files: [] } : null },
    ]);
    this.messageDraft.update((current) => new Map([...drafts, ...current]));
  }

  getMsgDraftFromMap(id: string): MessageDraft {
    return this.messageDraft().get(id) ?? EMPTY;
  }

  /**
   * Changes the given pieces and keeps the others. `sending` is for what is being sent: it stores the draft itself, as `placementOf`
   * gives it, together with the messages that were made of it.
   */
  setDraft(id: string, changes: Partial<MessageDraft>, sending?: Promise<unknown>): void {
    if (!id) return;
    const draft = { ...this.getMsgDraftFromMap(id), ...changes };
    this.messageDraft.update((drafts) => new Map(drafts).set(id, draft));
    const earlier = this.leaving.get(id);
    const storing = sending ?? (earlier ? earlier.then(() => this.store(id)) : this.store(id));
    const settled = this.closingWork
      .hold(storing)
      .catch((error: unknown) => this.loggerService.error('Drafts: a draft was not stored', error))
      .then(() => earlier);
    if (sending) this.leaving.set(id, settled);
  }

  /** For a conversation that has been given another id. The text comes before what stands there since. */
  move(id: string, newId: string): void {
    const { msg } = this.getMsgDraftFromMap(id);
    if (!msg || id === newId) return;
    // In this order, or the end of the program could take the text along.
    this.setDraft(newId, { msg: msg + this.getMsgDraftFromMap(newId).msg });
    this.setDraft(id, { msg: '' });
    for (const changed of [id, newId]) this.replaced$.next(changed);
  }

  /** What is to be stored of the draft. */
  writeOf(id: string): RowWrite<DraftRecord> {
    const { ended, layout, quoted, edit, note, noteTexts, ...draft } = this.getMsgDraftFromMap(id);
    const msg = [...ended, draft.msg].join('\n');
    if (!msg && !layout && !quoted && !edit && !note && !noteTexts) return { id };
    const row = {
      id,
      msg,
      layout,
      quoted,
      noteTexts,
      edit: edit && { message: edit.message, text: edit.text },
      note: note && { content: note.content, conversationId: note.conversationId, isOrphan: note.isOrphan },
    };
    return { id, row };
  }

  /** Whatever repeats a deleted message goes. An answer or a new note that was begun stays, without that message. */
  forgetMessages(messageIds: readonly string[]): void {
    const deleted = new Set(messageIds);
    for (const [id, { quoted, edit, note, noteTexts }] of this.messageDraft()) {
      if (quoted && deleted.has(quoted.messageId)) this.setDraft(id, { quoted: null });
      if ((note || noteTexts) && deleted.has(id))
        this.setDraft(id, { note: note && { ...note, isOrphan: true }, noteTexts: null });
      if (!edit || !deleted.has(edit.message.messageId)) continue;
      this.setDraft(id, { edit: null });
      this.withdrawn$.next(id);
    }
  }

  private async store(id: string): Promise<void> {
    const { row } = this.writeOf(id);
    await (row ? this.table.save(row) : this.table.deleteById(id));
  }
}

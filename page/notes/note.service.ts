import { inject, Injectable } from '@angular/core';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import { LoggerService } from '@core/logging/logger.service';
import {
  newLines,
  type NoteContentJson,
  noteContentOf,
  type NoteTexts,
  rebasedChange,
  type RelayJson,
  toggledStatus,
} from '@core/records';
import { DbOperationService } from '@db/db-operation.service';
import { Drafts } from '@db/drafts';
import { OutgoingMessages } from '@relay/outgoing/outgoing-messages';
import { Toasts } from '@ui/overlays';

type NoteRef = Pick<RelayJson, 'messageId' | 'conversationRefId'>;

const NOT_SAVED = 'Could not save the note';
const RETRY_OFFER_MS = 10_000;

/** Changes notes and tasks for every member. Their label and search rows follow the store by themselves. */
@Injectable({ providedIn: 'root' })
export class NoteService {
  private readonly outgoing = inject(OutgoingMessages);
  private readonly conversations = inject(ConversationListModel);
  private readonly messageTable = inject(DbOperationService).messageTable;
  private readonly drafts = inject(Drafts);
  private readonly toasts = inject(Toasts);
  private readonly loggerService = inject(LoggerService);

  /**
   * Sets these fields of the stored note and publishes it as an edit. What others have added since the fields were as in `before`
   * stays. Gives the new row; null when the note is gone or no longer the user's to change, or once the person was told that it
   * could not be saved.
   */
  async updateNoteMessageHandler(
    note: NoteRef,
    change: Partial<NoteContentJson>,
    before: Partial<NoteContentJson>,
  ): Promise<RelayJson | null> {
    const row = await this.edit(note, (stored) => rebasedChange(change, before, stored));
    if (!row && (await this.messageTable.getStoredById(note.messageId).catch(() => undefined)) === null)
      this.leaveWords(note, newLines(change.details ?? '', before.details ?? ''));
    return row;
  }

  /** From due to done, or back. */
  toggleTaskStatus(task: NoteRef): Promise<RelayJson | null> {
    return this.edit(task, toggledStatus);
  }

  /** Sends what was saved just before the last run ended, and is not in its note yet. Needs the stored conversations in memory. */
  async resumeInterrupted(): Promise<void> {
    for (const [messageId, { noteTexts }] of this.drafts.all()) {
      if (!noteTexts?.isSaved) continue;
      // What can't be read or saved now waits for the next start.
      const note = await this.messageTable.getStoredById(messageId).catch(() => undefined);
      if (note === undefined || (note && !(await this.saveMissing(note, noteTexts)))) continue;
      const isTypedOn = this.drafts.getMsgDraftFromMap(messageId).noteTexts !== noteTexts;
      if (!isTypedOn) this.drafts.setDraft(messageId, { noteTexts: null });
    }
  }

  /** For an edit that takes the place of a failed one, whose "Try again" would bring older text back. */
  withdrawRetryOffer(): void {
    this.toasts.dismiss(NOT_SAVED);
  }

  /** Somebody has deleted the note. Its thread's composer has what was written into it since, to be copied or sent. */
  private leaveWords({ messageId }: NoteRef, words: string): void {
    if (!words) return;
    const { msg } = this.drafts.getMsgDraftFromMap(messageId);
    this.drafts.setDraft(messageId, { msg: `${words}\n${msg}`.trim() });
    this.drafts.replaced$.next(messageId);
  }

  private async saveMissing(note: RelayJson, { before, ...texts }: NoteTexts & { before?: NoteTexts }): Promise<boolean> {
    const stored = textsOf(noteContentOf(note));
    const missing = missingIn(stored, texts, before ?? stored);
    return Object.keys(missing).length === 0 || !!(await this.updateNoteMessageHandler(note, missing, stored));
  }

  private async edit(note: NoteRef, changeOf: (content: NoteContentJson) => Partial<NoteContentJson>): Promise<RelayJson | null> {
    const conversation = this.conversations.getConversationById(note.conversationRefId);
    if (!conversation || conversation.isCutOff) return null;
    try {
      return await this.outgoing.editNote(conversation, note.messageId, changeOf);
    } catch (error) {
      this.loggerService.error('ChatThread: error in saving message in message db', error);
      const retry = { label: 'Try again', run: () => void this.edit(note, changeOf) };
      this.toasts.presentToast(NOT_SAVED, RETRY_OFFER_MS, retry);
      return null;
    }
  }
}

export function textsOf({ title, details }: Partial<NoteContentJson>): NoteTexts {
  return { ...(title !== undefined && { title }), ...(details !== undefined && { details }) };
}

/** What is left to store of texts that were typed over `before`. Of two titles the stored one stays. */
export function missingIn(stored: NoteTexts, texts: NoteTexts, before: NoteTexts): NoteTexts {
  const { title, details } = rebasedChange(texts, before, stored);
  return textsOf({
    title: before.title === stored.title && title !== stored.title ? title : undefined,
    details: details === stored.details ? undefined : details,
  });
}

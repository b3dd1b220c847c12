import { inject, Injectable } from '@angular/core';
import type { Conversation } from '@core/conversations/conversation';
import { isTombstone, type NoteContentJson, type RelayJson } from '@core/records';
import { DbOperationService } from '@db/db-operation.service';
import { Drafts } from '@db/drafts';
import { Overlays } from '@ui/overlays';

const NOTES_MODAL = 'notes-modal';

export interface NotesModalSaveData {
  noteContentJson: NoteContentJson;
  attachmentFiles: readonly File[];
  noteInConversation: Conversation;
}

/** Shows the window in which a new note is written, one at a time. */
@Injectable({ providedIn: 'root' })
export class NoteFloatShellService {
  private readonly overlays = inject(Overlays);
  private readonly drafts = inject(Drafts);
  private readonly messageTable = inject(DbOperationService).messageTable;
  /** It comes ahead of its first use: the keys after the click would go to the chat while it is loaded. */
  private readonly window = import('./notes-modal.component');

  /**
   * Gives what was written when the person saves it. Only the cross throws it away: else it stays as the note of that draft, and
   * stands in the window when that opens there again.
   */
  async open(conversation: Conversation, draftId: string, srcMessage?: RelayJson): Promise<NotesModalSaveData | undefined> {
    const { NotesModalComponent } = await this.window;
    void this.overlays.dismissModal('programmatic', NOTES_MODAL);
    const dialog = this.overlays.open<NotesModalSaveData>(NotesModalComponent, {
      id: NOTES_MODAL,
      ariaLabel: 'New note',
      isForm: true,
      inputs: { conversation, draftId, srcMessage },
    });
    const { data, role } = await dialog.didDismiss;
    if (role === 'cancel') this.drafts.setDraft(draftId, { note: null });
    else if (!data && srcMessage) await this.moveFromDeleted(srcMessage, conversation.id);
    return data;
  }

  /** A note whose message was deleted meanwhile goes on as a blank one, unless another has been begun there. */
  private async moveFromDeleted({ messageId }: RelayJson, conversationId: string): Promise<void> {
    const { note } = this.drafts.getMsgDraftFromMap(messageId);
    const source = await this.messageTable.getById(messageId);
    if (!note || (source && !isTombstone(source))) return;
    this.drafts.setDraft(messageId, { note: null });
    if (!this.drafts.getMsgDraftFromMap(conversationId).note) this.drafts.setDraft(conversationId, { note });
  }
}

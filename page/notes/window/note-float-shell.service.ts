import { inject, Injectable } from '@angular/core';
import type { Conversation } from '@core/conversations/conversation';
import type { NoteContentJson, RelayJson } from '@core/records';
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
  /** It comes ahead of its first use: the keys after the click would go to the chat while it is loaded. */
  private readonly window = import('./notes-modal.component');

  /**
   * Gives what was written when the person saves it. Only the cross throws it away: else it stays as the note of that draft, and
   * stands in the window when that opens there again.
   */
  async open(conversation: Conversation, draftId: string, srcMessage?: RelayJson): Promise<NotesModalSaveData | undefined> {
    const { NotesModalComponent } = await this.window;
    void this.overlays.dismissModal('programmatic', NOTES_MODAL);
    if (draftId === conversation.id && !this.drafts.getMsgDraftFromMap(draftId).note) this.adoptAny(draftId);
    const dialog = this.overlays.open<NotesModalSaveData>(NotesModalComponent, {
      id: NOTES_MODAL,
      ariaLabel: 'New note',
      isForm: true,
      inputs: { conversation, draftId, srcMessage },
    });
    const { data, role } = await dialog.didDismiss;
    if (role === 'cancel') this.drafts.setDraft(draftId, { note: null });
    else if (!data && srcMessage) this.adopt(draftId, conversation.id);
    return data;
  }

  private adoptAny(conversationId: string): void {
    for (const [id, { note }] of this.drafts.all()) if (note?.conversationId === conversationId) this.adopt(id, conversationId);
  }

  /** A note whose message was deleted goes on as the conversation's blank one. Another that was begun there comes after it. */
  private adopt(id: string, conversationId: string): void {
    const [{ note }, { note: begun }] = [id, conversationId].map((each) => this.drafts.getMsgDraftFromMap(each));
    if (!note?.isOrphan) return;
    this.drafts.setDraft(conversationId, { note: { ...note, isOrphan: false } });
    this.drafts.setDraft(id, { note: begun && { ...begun, isOrphan: true } });
  }
}

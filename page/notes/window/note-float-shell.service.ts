import { inject, Injectable } from '@angular/core';
import type { Conversation } from '@core/conversations/conversation';
import type { NoteContentJson, RelayJson } from '@core/records';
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

  /** Gives what was written when the person saves it, and nothing when the window closes in any other way. */
  async open(conversation: Conversation, srcMessage?: RelayJson): Promise<NotesModalSaveData | undefined> {
    const { NotesModalComponent } = await import('./notes-modal.component');
    void this.overlays.dismissModal('programmatic', NOTES_MODAL);
    const dialog = this.overlays.open<NotesModalSaveData>(NotesModalComponent, {
      id: NOTES_MODAL,
      ariaLabel: 'New note',
      isForm: true,
      inputs: { conversation, srcMessage },
    });
    return (await dialog.didDismiss).data;
  }
}

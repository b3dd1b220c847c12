import { ChangeDetectionStrategy, Component, computed, inject, input, linkedSignal, signal } from '@angular/core';
import type { Conversation } from '@core/conversations/conversation';
import { type NoteContentJson, noteContentOf, type RelayJson, withNoteChange } from '@core/records';
import { NotesPreviewEditComponent } from './form/notes-preview-edit.component';
import { NoteService } from './note.service';

/** A saved note in its form. Every change shows at once, and goes to all members as one edit. Give each note an editor of its own. */
@Component({
  selector: 'app-note-editor',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [NotesPreviewEditComponent],
  styles: ':host { display: block; } .room { height: 280px; }',
  template: `
    @defer (on immediate) {
      <app-notes-preview-edit
        [editMode]="true"
        [isReadOnly]="isReadOnly()"
        [noteContentJson]="content()"
        [currentSelectedConversation]="conversation()"
        (updateNoteEvent)="updateNote($event)"
      />
    } @placeholder {
      <div class="room"></div>
    }
  `,
})
export class NoteEditor {
  readonly message = input.required<RelayJson>();
  readonly conversation = input.required<Conversation>();
  readonly isReadOnly = input(false);

  private readonly noteService = inject(NoteService);

  /** The host's row, or the one that an edit has stored and the host has yet to hear of. */
  private readonly stored = linkedSignal(() => this.message());
  private readonly unsaved = signal<readonly Partial<NoteContentJson>[]>([]);
  protected readonly content = computed(() =>
    this.unsaved().reduce<NoteContentJson>(withNoteChange, noteContentOf(this.stored())),
  );

  protected async updateNote(change: Partial<NoteContentJson>): Promise<void> {
    this.unsaved.update((changes) => [...changes, change]);
    const row = await this.noteService.updateNoteMessageHandler(this.message(), change);
    this.stored.update((held) => (row && row.modifyAt > held.modifyAt ? row : held));
    this.unsaved.update((changes) => changes.slice(1));
  }
}

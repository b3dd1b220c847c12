import { ChangeDetectionStrategy, Component, computed, inject, input, linkedSignal, type OnDestroy, signal } from '@angular/core';
import type { Conversation } from '@core/conversations/conversation';
import { type NoteContentJson, noteContentOf, type RelayJson, withNoteChange } from '@core/records';
import { NotesPreviewEditComponent } from './form/notes-preview-edit.component';
import { NoteService } from './note.service';

type NoteTexts = Partial<Pick<NoteContentJson, 'title' | 'details'>>;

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
export class NoteEditor implements OnDestroy {
  readonly message = input.required<RelayJson>();
  readonly conversation = input.required<Conversation>();
  readonly isReadOnly = input(false);

  private readonly noteService = inject(NoteService);

  /** The host's row, or the one that an edit has stored and the host has yet to hear of. */
  private readonly stored = linkedSignal(() => this.message());
  private readonly unsaved = signal<readonly Partial<NoteContentJson>[]>([]);
  private readonly version = computed(() => this.stored().modifyAt);
  /** Typed text that could not be stored. It stays in its field and goes along with the next edit, or when the editor closes. */
  private readonly refused = linkedSignal<number, NoteTexts>({ source: this.version, computation: () => ({}) });
  private readonly hasRefused = computed(() => Object.keys(this.refused()).length > 0);
  protected readonly content = computed(() =>
    [this.refused(), ...this.unsaved()].reduce<NoteContentJson>(withNoteChange, noteContentOf(this.stored())),
  );

  ngOnDestroy(): void {
    if (this.hasRefused() && this.unsaved().length === 0) void this.updateNote({});
  }

  protected async updateNote(made: Partial<NoteContentJson>): Promise<void> {
    // A field reports its text also when it goes with the right to write.
    if (this.isReadOnly()) return;
    if (this.hasRefused()) this.noteService.withdrawRetryOffer();
    const change = { ...this.refused(), ...made };
    this.unsaved.update((changes) => [...changes, change]);
    const row = await this.noteService.updateNoteMessageHandler(this.message(), change);
    if (row) this.stored.update((held) => (row.modifyAt > held.modifyAt ? row : held));
    else this.refused.update((texts) => ({ ...texts, ...textsOf(change) }));
    this.unsaved.update((changes) => changes.slice(1));
  }
}

function textsOf({ title, details }: Partial<NoteContentJson>): NoteTexts {
  return { ...(title !== undefined && { title }), ...(details !== undefined && { details }) };
}

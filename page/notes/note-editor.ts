import {
  ChangeDetectionStrategy,
  Component,
  computed,
  ElementRef,
  inject,
  input,
  linkedSignal,
  type OnDestroy,
  signal,
  untracked,
  viewChild,
} from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import type { Conversation } from '@core/conversations/conversation';
import { type NoteContentJson, noteContentOf, type RelayJson, withNoteChange } from '@core/records';
import { Drafts } from '@db/drafts';
import { auditTime, fromEvent } from 'rxjs';
import { NotesPreviewEditComponent } from './form/notes-preview-edit.component';
import { NoteService } from './note.service';

type NoteTexts = Partial<Pick<NoteContentJson, 'title' | 'details'>>;

/** Who types without a pause loses no more than this when the program is killed. */
const SAVE_INTERVAL_MS = 1000;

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
  private readonly drafts = inject(Drafts);
  private readonly form = viewChild(NotesPreviewEditComponent);

  /** The host's row, or the one that an edit has stored and the host has yet to hear of. */
  private readonly stored = linkedSignal(() => this.message());
  private readonly unsaved = signal<readonly Partial<NoteContentJson>[]>([]);
  private readonly version = computed(() => this.stored().modifyAt);
  /**
   * Typed text that could not be stored, or was being typed when the program was killed. It stays in its field and goes along with
   * the next edit, or when the editor closes.
   */
  private readonly refused = linkedSignal<number, NoteTexts>({
    source: this.version,
    computation: (_, before) => (before ? {} : untracked(() => this.keptTexts() ?? {})),
  });
  private readonly keptTexts = computed(() => this.drafts.getMsgDraftFromMap(this.message().messageId).noteTexts);
  private readonly hasRefused = computed(() => Object.keys(this.refused()).length > 0);
  protected readonly content = computed(() =>
    [this.refused(), ...this.unsaved()].reduce<NoteContentJson>(withNoteChange, noteContentOf(this.stored())),
  );

  constructor() {
    fromEvent(inject<ElementRef<HTMLElement>>(ElementRef).nativeElement, 'input')
      .pipe(auditTime(SAVE_INTERVAL_MS), takeUntilDestroyed())
      .subscribe(() => this.keepTexts({ ...this.refused(), ...textsOf(this.form()?.typedTexts() ?? {}) }));
  }

  ngOnDestroy(): void {
    if (this.unsaved().length > 0) return;
    if (this.hasRefused()) void this.updateNote({});
    else this.keepTexts({});
  }

  protected async updateNote(made: Partial<NoteContentJson>): Promise<void> {
    // A field reports its text also when it goes with the right to write.
    if (this.isReadOnly()) return;
    if (this.hasRefused()) this.noteService.withdrawRetryOffer();
    const change = { ...this.refused(), ...made };
    this.unsaved.update((changes) => [...changes, change]);
    const row = await this.noteService.updateNoteMessageHandler(this.message(), change);
    if (row) {
      this.stored.update((held) => (row.modifyAt > held.modifyAt ? row : held));
      this.keepTexts({});
    } else this.refused.update((texts) => ({ ...texts, ...textsOf(change) }));
    this.unsaved.update((changes) => changes.slice(1));
  }

  /** Until they are stored with the note. */
  private keepTexts(texts: NoteTexts): void {
    const noteTexts = Object.keys(texts).length > 0 ? texts : null;
    if (noteTexts || this.keptTexts()) this.drafts.setDraft(this.message().messageId, { noteTexts });
  }
}

function textsOf({ title, details }: Partial<NoteContentJson>): NoteTexts {
  return { ...(title !== undefined && { title }), ...(details !== undefined && { details }) };
}

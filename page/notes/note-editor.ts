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
import { type NoteContentJson, noteContentOf, type NoteTexts, type RelayJson, withNoteChange } from '@core/records';
import { Drafts } from '@db/drafts';
import { auditTime, fromEvent } from 'rxjs';
import { NotesPreviewEditComponent } from './form/notes-preview-edit.component';
import { missingIn, NoteService, textsOf } from './note.service';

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
  private readonly storedTexts = computed(() => textsOf(noteContentOf(this.stored())));
  /**
   * Typed text that could not be stored, or was being typed when the program was killed. It stays in its field, joined with what
   * others make of the note meanwhile, and goes along with the next edit, or when the editor closes.
   */
  private readonly refused = linkedSignal<NoteTexts, NoteTexts>({
    source: this.storedTexts,
    computation: (stored, earlier) => {
      if (earlier) return missingIn(stored, earlier.value, earlier.source);
      const { before = stored, ...texts } = untracked(this.keptTexts) ?? {};
      return missingIn(stored, texts, before);
    },
  });
  private readonly keptTexts = computed(() => this.drafts.getMsgDraftFromMap(this.message().messageId).noteTexts);
  private readonly hasRefused = computed(() => Object.keys(this.refused()).length > 0);
  protected readonly content = computed(() =>
    [this.refused(), ...this.unsaved()].reduce<NoteContentJson>(withNoteChange, noteContentOf(this.stored())),
  );

  constructor() {
    fromEvent(inject<ElementRef<HTMLElement>>(ElementRef).nativeElement, 'input')
      .pipe(auditTime(SAVE_INTERVAL_MS), takeUntilDestroyed())
      .subscribe(() => this.keepTexts(textsOf(this.form()?.typedTexts() ?? {})));
  }

  ngOnDestroy(): void {
    if (this.unsaved().length > 0) return;
    if (this.hasRefused()) void this.updateNote({});
    else this.keepTexts();
  }

  protected async updateNote(made: Partial<NoteContentJson>): Promise<void> {
    // A field reports its text also when it goes with the right to write.
    if (this.isReadOnly()) return;
    if (this.hasRefused()) this.noteService.withdrawRetryOffer();
    const change = { ...this.refused(), ...made };
    // The form shows refused texts too, and not yet what was stored a moment ago.
    const before = { ...this.form()?.noteContentJson(), ...(this.hasRefused() && this.storedTexts()) };
    this.unsaved.update((changes) => [...changes, change]);
    // A long note takes a while to store, and a quit may not wait for it.
    this.keepTexts();
    const row = await this.noteService.updateNoteMessageHandler(this.message(), change, before);
    if (row) {
      this.refused.set({});
      this.stored.update((held) => (row.modifyAt > held.modifyAt ? row : held));
    } else this.refused.update((texts) => ({ ...texts, ...textsOf(change) }));
    this.unsaved.update((changes) => changes.slice(1));
    this.keepTexts();
  }

  /** Until they are stored with the note. What was saved, and is not typed on, leaves at the next start at the latest. */
  private keepTexts(typed: NoteTexts = {}): void {
    const texts = { ...this.refused(), ...textsOf(this.unsaved().reduce(withNoteChange, {})), ...typed };
    const isSaved = Object.keys(typed).length === 0 && (this.unsaved().length > 0 || !!this.keptTexts()?.isSaved);
    const noteTexts = Object.keys(texts).length > 0 ? { ...texts, before: this.storedTexts(), isSaved } : null;
    if (noteTexts || this.keptTexts()) this.drafts.setDraft(this.message().messageId, { noteTexts });
  }
}

import {
  ChangeDetectionStrategy,
  Component,
  computed,
  type ElementRef,
  input,
  type OnDestroy,
  output,
  signal,
  viewChild,
} from '@angular/core';
import { MatAutocomplete, MatAutocompleteTrigger, MatOption } from '@angular/material/autocomplete';
import { holdsText } from '@core/utils/search-text';
import { FocusOnShow } from '@ui/focus-on-show';
import { Subject } from 'rxjs';
import { labelOptionsOf } from '../label-options';
import { ChipPages } from './chip-pages';
import { NoteChip } from './note-chip';
import { NoteRow } from './note-row';

/** Typing finds the others. */
const MAX_SUGGESTIONS = 100;

/** A note's labels, and the field that adds one: typed, or taken from the other notes of the conversation. */
@Component({
  selector: 'app-note-labels',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [FocusOnShow, MatAutocomplete, MatAutocompleteTrigger, MatOption, NoteChip, NoteRow],
  styles: `
    .vm-field input {
      width: 160px;
      min-height: 28px;
      padding-block: 0;
      border-radius: var(--vm-r-full);
      font: var(--vm-type-small);
    }
  `,
  template: `
    <app-note-row label="Label">
      @for (label of chips.shown(); track label) {
        <app-note-chip [value]="label" [next]="adding()" (removed)="removeLabel(label)" />
      }
      @if (chips.hiddenCount(); as count) {
        <button type="button" class="vm-button vm-button--text vm-button--small" (click)="chips.showMore()">
          {{ count }} more
        </button>
      }
      @if (addingLabels()) {
        <span class="vm-field">
          <input
            #field
            appFocusOnShow
            dir="auto"
            aria-label="Add label"
            placeholder="Add Label..."
            [matAutocomplete]="list"
            (focus)="fieldFocused$.next()"
            (input)="labelInputText.set(field.value)"
            (keydown.escape)="onEscape()"
            (keydown.enter)="onEnter($event, field)"
          />
        </span>
        <mat-autocomplete
          #list
          panelWidth="220px"
          [hideSingleSelectionIndicator]="true"
          (optionSelected)="addNewLabel($event.option.value, field)"
        >
          @for (option of filteredLabelOptions(); track option) {
            <mat-option [value]="option">{{ option }}</mat-option>
          }
        </mat-autocomplete>
      } @else {
        <app-note-chip #add placeholder="Add Labels" (pressed)="addingLabels.set(true)" />
      }
    </app-note-row>
  `,
})
export class NoteLabels implements OnDestroy {
  readonly labels = input.required<readonly string[]>();
  readonly conversationId = input.required<string>();
  readonly changed = output<string[]>();
  /** The person has left the field with Escape. */
  readonly left = output();

  private readonly add = viewChild<NoteChip>('add');
  private readonly field = viewChild<ElementRef<HTMLInputElement>>('field');
  private readonly trigger = viewChild(MatAutocompleteTrigger);

  protected readonly chips = new ChipPages(this.labels);
  protected readonly addingLabels = signal(false);
  protected readonly adding = computed(() => this.add() ?? this.field()?.nativeElement);
  protected readonly labelInputText = signal('');
  protected readonly fieldFocused$ = new Subject<void>();
  private readonly labelOptions = labelOptionsOf(this.conversationId, this.fieldFocused$);
  protected readonly filteredLabelOptions = computed(() =>
    labelSuggestions(this.labelOptions(), this.labels(), this.labelInputText()),
  );

  /** A field that goes with its window is never told that it was left. */
  ngOnDestroy(): void {
    this.addTypedLabel();
  }

  /** Whoever saves the note, or goes on elsewhere in it, needs no Enter. */
  addTypedLabel(): void {
    const field = this.field()?.nativeElement;
    if (field) this.addNewLabel(field.value, field);
  }

  /** The keyboard has come there. A press on the suggestions only takes it from the field for a moment. */
  follow(focused: Element | null): void {
    if (focused === this.field()?.nativeElement) return;
    // Once the field is blank again, it would offer all labels.
    this.trigger()?.closePanel();
    this.addTypedLabel();
  }

  /** While a suggestion is marked, Enter is the list's. */
  protected onEnter(event: Event, field: HTMLInputElement): void {
    const isListKey = this.trigger()?.panelOpen && this.trigger()?.activeOption;
    if (!isListKey && !event.defaultPrevented) this.addNewLabel(field.value, field);
  }

  /** The list keeps every Escape in its field for itself, so one that has no list to close leaves the field. */
  protected onEscape(): void {
    if (!this.trigger()?.panelOpen) this.left.emit();
  }

  protected addNewLabel(text: string, field: HTMLInputElement): void {
    const label = text.trim();
    if (label && !this.labels().includes(label)) this.changed.emit([...this.labels(), label]);
    field.value = '';
    // The list keeps its own copy of the text, and hears of a change only so.
    field.dispatchEvent(new Event('input'));
  }

  protected removeLabel(label: string): void {
    this.changed.emit(this.labels().filter((other) => other !== label));
  }
}

/** The stored labels that hold the typed text and are not on the note yet, whatever their case. */
function labelSuggestions(stored: readonly string[], chosen: readonly string[], typed: string): string[] {
  const taken = new Set(chosen.map((label) => label.toLowerCase()));
  const isOffered = (label: string) => !!label && !taken.has(label.toLowerCase()) && holdsText(label, typed.trim());
  return [...new Set(stored.map((label) => label.trim()))]
    .filter(isOffered)
    .sort(new Intl.Collator(undefined, { sensitivity: 'base' }).compare)
    .slice(0, MAX_SUGGESTIONS);
}

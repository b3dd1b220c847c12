import {
  ChangeDetectionStrategy,
  Component,
  ElementRef,
  Injector,
  afterNextRender,
  computed,
  inject,
  input,
  linkedSignal,
  type OnDestroy,
  output,
  signal,
  viewChild,
} from '@angular/core';
import { Icon } from '../icon';
import { Tooltip } from '../tooltip';
import { checkmarkOutline, pencilOutline } from 'ionicons/icons';

/** A labelled text, shown or being edited. Escape gives the edit up, and only that. Content marked `shown` stands in place of the plain value. */
@Component({
  selector: 'app-editable-text',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Icon, Tooltip],
  host: { class: 'vm-info', '(keydown.escape)': 'cancel($event)' },
  templateUrl: './editable-text.html',
  styles: `
    :host {
      display: block;
    }
    form {
      display: grid;
      grid-template-columns: minmax(0, 1fr) auto;
    }
    [type='submit'] {
      grid-area: 1 / 2;
      margin-inline-end: -6px;
    }
    .counter {
      margin-inline: auto var(--vm-4);
      font: var(--vm-type-caption);
    }
    .vm-field {
      grid-column: 1 / -1;
      margin-top: var(--vm-2);
    }
    textarea {
      display: block;
      field-sizing: content;
      resize: none;
    }
    .text {
      white-space: pre-wrap;
      overflow-wrap: anywhere;
    }
  `,
})
export class EditableText implements OnDestroy {
  readonly label = input.required<string>();
  readonly value = input.required<string>();
  readonly maxLength = input.required<number>();
  readonly placeholder = input('');
  /** Several lines, and it may be emptied; otherwise one line that is required. */
  readonly isFreeText = input(false);
  readonly isEditable = input(true);
  /** Judges the trimmed text at saving, in place of the rule that a line is required. A refused text stays in the field. */
  readonly accepts = input<(text: string) => boolean>();
  /** The trimmed text, when it differs from the value. */
  readonly changed = output<string>();
  /** The same of somebody who goes without having saved it or given it up. */
  readonly abandoned = output<string>();

  protected readonly icons = { edit: pencilOutline, confirm: checkmarkOutline };
  /** An edit ends with the right to it. */
  protected readonly isEditing = linkedSignal({ source: this.isEditable, computation: () => false });
  protected readonly draft = signal('');
  /** With what the edit began. Whoever leaves that as it was has changed nothing, though the value may be another by now. */
  private original?: string;
  private latest?: string;
  protected readonly isMissing = computed(() => !this.isFreeText() && !this.accepts() && !this.draft());
  private readonly editButton = viewChild<ElementRef<HTMLElement>>('editButton');
  private readonly field = viewChild<ElementRef<HTMLElement>>('field');
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly injector = inject(Injector);

  ngOnDestroy(): void {
    const text = this.isEditing() ? this.changedText() : undefined;
    if (text !== undefined && this.accepts()?.(text) !== false) this.abandoned.emit(text);
  }

  /**
   * Opens the field again with a text that could not be saved, unless the person has saved another since. Whatever they have begun
   * meanwhile goes on undisturbed.
   */
  giveBack(text: string): void {
    if (!this.isEditing() && text === this.latest) this.edit(text, this.element.contains(document.activeElement));
  }

  protected edit(refused?: string, takesFocus = true): void {
    this.original = refused === undefined ? this.value() : undefined;
    this.draft.set(refused ?? this.value());
    this.isEditing.set(this.isEditable());
    if (takesFocus) afterNextRender(() => this.field()?.nativeElement.focus(), { injector: this.injector });
  }

  protected confirm(isByMouse: boolean): void {
    if (this.save()) this.endEditing(isByMouse);
    else this.field()?.nativeElement.focus();
  }

  protected cancel(event: Event): void {
    if (!this.isEditing()) return;
    event.preventDefault();
    this.endEditing();
  }

  private save(): boolean {
    if (this.accepts()?.(this.draft().trim()) === false) return false;
    const text = this.changedText();
    if (text !== undefined) this.changed.emit((this.latest = text));
    return true;
  }

  private changedText(): string | undefined {
    const text = this.draft().trim();
    const isChanged = text !== this.original && text !== this.value();
    return isChanged && (text || this.isFreeText()) ? text : undefined;
  }

  /** Keys go on from the button. After the mouse they stay away from it, or the next blank would begin another edit. */
  private endEditing(isByMouse = false): void {
    this.isEditing.set(false);
    if (!isByMouse) afterNextRender(() => this.editButton()?.nativeElement.focus(), { injector: this.injector });
  }
}

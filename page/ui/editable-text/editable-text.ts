import {
  ChangeDetectionStrategy,
  Component,
  type ElementRef,
  Injector,
  afterNextRender,
  computed,
  inject,
  input,
  output,
  signal,
  viewChild,
} from '@angular/core';
import { FocusOnShow } from '../focus-on-show';
import { Icon } from '../icon';
import { Tooltip } from '../tooltip';
import { checkmarkOutline, pencilOutline } from 'ionicons/icons';

/** A labelled text, shown or being edited. Escape gives the edit up. Content marked `shown` stands in place of the plain value. */
@Component({
  selector: 'app-editable-text',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [FocusOnShow, Icon, Tooltip],
  host: { class: 'vm-info', '(keydown.escape)': 'cancel($event)' },
  templateUrl: './editable-text.html',
  styles: `
    :host {
      display: block;
    }
    .counter {
      margin-inline: auto var(--vm-2);
      font: var(--vm-type-caption);
    }
    .vm-field {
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
export class EditableText {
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

  protected readonly icons = { edit: pencilOutline, confirm: checkmarkOutline };
  protected readonly isEditing = signal(false);
  protected readonly draft = signal('');
  protected readonly isMissing = computed(() => !this.isFreeText() && !this.accepts() && !this.draft());
  private readonly editButton = viewChild<ElementRef<HTMLElement>>('editButton');
  private readonly line = viewChild<ElementRef<HTMLElement>>('line');
  private readonly injector = inject(Injector);

  edit(text = this.value()): void {
    this.draft.set(text);
    this.isEditing.set(true);
  }

  protected confirm(event: Event): void {
    event.preventDefault();
    if (this.isMissing()) return;
    const text = this.draft().trim();
    if (this.accepts()?.(text) === false) return this.line()?.nativeElement.focus();
    if (text !== this.value() && (text || this.isFreeText())) this.changed.emit(text);
    this.endEditing();
  }

  protected cancel(event: Event): void {
    if (!this.isEditing()) return;
    event.preventDefault();
    this.endEditing();
  }

  private endEditing(): void {
    this.isEditing.set(false);
    afterNextRender(() => this.editButton()?.nativeElement.focus(), { injector: this.injector });
  }
}

import { afterNextRender, ChangeDetectionStrategy, Component, type ElementRef, output, signal, viewChild } from '@angular/core';

const DIGITS = 6;

/** Six boxes for a one-time code. They are drawn under one real field, so that pasting and the system's autofill work. */
@Component({
  selector: 'app-code-input',
  changeDetection: ChangeDetectionStrategy.OnPush,
  template: `
    @for (place of places; track place) {
      <span aria-hidden="true" [class.is-focused]="place === code().length || ($last && place < code().length)">
        {{ code()[place] }}
      </span>
    }
    <input
      #field
      autocomplete="one-time-code"
      inputmode="numeric"
      aria-label="Verification code"
      (input)="take(field.value)"
      (paste)="onPaste($event)"
      (click)="focus()"
    />
  `,
  styles: `
    :host {
      position: relative;
      display: flex;
      gap: var(--vm-4);
    }
    span {
      display: grid;
      place-items: center;
      width: 44px;
      height: 52px;
      border-radius: var(--vm-r-md);
      font: var(--vm-type-heading);
      background: var(--vm-surface-2);
      box-shadow: inset 0 0 0 1px var(--vm-line-strong);
    }
    :host(:focus-within) .is-focused {
      box-shadow: inset 0 0 0 2px var(--vm-accent-text);
    }
    input {
      position: absolute;
      inset: 0;
      width: 100%;
      opacity: 0;
    }
  `,
})
export class CodeInputComponent {
  /** The last box was filled, by typing or pasting. */
  readonly completed = output<string>();

  protected readonly places = [...Array(DIGITS).keys()];
  protected readonly code = signal('');
  private readonly field = viewChild.required<ElementRef<HTMLInputElement>>('field');

  constructor() {
    afterNextRender(() => this.focus());
  }

  /** At the first empty box; when there is none, the next digit replaces the last. */
  focus(): void {
    const { length } = this.code();
    this.field().nativeElement.focus();
    this.field().nativeElement.setSelectionRange(Math.min(length, DIGITS - 1), length);
  }

  clear(): void {
    this.take('');
  }

  protected take(text: string): void {
    const code = digitsOf(text).slice(0, DIGITS);
    this.field().nativeElement.value = code;
    this.code.set(code);
    if (code.length === DIGITS) this.completed.emit(code);
  }

  /** A whole code replaces whatever stands there. */
  protected onPaste(event: ClipboardEvent): void {
    const pasted = digitsOf(event.clipboardData?.getData('text') ?? '');
    if (pasted.length < DIGITS) return;
    event.preventDefault();
    this.take(pasted);
  }
}

function digitsOf(text: string): string {
  return text.replace(/\D/g, '');
}

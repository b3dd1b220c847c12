import { Directive, ElementRef, inject, output } from '@angular/core';

/** A text area that wraps but holds one line: Enter does nothing, and a break that is pasted or dropped becomes a blank. */
@Directive({
  selector: 'textarea[appOneLine]',
  host: {
    rows: '1',
    '(input)': 'onInput()',
    '(keydown.enter)': '$event.preventDefault()',
    '(keydown.shift.enter)': '$event.preventDefault()',
  },
})
export class OneLine {
  /** The text after each change. */
  readonly typed = output<string>();

  private readonly field = inject<ElementRef<HTMLTextAreaElement>>(ElementRef).nativeElement;

  protected onInput(): void {
    for (const { index } of this.field.value.matchAll(/\n/g)) this.field.setRangeText(' ', index, index + 1);
    this.typed.emit(this.field.value);
  }
}

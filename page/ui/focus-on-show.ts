import { Directive, ElementRef, afterNextRender, inject } from '@angular/core';

/** Takes the keyboard's focus as soon as it is drawn; in a text field the caret goes to the end. */
@Directive({ selector: '[appFocusOnShow]' })
export class FocusOnShow {
  constructor() {
    const element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
    afterNextRender(() => {
      element.focus({ preventScroll: true });
      const isField = element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement;
      if (isField) element.setSelectionRange(element.value.length, element.value.length);
    });
  }
}

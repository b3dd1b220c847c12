import { Directive, input } from '@angular/core';

/** For a button that goes with its press: the keyboard moves on if a key has pressed it. After a press with the mouse one writes on. */
@Directive({ selector: '[appKeyLeadsTo]', host: { '(click)': '$event.detail || appKeyLeadsTo()?.focus()' } })
export class KeyLeadsTo {
  readonly appKeyLeadsTo = input.required<{ focus: () => void } | undefined>();
}

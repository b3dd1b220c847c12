import { Directive, ElementRef, inject, input, linkedSignal } from '@angular/core';

const ROWS_AT_A_TIME = 30;
const LEAD_PX = 600;

/** Tells a scrolling list how many of its rows to draw: a few at first, and more as their end comes near. */
@Directive({ selector: '[appGrowingList]', exportAs: 'growingList', host: { '(scroll)': 'grow()' } })
export class GrowingList {
  /** What the rows are an answer to. When it changes, the list starts small again. */
  readonly appGrowingList = input.required<unknown>();
  readonly count = linkedSignal({ source: this.appGrowingList, computation: () => ROWS_AT_A_TIME });

  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;

  protected grow(): void {
    const { scrollTop, scrollHeight, clientHeight } = this.element;
    if (scrollHeight - scrollTop - clientHeight < LEAD_PX) this.count.update((count) => count + ROWS_AT_A_TIME);
  }
}

import { Directive, ElementRef, inject, signal } from '@angular/core';

const ROW_PX = 66;
const STEP_PX = 4 * ROW_PX;
const LEAD_PX = 600;

/**
 * Tells which rows of a scrolling list are near its view. The others are only their place and their name, so that thousands open
 * at once and the scroll bar is true from the start.
 */
@Directive({ selector: '[appNearRows]', exportAs: 'nearRows', host: { '(scroll)': 'followScroll()' } })
export class NearRows {
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly scrollTop = signal(0);

  /** The few headings between the rows lie within the lead. */
  isNear(index: number): boolean {
    const fromTop = index * ROW_PX - this.scrollTop();
    return fromTop > -LEAD_PX && fromTop < innerHeight + LEAD_PX;
  }

  scrollToTop(): void {
    this.element.scrollTop = 0;
  }

  pressFirst(): void {
    this.element.querySelector<HTMLElement>('.vm-row')?.click();
  }

  protected followScroll(): void {
    this.scrollTop.set(Math.floor(this.element.scrollTop / STEP_PX) * STEP_PX);
  }
}

import { ChangeDetectionStrategy, Component, computed, type ElementRef, inject, viewChild } from '@angular/core';
import { MessageWalk, MessageWindow } from '../../core';

/** Makes the messages within it a single stop for Tab: its edges catch the keyboard on its way in, and let it out. */
@Component({
  selector: 'app-message-stop',
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: { '(keydown.tab)': 'letOut($event)', '(keydown.shift.tab)': 'letOut($event)' },
  template: `
    <i #start [attr.tabindex]="tabIndex()" (focus)="letIn($event)"></i>
    <ng-content />
    <i #end [attr.tabindex]="tabIndex()" (focus)="letIn($event)"></i>
  `,
  styles: `
    :host {
      display: block;
    }
    /* Always in view: the browser scrolls to what it gives the keyboard. */
    i {
      position: sticky;
      top: 0;
      bottom: 0;
      display: block;
      box-shadow: none;
    }
  `,
})
export class MessageStop {
  private readonly window = inject(MessageWindow);
  private readonly walk = inject(MessageWalk);
  private readonly start = viewChild.required<ElementRef<HTMLElement>>('start');
  private readonly end = viewChild.required<ElementRef<HTMLElement>>('end');

  protected readonly tabIndex = computed(() => (this.window.feed().length > 0 ? 0 : null));

  protected letIn({ target, relatedTarget }: FocusEvent): void {
    const isOnItsWayOut = relatedTarget instanceof Node && (target as Element).parentElement?.contains(relatedTarget);
    if (!isOnItsWayOut) this.walk.enter();
  }

  /** From the edge the browser itself goes on to what lies beyond. */
  protected letOut(event: Event): void {
    const isBackwards = (event as KeyboardEvent).shiftKey;
    const edge = isBackwards ? this.start() : this.end();
    if (this.walk.leave(event.target as Element, isBackwards)) edge.nativeElement.focus({ preventScroll: true });
  }
}

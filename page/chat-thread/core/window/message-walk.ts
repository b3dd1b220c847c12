import { InteractivityChecker } from '@angular/cdk/a11y';
import { effect, inject, Injectable } from '@angular/core';
import { ColumnScroll } from './column-scroll';
import { MessageHighlights, type MessageSelection } from './message-highlights';
import { MessageWindow } from './message-window';

/**
 * The keyboard's way through the messages and the dates between them. All of them are one stop for Tab: arrow keys lead from
 * one to the next, and only within a message does Tab lead from control to control.
 */
@Injectable()
export class MessageWalk {
  private readonly window = inject(MessageWindow);
  private readonly highlights = inject(MessageHighlights);
  private readonly scroll = inject(ColumnScroll);
  private readonly interactivity = inject(InteractivityChecker);

  /** The marked message alone takes the keyboard: a click on one leaves it to the text field. */
  private holder?: HTMLElement | null;

  constructor() {
    effect(() => this.highlights.selection()?.isMarked || this.giveKeyboardTo(null));
  }

  mark(stop: MessageSelection): void {
    this.highlights.selection.set({ ...stop, isMarked: true });
    this.scroll.elementOf(stop.messageId)?.scrollIntoView({ block: 'nearest' });
    this.giveKeyboardTo(this.elementOf(stop));
  }

  /** Marks the next stop, or again the last one at either end. Answers false where there is nothing to start from. */
  step(by: number): boolean {
    const [stops, index] = [this.stops(), this.indexOfSelection()];
    if (index >= 0) this.mark(stops[index + by] ?? stops[index]);
    return index >= 0;
  }

  /** The element is the marked message or date itself. */
  isAt(element: EventTarget | null): boolean {
    return !!this.holder && element === this.holder;
  }

  /** Back to where the keyboard was before, else to the last message on screen. */
  enter(): void {
    const selection = this.indexOfSelection() >= 0 && this.highlights.selection();
    const message = this.scroll.rowsInView().at(-1) ?? this.window.messages().at(-1);
    if (selection) this.mark(selection);
    else if (message) this.mark({ messageId: message.messageId, isDate: false });
  }

  /** Ends the mark when Tab would lead from this element into another message. Answers whether it did. */
  leave(element: Element, isBackwards: boolean): boolean {
    const row = element.closest('app-message-list-row');
    const controls = [...(row?.querySelectorAll<HTMLElement>('*') ?? [])].filter(
      (control) => this.interactivity.isTabbable(control) && this.interactivity.isFocusable(control),
    );
    if (controls.at(isBackwards ? 0 : -1) !== element) return false;
    this.highlights.selection.update((selection) => selection && { ...selection, isMarked: false });
    return true;
  }

  private indexOfSelection(): number {
    const selection = this.highlights.selection();
    return this.stops().findIndex(({ messageId, isDate }) => messageId === selection?.messageId && isDate === selection.isDate);
  }

  /** Every message, and every date between them. */
  private stops(): MessageSelection[] {
    return this.window.messagesWithRoot().flatMap((message) => {
      const stop = { messageId: message.messageId, isDate: false };
      return this.window.shapeOf(message).isShowDateSection ? [{ ...stop, isDate: true }, stop] : stop;
    });
  }

  /** At once, so that the very next key arrives there. */
  private giveKeyboardTo(element: HTMLElement | null | undefined): void {
    this.holder?.removeAttribute('tabindex');
    this.holder = element;
    if (!element) return;
    element.tabIndex = 0;
    element.focus({ preventScroll: true });
  }

  private elementOf({ messageId, isDate }: MessageSelection): HTMLElement | null | undefined {
    const row = this.scroll.elementOf(messageId);
    return row?.querySelector(isDate ? '.vm-day' : 'article, .vm-system') ?? row;
  }
}

import { Directive, ElementRef, inject } from '@angular/core';
import { isInTextEntry, KeyboardOwner, ShortcutRank } from '@ui/keyboard';
import { OverlayHandle, Overlays } from '@ui/overlays';

/**
 * The keys of a dialog with a field above rows: the arrows walk from the field through the rows, past those marked
 * `is-apart`, and typing goes into the field.
 */
@Directive()
export class PickerKeys {
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;

  constructor() {
    const overlays = inject(Overlays);
    const overlay = inject(OverlayHandle);
    inject(KeyboardOwner).addShortcut(ShortcutRank.Overlay, (event) => overlays.getTop() === overlay && this.keyHandle(event));
  }

  private keyHandle(event: KeyboardEvent): boolean {
    if (event.ctrlKey || event.metaKey || event.altKey || event.target instanceof HTMLSelectElement) return false;
    if (event.key === 'ArrowDown') return this.move(1);
    if (event.key === 'ArrowUp') return this.move(-1);

    // The press is left untaken, so that it writes where the focus now is. A blank presses the focused button.
    const isWriting = event.key === 'Backspace' || /^\S$/u.test(event.key);
    if (isWriting && !isInTextEntry(event)) this.field?.focus();
    return false;
  }

  private move(step: 1 | -1): boolean {
    const stops = [this.field, ...this.element.querySelectorAll<HTMLElement>('.vm-row:not(.is-apart)')];
    const origin = stops.findIndex((stop) => stop === document.activeElement);
    const next = origin < 0 ? stops.at(step) : stops[origin + step];
    next?.focus({ preventScroll: true });
    next?.scrollIntoView({ block: 'nearest' });
    return true;
  }

  private get field(): HTMLElement | null {
    return this.element.querySelector('input');
  }
}

/*
 * Offers the column limits as a keyboard-operable list and hands the chosen value to whoever
 * opened it, through the overlay handle. The opener passes the current limit in as selected, which
 * marks one option and decides where the focus starts. Nothing is stored here: a click just
 * dismisses the popover with the option's value.
 */
import { ChangeDetectionStrategy, Component, ElementRef, afterNextRender, inject, input } from '@angular/core';
import { OverlayHandle } from '@ui/overlays';

export type ColumnLimit = 'auto' | number;

/**
 * The order here is the order on screen. Each value must occur once, because the template tracks
 * the options by it and the landing view finds the label of the current limit by it.
 */
export const COLUMN_OPTIONS: readonly { value: ColumnLimit; label: string; description: string }[] = [
  { value: 'auto', label: 'Auto', description: 'Let Velmora adjust the columns for you' },
  { value: 2, label: '2 columns', description: 'Keep two chats in view' },
  { value: 3, label: '3 columns', description: 'Work across three chats' },
  { value: 4, label: '4 columns', description: 'Show up to four chats' },
  { value: 5, label: '5 columns', description: 'Great for wide monitors' },
  { value: 6, label: '6 columns', description: 'Maximum side-by-side' },
];

/** The list of column limits, as a popover that closes with the chosen one. */
@Component({
  selector: 'app-column-options',
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: { class: 'vm-menu', role: 'listbox', 'aria-label': 'How many chats at once?' },
  template: `
    @for (option of options; track option.value) {
      <button
        #button
        type="button"
        role="option"
        class="vm-menu__item"
        [attr.aria-selected]="option.value === selected()"
        (click)="handle.dismiss(option.value)"
        (keydown.arrowDown)="moveTo(button.nextElementSibling, $event)"
        (keydown.arrowUp)="moveTo(button.previousElementSibling, $event)"
      >
        {{ option.label }}
        <small>{{ option.description }}</small>
      </button>
    }
  `,
  styles: `
    :host {
      display: block;
    }
    button {
      display: grid;
      gap: 0;
      align-content: center;
      height: 48px;
    }
    button[aria-selected='true'] {
      background: var(--vm-accent-soft);
    }
    small {
      font: var(--vm-type-caption);
      color: var(--vm-text-2);
    }
  `,
})
export class ColumnOptionsComponent {
  readonly selected = input.required<ColumnLimit>();
  protected readonly options = COLUMN_OPTIONS;
  protected readonly handle = inject<OverlayHandle<ColumnLimit>>(OverlayHandle);

  constructor() {
    const list = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
    // The buttons do not exist yet while the constructor runs, so the focus waits for the first
    // render. If selected matches no option, nothing is focused.
    afterNextRender(() => list.querySelector<HTMLElement>('[aria-selected="true"]')?.focus());
  }

  /**
   * At either end the sibling is null, so the focus stays where it is and does not wrap around.
   */
  protected moveTo(option: Element | null, event: Event): void {
    // Keeps the arrow key from scrolling as well, even at the ends of the list.
    event.preventDefault();
    if (option instanceof HTMLElement) option.focus();
  }
}

/*
 * Draws the search field and the Cancel button and hands what happens in them to `ListSearch`,
 * which holds the text and decides whether the panel shows. Typing, Enter, focus and Escape each
 * reach a method of that shared service, and the template redraws from its signals. Cancel reads
 * the click's `detail`, which is 0 when a key pressed the button, to tell keys from the mouse.
 */
import { ApplicationRef, ChangeDetectionStrategy, Component, ElementRef, inject } from '@angular/core';
import { SearchField } from '@ui/search-field';
import { ListSearch } from './list-search';

/** The search bar. */
@Component({
  selector: 'app-convo-search',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [SearchField],
  host: { role: 'search', '(focusout)': 'leave($event)', '(keydown)': 'makeWayForTab($event)' },
  styles: `
    :host {
      display: flex;
      gap: var(--vm-2);
      padding: var(--vm-1) var(--vm-5) var(--vm-4);
    }
    :host(:first-child) {
      padding-top: var(--vm-5);
    }
    .vm-button {
      padding-inline: var(--vm-4);
    }
  `,
  template: `
    <app-search-field
      [value]="search.searchText()"
      (valueChange)="search.onSearchInput($event)"
      (submitted)="search.onSearchSubmit()"
      (focusin)="search.onSearchFocus()"
      (keydown.escape)="escape($event)"
    />
    @if (search.isSearchModeActive()) {
      <button
        class="vm-button vm-button--text"
        aria-label="Cancel search"
        (click)="search.onSearchClear($event.detail ? 'mouse' : 'keys')"
      >
        Cancel
      </button>
    }
  `,
})
export class ConvoSearch {
  protected readonly search = inject(ListSearch);
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly application = inject(ApplicationRef);

  protected leave({ relatedTarget }: FocusEvent): void {
    // Moving from the field to Cancel stays inside and ends nothing. A null `relatedTarget` counts
    // as leaving, since `contains(null)` is false.
    if (!this.element.contains(relatedTarget as Node | null)) this.search.onSearchBlur();
  }

  /** Toolbar and list must be drawn again before the browser looks for the next control. */
  protected makeWayForTab({ key }: KeyboardEvent): void {
    if (key !== 'Tab') return;
    this.search.onSearchBlur();
    this.application.tick();
  }

  /** Left to itself the field would only empty, and need a second Escape. */
  protected escape(event: Event): void {
    event.preventDefault();
    // Turns search mode off at once, so `SearchKeyboard` declines this keydown if it gets there
    // too.
    this.search.onSearchClear('keys');
  }
}

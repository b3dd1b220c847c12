import { ChangeDetectionStrategy, Component, type ElementRef, input, model, output, viewChild } from '@angular/core';
import { closeOutline, searchOutline } from 'ionicons/icons';
import { IconButton } from './icon-button';
import { Icon } from './icon';

/** A search box. `value` follows every key. Escape empties it. */
@Component({
  selector: 'app-search-field',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Icon, IconButton],
  styles: ':host { display: flex; flex: 1; min-width: 0; } label { min-width: 0; }',
  template: `
    <label class="vm-search">
      <app-icon class="vm-icon--sm" [icon]="icons.search" />
      <input
        #field
        type="text"
        role="searchbox"
        dir="auto"
        autocomplete="off"
        spellcheck="false"
        [placeholder]="placeholder()"
        [attr.aria-label]="placeholder()"
        [value]="value()"
        (input)="value.set(field.value)"
        (blur)="$event.relatedTarget && field.setSelectionRange(0, field.value.length)"
        (keydown.enter)="submit($event)"
        (keydown.escape)="escape($event)"
      />
      @if (value()) {
        <button
          appIconButton="Clear search"
          [icon]="icons.clear"
          class="vm-icon-button--tiny"
          (click)="clear(); focus()"
        ></button>
      }
    </label>
  `,
})
export class SearchField {
  readonly value = model('');
  readonly placeholder = input('Search');
  /** Enter was pressed on a text: it chooses the first match. */
  readonly submitted = output();

  protected readonly icons = { search: searchOutline, clear: closeOutline };
  private readonly field = viewChild.required<ElementRef<HTMLInputElement>>('field');

  /** What is typed next takes the place of the former search. */
  focus(): void {
    this.field().nativeElement.focus();
    this.field().nativeElement.select();
  }

  /** What is typed next stands behind the former search, wherever the keyboard was. */
  goOn(): void {
    const field = this.field().nativeElement;
    field.focus();
    field.setSelectionRange(field.value.length, field.value.length);
  }

  clear(): void {
    this.value.set('');
  }

  /** The press must not go on to whatever gets the keyboard next. */
  protected submit(event: Event): void {
    if (!this.value().trim()) return;
    event.preventDefault();
    if (!(event as KeyboardEvent).repeat) this.submitted.emit();
  }

  protected escape(event: Event): void {
    if (!this.value()) return;
    event.preventDefault();
    this.clear();
  }
}

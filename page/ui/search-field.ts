import {
  ChangeDetectionStrategy,
  Component,
  type ElementRef,
  type OnDestroy,
  input,
  model,
  output,
  viewChild,
} from '@angular/core';
import { closeOutline, searchOutline } from 'ionicons/icons';
import { IconButton } from './icon-button';
import { Icon } from './icon';

/** A search box. `value` follows every key; `searched` waits for a pause in typing. Escape empties it. */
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
        [disabled]="disabled()"
        [value]="value()"
        (input)="type(field.value)"
        (blur)="$event.relatedTarget && field.setSelectionRange(0, field.value.length)"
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
export class SearchField implements OnDestroy {
  readonly value = model('');
  readonly placeholder = input('Search');
  readonly delayMs = input(250);
  readonly disabled = input(false);
  /** The text after a pause in typing; the empty text at once. */
  readonly searched = output<string>();

  protected readonly icons = { search: searchOutline, clear: closeOutline };
  private readonly field = viewChild.required<ElementRef<HTMLInputElement>>('field');
  private timer?: ReturnType<typeof setTimeout>;

  ngOnDestroy(): void {
    clearTimeout(this.timer);
  }

  /** What is typed next takes the place of the former search. */
  focus(): void {
    this.field().nativeElement.focus();
    this.field().nativeElement.select();
  }

  clear(): void {
    this.type('');
  }

  protected type(text: string): void {
    clearTimeout(this.timer);
    this.value.set(text);
    if (text) this.timer = setTimeout(() => this.searched.emit(text), this.delayMs());
    else this.searched.emit('');
  }

  protected escape(event: Event): void {
    if (!this.value()) return;
    event.preventDefault();
    this.clear();
  }
}

import {
  afterRenderEffect,
  ChangeDetectionStrategy,
  Component,
  DestroyRef,
  type ElementRef,
  inject,
  input,
  viewChildren,
} from '@angular/core';
import { Avatar } from '../avatar';
import type { MentionSuggestions } from './editor-host';

/** The people on offer after "@". The keyboard stays in the editor, whose screen reader hears who is marked. */
@Component({
  selector: 'app-mention-list',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Avatar],
  host: { class: 'vm-menu', role: 'listbox', 'aria-label': 'Mention', '(mousedown)': '$event.preventDefault()' },
  styles: ':host { display: block; width: 280px; max-width: 100%; max-height: 232px; overflow-y: auto; }',
  template: `
    @for (person of suggestions().people; track person.id) {
      <button
        #row
        type="button"
        role="option"
        tabindex="-1"
        class="vm-menu__item mention-list-item"
        [id]="'mention-list-item-id-' + person.id"
        [class.is-focused]="$index === suggestions().active"
        [attr.aria-selected]="$index === suggestions().active"
        (click)="suggestions().pick(person)"
      >
        <app-avatar size="sm" [name]="person.name" [picture]="person.photo" />
        <span class="vm-cut mention-list-item-fullname" dir="auto">{{ person.name }}</span>
        @if (person.detail) {
          <kbd>{{ person.detail }}</kbd>
        }
      </button>
    }
  `,
})
export class MentionList {
  readonly suggestions = input.required<MentionSuggestions>();
  private readonly rows = viewChildren<ElementRef<HTMLElement>>('row');

  constructor() {
    const editor = document.activeElement;
    afterRenderEffect(() => {
      const row = this.rows()[this.suggestions().active]?.nativeElement;
      row?.scrollIntoView({ block: 'nearest' });
      if (row) editor?.setAttribute('aria-activedescendant', row.id);
    });
    inject(DestroyRef).onDestroy(() => editor?.removeAttribute('aria-activedescendant'));
  }
}

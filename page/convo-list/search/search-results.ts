import { LiveAnnouncer } from '@angular/cdk/a11y';
import { ChangeDetectionStrategy, Component, effect, inject } from '@angular/core';
import { DirectoryRow } from '@groups';
import { ListOpening } from '../list-opening';
import { HitRow } from './hit-row';
import { ListSearch } from './list-search';
import { SearchKeyboard } from './search-keyboard';
import type { SearchResult } from './search-lookup';

/** What the search found. It stays when a result is chosen, so that one can go through several. */
@Component({
  selector: 'app-search-results',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [DirectoryRow, HitRow],
  host: { id: 'search-result-list-content', class: 'vm-panel__body vm-scroll' },
  styles: `
    :host {
      scroll-padding-block: var(--vm-9) var(--vm-4);
    }
    /* Where scroll bars take no room, they still end where the list's rows do. */
    :host > * {
      max-width: calc(100cqi - var(--vm-4) - var(--vm-5));
    }
  `,
  template: `
    @if (search.hasFoundNothing()) {
      <p class="vm-empty">No results</p>
    }
    @for (section of search.sections(); track section.category) {
      <h3 class="vm-section vm-section--plain">{{ section.title }}</h3>
      @for (result of section.rows; track result.key) {
        <button
          class="vm-row"
          [attr.data-search-key]="result.key"
          [attr.data-search-category]="section.category"
          (click)="open(result)"
        >
          @if (result.entry) {
            <app-directory-row [entry]="result.entry" />
          } @else {
            <app-hit-row [hit]="result.hit" />
          }
        </button>
      }
      @if (section.hasMore) {
        <button class="vm-row__link" [attr.data-search-key]="section.category" (click)="keyboard.showMore(section)">
          + Show more
        </button>
      }
    }
  `,
})
export class SearchResultsPanel {
  protected readonly search = inject(ListSearch);
  protected readonly keyboard = inject(SearchKeyboard);
  private readonly opening = inject(ListOpening);

  constructor() {
    // A screen reader stays in the search field.
    const announcer = inject(LiveAnnouncer);
    effect(() => this.search.hasFoundNothing() && void announcer.announce('No results'));
  }

  protected open(result: SearchResult): void {
    this.keyboard.rememberSearchResultSelection(result.key);
    if (result.entry) this.opening.onContactSelectHandler(result.entry.conversation);
    else void this.opening.onSearchResultSelectEmit(result.hit.message);
  }
}

import { afterNextRender, ElementRef, inject, Injectable, Injector } from '@angular/core';
import { ListSearch, type SearchSection } from './list-search';

/** Moves the focus between the search box and the results, which are the elements with a `data-search-key`. */
@Injectable()
export class SearchKeyboard {
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly injector = inject(Injector);
  private readonly search = inject(ListSearch);

  /** The result that was last focused or chosen. */
  private lastKey?: string;

  /** Answers whether it took the key. A result is a button, and Enter presses it by itself. */
  handleSearchResultNavigation({ key }: KeyboardEvent): boolean {
    if (!this.search.isSearchModeActive()) return false;
    if (key === 'Escape') this.search.onSearchClear('keys');
    else if (key === 'ArrowDown' && this.search.showSearchResult()) this.move(1);
    else if (key === 'ArrowUp' && this.search.showSearchResult()) this.move(-1);
    else return false;
    return true;
  }

  focusSearchInput(): void {
    const { box } = this;
    box?.focus({ preventScroll: true });
    box?.setSelectionRange(box.value.length, box.value.length);
  }

  /** Shows signs in the box that are still being composed. They change no search yet. */
  preview(signs: string): void {
    if (this.box) this.box.value = this.search.searchText() + signs;
  }

  /** Back to the result that was left, else to the first, else to the box. */
  restoreSearchFocus(): void {
    const { results } = this;
    this.focus(results.find(({ dataset }) => dataset['searchKey'] === this.lastKey) ?? results.at(0));
  }

  rememberSearchResultSelection(key: string): void {
    this.lastKey = key;
  }

  /** The focus goes on from the button to the first of the new rows. */
  showMore({ category, rows }: SearchSection): void {
    this.search.loadMoreSearchResultsFor(category);
    const firstNew = () => this.results.filter(({ dataset }) => dataset['searchCategory'] === category).at(rows.length);
    afterNextRender(() => this.focus(firstNew()), { injector: this.injector });
  }

  /** Whoever types on and presses ArrowDown and Enter at once means somebody whom the next answer will show. */
  private move(step: 1 | -1): void {
    if (this.search.isOutdated()) return this.focusSearchInput();
    const { results } = this;
    const origin = results.findIndex((result) => result === document.activeElement);
    this.focus(results[Math.min(origin + step, results.length - 1)]);
  }

  private focus(result: HTMLElement | undefined): void {
    if (!result) return this.focusSearchInput();
    this.lastKey = result.dataset['searchKey'];
    result.focus({ preventScroll: true });
    result.scrollIntoView({ block: 'nearest' });
  }

  private get box(): HTMLInputElement | null {
    return this.element.querySelector('app-convo-search input');
  }

  private get results(): HTMLElement[] {
    return [...this.element.querySelectorAll<HTMLElement>('[data-search-key]')];
  }
}

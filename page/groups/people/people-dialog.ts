import { Directive, signal, viewChild } from '@angular/core';
import { isInTextEntry } from '@ui/keyboard';
import { SearchField } from '@ui/search-field';
import { PeopleList } from './people-list';

/** A dialog with a search field above a list of people: ArrowDown enters the list, and typing goes into the field. */
@Directive({ host: { class: 'vm-dialog vm-dialog--picker', '(keydown)': 'keyHandle($event)' } })
export abstract class PeopleDialog {
  protected readonly field = viewChild.required(SearchField);
  private readonly peopleList = viewChild.required(PeopleList);

  protected readonly searchText = signal('');

  /** After a tick the next name can be typed at once. */
  protected chooseFirst(): void {
    const list = this.peopleList();
    if (list.pressFirst() && list.ticked()) this.field().clear();
  }

  protected keyHandle(event: KeyboardEvent): void {
    if (event.defaultPrevented || event.ctrlKey || event.metaKey || event.altKey) return;
    if (event.key === 'ArrowDown') {
      event.preventDefault();
      this.peopleList().focus();
    } else if ((event.key === 'Backspace' || /^\S$/u.test(event.key)) && !isInTextEntry(event)) {
      this.field().focus();
    }
  }
}

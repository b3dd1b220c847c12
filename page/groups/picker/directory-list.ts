import { ChangeDetectionStrategy, Component, ElementRef, inject, input, output, signal } from '@angular/core';
import type { DirectoryEntry } from '../contacts/directory-entries';
import { DirectoryRow } from '../contacts/directory-row';

export interface PickableRow {
  readonly entry: DirectoryEntry;
  /** The heading under which it stands. */
  readonly section: string;
  /** It is shown, and can't be picked. */
  readonly isRestricted?: boolean;
  /** The arrow keys pass over it. */
  readonly isApart?: boolean;
}

const ROW_PX = 66;
const STEP_PX = 4 * ROW_PX;
const LEAD_PX = 600;

/**
 * The scrolling list of a dialog in which one person or chat is picked. Far from its view a row is only its place and its name, so
 * that thousands open at once and the scroll bar is true from the start. Content of the class `above` stands before the rows, all other
 * behind them.
 */
@Component({
  selector: 'app-directory-list',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [DirectoryRow],
  host: { class: 'vm-dialog__body vm-dialog__body--list vm-scroll', '(scroll)': 'followScroll()' },
  template: `
    <ng-content select=".above" />
    @for (row of rows(); track row.section + row.entry.conversation.id) {
      @if ($first || row.section !== rows()[$index - 1].section) {
        <h3 class="vm-section vm-section--plain">{{ row.section }}</h3>
      }
      <button
        class="vm-row"
        [class.is-off]="row.isRestricted"
        [class.is-apart]="row.isApart"
        [attr.aria-disabled]="row.isRestricted || null"
        [tabindex]="$first ? 0 : -1"
        (click)="row.isRestricted || picked.emit(row.entry)"
      >
        @if (isNear($index)) {
          <app-directory-row [entry]="row.entry">
            @if (busyWith() === row.entry.conversation.id) {
              <span class="vm-row__side vm-spin" role="progressbar" aria-label="Sending"></span>
            }
          </app-directory-row>
        } @else {
          {{ row.entry.conversation.name }}
        }
      </button>
    }
    <ng-content />
  `,
  styles: `
    .vm-row.is-off:hover {
      background: none;
    }
    :host-context([aria-busy='true']) .vm-row {
      pointer-events: none;
    }
  `,
})
export class DirectoryList {
  readonly rows = input.required<readonly PickableRow[]>();
  /** The id of the conversation whose pick is being carried out. */
  readonly busyWith = input<string | null>(null);
  readonly picked = output<DirectoryEntry>();

  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly scrollTop = signal(0);

  scrollToTop(): void {
    this.element.scrollTop = 0;
  }

  pressFirst(): void {
    this.element.querySelector<HTMLElement>('.vm-row')?.click();
  }

  protected followScroll(): void {
    this.scrollTop.set(Math.floor(this.element.scrollTop / STEP_PX) * STEP_PX);
  }

  /** The few headings between the rows lie within the lead. */
  protected isNear(index: number): boolean {
    const fromTop = index * ROW_PX - this.scrollTop();
    return fromTop > -LEAD_PX && fromTop < innerHeight + LEAD_PX;
  }
}

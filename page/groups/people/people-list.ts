import {
  afterNextRender,
  ChangeDetectionStrategy,
  Component,
  computed,
  ElementRef,
  inject,
  Injector,
  input,
  linkedSignal,
  output,
  signal,
  viewChild,
} from '@angular/core';
import type { Conversation } from '@core/conversations/conversation';
import { teamMemberId, type User } from '@core/records';
import { TeamState } from '@core/state/team-state';
import type { Anchor } from '@ui/overlays';
import { DirectoryEntries, type DirectoryEntry } from '../contacts/directory-entries';
import { DirectoryRow } from '../contacts/directory-row';
import { CheckMark } from './check-mark';

export interface PeopleSection {
  heading?: string;
  people: readonly User[];
}

export interface PersonPress {
  person: User;
  at: Anchor;
}

interface Row {
  person: User;
  heading?: string;
  top: number;
}

const ROW_PX = 66;
const HEADING_PX = 32;
const LEAD_PX = 600;
const PAGE_ROWS = 7;

let listCount = 0;

/**
 * A scrolling list of any number of people, of which only the rows near the view are drawn.
 * Since rows come and go, the list itself holds the focus and marks the row that the keys are on.
 */
@Component({
  selector: 'app-people-list',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [CheckMark, DirectoryRow],
  host: {
    class: 'vm-scroll',
    role: 'listbox',
    '[tabindex]': 'rows().length > 0 ? 0 : -1',
    '[attr.aria-multiselectable]': '!!ticked()',
    '[attr.aria-activedescendant]': 'markedRow() && idOf(markedRow())',
    '(scroll)': 'followScroll()',
    '(keydown)': 'keyHandle($event)',
  },
  templateUrl: './people-list.html',
  styleUrl: './people-list.css',
})
export class PeopleList {
  readonly sections = input.required<readonly PeopleSection[]>();
  /** With a group, the rows tell the roles in it. */
  readonly group = input<Conversation | null>();
  /** Link ids. With these, the rows have check boxes. */
  readonly ticked = input<ReadonlySet<string>>();
  /** Stands in place of the own name. */
  readonly ownName = input<string>();
  readonly pressed = output<PersonPress>();
  /** ArrowUp on the first row. */
  readonly leftAtTop = output();

  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly injector = inject(Injector);
  private readonly entries = inject(DirectoryEntries);
  private readonly teams = inject(TeamState);
  private readonly drawing = viewChild.required<ElementRef<HTMLElement>>('drawing');
  private readonly listId = `people-${++listCount}`;
  private readonly scrollTop = signal(0);

  protected readonly headingPx = HEADING_PX;
  protected readonly rows = computed(() => layOut(this.sections()));
  protected readonly height = computed(() => (this.rows().at(-1)?.top ?? -ROW_PX) + ROW_PX);

  /** The mark stays with its person, and in its place when the person goes. */
  private readonly markedIndex = linkedSignal<Row[], number>({
    source: this.rows,
    computation: (rows, previous) => {
      const linkId = previous?.source[previous.value]?.person.linkId;
      const index = rows.findIndex(({ person }) => person.linkId === linkId);
      return index >= 0 ? index : Math.max(0, Math.min(previous?.value ?? 0, rows.length - 1));
    },
  });
  protected readonly markedRow = computed(() => this.rows()[this.markedIndex()]);

  protected readonly drawnRows = computed(() => {
    const from = Math.min(this.scrollTop(), this.height()) - LEAD_PX;
    const to = from + innerHeight + 2 * LEAD_PX;
    return this.rows()
      .map((row, index) => ({ row, index }))
      .filter(({ row }) => (row.top >= from && row.top <= to) || row === this.markedRow())
      .map(({ row, index }) => ({ row, index, entry: this.entryOf(row.person), roles: this.rolesOf(row.person) }));
  });

  /** Takes the keyboard, on the first row. */
  focus(): void {
    if (this.rows().length === 0) return;
    this.element.focus();
    this.moveTo(0);
  }

  /** For a name that was typed. Answers whether there is one. Whoever has a tick keeps it: the name was typed to choose them. */
  pressFirst(): boolean {
    this.markedIndex.set(0);
    return !!this.ticked()?.has(this.markedRow()?.person.linkId) || this.pressMarked();
  }

  scrollToTop(): void {
    this.drawing().nativeElement.style.minHeight = '';
    this.element.scrollTop = 0;
  }

  protected idOf({ person }: Row): string {
    return `${this.listId}_${person.linkId}`;
  }

  protected followScroll(): void {
    this.scrollTop.set(Math.floor(this.element.scrollTop / (4 * ROW_PX)) * 4 * ROW_PX);
  }

  /** A tick can add a line of chips above the list. The rows stay where they are all the same: the pointer is on its way to the next. */
  protected click(index: number, event: MouseEvent): void {
    const { offsetTop, scrollTop } = this.element;
    const keepPlace = () => {
      const shift = this.element.offsetTop - offsetTop;
      if (shift === 0) return;
      const top = scrollTop + shift;
      // A short list has nothing to scroll by itself.
      this.drawing().nativeElement.style.minHeight = `${top + this.element.clientHeight}px`;
      this.element.scrollTop = top;
    };
    // First, since the press may close the dialog.
    afterNextRender(keepPlace, { injector: this.injector });
    this.press(index, event);
  }

  private press(index: number, at: Anchor): void {
    this.markedIndex.set(index);
    this.pressed.emit({ person: this.rows()[index].person, at });
  }

  protected keyHandle(event: KeyboardEvent): void {
    const index = this.markedIndex();
    const pressMarked = () => event.repeat || this.pressMarked();
    const actions: Partial<Record<string, () => void>> = {
      ArrowDown: () => this.moveTo(index + 1),
      ArrowUp: () => (index === 0 ? this.leftAtTop.emit() : this.moveTo(index - 1)),
      PageDown: () => this.moveTo(index + PAGE_ROWS),
      PageUp: () => this.moveTo(index - PAGE_ROWS),
      Home: () => this.moveTo(0),
      End: () => this.moveTo(Infinity),
      Enter: pressMarked,
      ' ': pressMarked,
    };
    const action = actions[event.key];
    if (!action || !this.markedRow() || event.ctrlKey || event.metaKey || event.altKey) return;
    event.preventDefault();
    action();
  }

  private pressMarked(): boolean {
    const marked = this.markedRow();
    const row = marked && document.getElementById(this.idOf(marked));
    if (row) this.press(this.markedIndex(), row);
    return !!row;
  }

  private moveTo(index: number): void {
    this.markedIndex.set(Math.max(0, Math.min(index, this.rows().length - 1)));
    // The row may not be drawn yet; an empty box in its place scrolls this list and whatever holds it.
    const { top, heading } = this.markedRow();
    const above = heading ? HEADING_PX : 0;
    const place = this.element.querySelector<HTMLElement>('.place');
    if (!place) return;
    Object.assign(place.style, { top: `${top - above}px`, height: `${ROW_PX + above}px` });
    place.scrollIntoView({ block: 'nearest' });
  }

  private entryOf(person: User): DirectoryEntry {
    const entry = this.entries.ofPerson(person);
    return person.phone ? entry : { ...entry, detail: '' };
  }

  private rolesOf({ linkId }: User): string[] {
    const group = this.group();
    if (!group) return [];
    const teamRole = group.team && this.teams.teamMemberMapById()[teamMemberId(group.team.teamId, linkId)]?.userRole;
    const rank = group.groupOwner === linkId ? 'Owner' : group.groupAdmins?.includes(linkId) && 'Admin';
    return [rank, teamRole === 'guest' && 'Guest'].filter((role) => typeof role === 'string');
  }
}

function layOut(sections: readonly PeopleSection[]): Row[] {
  let bottom = 0;
  return sections.flatMap(({ heading, people }) =>
    people.map((person, index) => {
      const ownHeading = index === 0 ? heading : undefined;
      const top = bottom + (ownHeading ? HEADING_PX : 0);
      bottom = top + ROW_PX;
      return { person, heading: ownHeading, top };
    }),
  );
}

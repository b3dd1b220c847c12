import {
  afterNextRender,
  ChangeDetectionStrategy,
  Component,
  computed,
  type ElementRef,
  inject,
  Injector,
  output,
  signal,
  viewChild,
} from '@angular/core';
import { outputFromObservable } from '@angular/core/rxjs-interop';
import { archiveOutline, chatbubblesOutline } from 'ionicons/icons';
import { map } from 'rxjs';
import { SpecialColumnId } from '@core/columns';
import { allThreadsTitle } from '@core/messages/thread-texts';
import { Icon } from '@ui/icon';
import { ConvoListState } from './convo-list-state';
import { ListDropRows } from './rows/list-drop-rows';
import { ENTRIES, ListKeyboard } from './list-keyboard';
import { ListMenus } from './list-menus';
import { ListOpening } from './list-opening';
import { ListSections } from './rows/list-sections';
import { ITEM_HEIGHTS, windowOf } from './rows/list-window';
import { PointerAim } from './rows/pointer-aim';
import { ConvoSearch } from './search/convo-search';
import { ListSearch } from './search/list-search';
import { SearchKeyboard } from './search/search-keyboard';
import { SearchResultsPanel } from './search/search-results';
import { ThreadRows } from './rows/thread-rows';
import { ConvoBanners } from './views/convo-banners';
import { ConvoRow } from './views/convo-row';
import { ConvoToolbar } from './views/convo-toolbar';
import { SectionLabel } from './views/section-label';

/** How far rows are drawn beyond the visible ones, and the step in which that follows the scrolling. */
const LEAD_PX = 400;

/** The sidebar of the chat page. */
@Component({
  selector: 'convo-list',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [ConvoBanners, ConvoRow, ConvoSearch, ConvoToolbar, Icon, SearchResultsPanel, SectionLabel],
  providers: [
    ConvoListState,
    ThreadRows,
    ListSections,
    ListOpening,
    ListSearch,
    ListMenus,
    SearchKeyboard,
    ListKeyboard,
    ListDropRows,
    PointerAim,
  ],
  host: { class: 'vm-panel', tabindex: '-1', role: 'navigation', 'aria-label': 'Conversations' },
  templateUrl: './convo-list.component.html',
  styles: `
    :host {
      height: 100%;
      container-type: inline-size;
    }
    .vm-panel__body {
      scroll-padding-block: var(--vm-4);
      /* The scroll bar's room, kept also in a list that needs none. */
      padding-inline-end: 0;
      scrollbar-gutter: stable;
    }
    /* Where scroll bars take no room, the rows still end where the search does. */
    .vm-panel__body > * {
      max-width: calc(100cqi - var(--vm-4) - var(--vm-5));
    }
    /* These shift while the list is half drawn, and the view must not follow them. */
    .gap,
    app-convo-row[tabindex='0'] {
      overflow-anchor: none;
    }
    .is-in-team {
      margin-inline-start: var(--vm-4);
      width: auto;
    }
  `,
})
export class ConvoListComponent {
  protected readonly sections = inject(ListSections);
  protected readonly search = inject(ListSearch);
  protected readonly keyboard = inject(ListKeyboard);
  protected readonly opening = inject(ListOpening);
  private readonly injector = inject(Injector);

  readonly onConversationSelect = outputFromObservable(this.opening.opened$);
  readonly updateUiInfoOnMessageRepliesClick = outputFromObservable(this.opening.threadWanted$);
  readonly updateUiInfoOnMessageThreadsClick = outputFromObservable(this.opening.threadListWanted$);
  readonly onConvoListOptionsSelect = outputFromObservable(
    this.opening.allThreadsWanted$.pipe(map(() => SpecialColumnId.ALL_THREADS)),
  );
  readonly firstColumnEventEmitHandler = outputFromObservable(inject(ListMenus).firstColumnEvent$);
  /** The notice that the phone's app is too old was pressed. */
  readonly onSelectMobileAppVersion = output<true>();

  protected readonly entries = ENTRIES;
  protected readonly allThreadsTitle = allThreadsTitle();
  protected readonly icons = { archiveOutline, chatbubblesOutline };
  private readonly content = viewChild.required<ElementRef<HTMLElement>>('content');
  private readonly scrolledSteps = signal(0);
  private readonly pressedKey = signal<string | undefined>(undefined);

  protected readonly heights = ITEM_HEIGHTS;
  /** The row at the keyboard's place and the button pressed last are always drawn, so that they can have the focus and be scrolled to. */
  protected readonly window = computed(() => {
    const top = (this.scrolledSteps() - 1) * LEAD_PX;
    const height = Math.max(screen.height, innerHeight) + 3 * LEAD_PX;
    return windowOf(this.sections.convoListItems(), top, height, [this.keyboard.tabStop(), this.pressedKey()]);
  });

  constructor() {
    inject(ListDropRows);
    inject(PointerAim);
  }

  protected followScroll(): void {
    this.scrolledSteps.set(Math.floor(this.content().nativeElement.scrollTop / LEAD_PX));
  }

  /** Keeps a pressed button under the pointer while rows come and go above it. */
  protected keepInPlace(button: HTMLElement, key: string): void {
    this.pressedKey.set(key);
    const { top } = button.getBoundingClientRect();
    const scrollBack = () => {
      this.content().nativeElement.scrollBy(0, button.getBoundingClientRect().top - top);
      this.followScroll();
    };
    afterNextRender(scrollBack, { injector: this.injector });
  }
}

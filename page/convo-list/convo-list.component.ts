import {
  afterNextRender,
  ChangeDetectionStrategy,
  Component,
  type ElementRef,
  inject,
  Injector,
  output,
  viewChild,
} from '@angular/core';
import { outputFromObservable } from '@angular/core/rxjs-interop';
import { archiveOutline, chatbubblesOutline } from 'ionicons/icons';
import { Icon } from '@ui/icon';
import { HIDDEN_CHATS, ListKeyboard } from './list-keyboard';
import { ListMenus } from './list-menus';
import { ListOpening } from './list-opening';
import { ListSections } from './list-sections';
import { ConvoBanners } from './views/convo-banners';
import { ConvoRow } from './views/convo-row';
import { ConvoToolbar } from './views/convo-toolbar';
import { SectionLabel } from './views/section-label';

/** The sidebar of the chat page. */
@Component({
  selector: 'convo-list',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [ConvoBanners, ConvoRow, ConvoToolbar, Icon, SectionLabel],
  providers: [ListSections, ListOpening, ListMenus, ListKeyboard],
  host: { class: 'vm-panel', role: 'navigation', 'aria-label': 'Conversations' },
  templateUrl: './convo-list.component.html',
  styles: `
    :host {
      height: 100%;
    }
    .vm-panel__body {
      scroll-padding-block: var(--vm-4);
    }
    .is-in-team {
      margin-inline-start: var(--vm-4);
      width: auto;
    }
  `,
})
export class ConvoListComponent {
  protected readonly sections = inject(ListSections);
  protected readonly keyboard = inject(ListKeyboard);
  private readonly injector = inject(Injector);

  /** A conversation that no column shows was chosen. */
  readonly onConversationSelect = outputFromObservable(inject(ListOpening).columnWanted$);
  readonly firstColumnEventEmitHandler = outputFromObservable(inject(ListMenus).firstColumnEvent$);
  /** The notice that the phone's app is too old was pressed. */
  readonly onSelectMobileAppVersion = output<true>();

  protected readonly hiddenChats = HIDDEN_CHATS;
  protected readonly icons = { archiveOutline, chatbubblesOutline };
  private readonly content = viewChild.required<ElementRef<HTMLElement>>('content');

  protected showHiddenChats(): void {
    this.sections.toggleArchive();
    this.keyboard.restoreConvoListContextFocus();
  }

  /** Keeps a pressed button under the pointer while rows come and go above it. */
  protected keepInPlace(button: HTMLElement): void {
    const { top } = button.getBoundingClientRect();
    const scrollBack = () => this.content().nativeElement.scrollBy(0, button.getBoundingClientRect().top - top);
    afterNextRender(scrollBack, { injector: this.injector });
  }
}

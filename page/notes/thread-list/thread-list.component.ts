import {
  afterRenderEffect,
  ChangeDetectionStrategy,
  Component,
  computed,
  effect,
  type ElementRef,
  inject,
  input,
  output,
  signal,
  viewChild,
} from '@angular/core';
import { WindowEvents } from '@account/host/window-events.service';
import { ChatThreadInfoList, SpecialColumnId } from '@core/columns';
import type { Conversation } from '@core/conversations/conversation';
import { formatMemberCount } from '@core/conversations/conversation-preview';
import { environment } from '@core/environment';
import { allThreadsTitle } from '@core/messages/thread-texts';
import { rootOfThread, type ThreadRecord } from '@core/records';
import { TeamState } from '@core/state/team-state';
import type { ThreadOpenRequest } from '@core/state/thread-views';
import { ThemeService } from '@core/theme/theme.service';
import { ColumnSwitches } from '@message-actions/conversation-menu';
import { Avatar } from '@ui/avatar';
import { IconButton } from '@ui/icon-button';
import { FocusOnShow } from '@ui/focus-on-show';
import { Icon } from '@ui/icon';
import { InfoTickerComponent } from '@ui/info-ticker/info-ticker.component';
import { SwitchStrip } from '@ui/switch-strip';
import { Wallpaper } from '@ui/tone-overlay/wallpaper';
import { alertCircleOutline, arrowBackOutline, chatbubblesOutline, filterOutline } from 'ionicons/icons';
import { ThreadFilterMenu } from './filter/thread-filter-menu';
import { ThreadListFilter } from './filter/thread-list-filter';
import { ThreadCard } from './thread-card';
import { ThreadPages } from './thread-pages';

/** The next page is read while the end of the list is still this far below the visible rows. */
const PAGING_LEAD = '0px 0px 800px';

/** The threads, notes and tasks of a conversation, or of all, the latest activity first. */
@Component({
  selector: 'app-thread-list',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Avatar, FocusOnShow, Icon, InfoTickerComponent, SwitchStrip, ThreadCard, ThreadFilterMenu, Wallpaper, IconButton],
  providers: [ThreadListFilter, ThreadPages],
  templateUrl: './thread-list.component.html',
  styleUrl: './thread-list.component.css',
})
export class ThreadListComponent {
  /** Null for the threads of all conversations. */
  readonly currentSelectedConversation = input<Conversation | null>(null);
  readonly updateUiInfoOnMessageRepliesClick = output<ThreadOpenRequest>();
  /** The person wants to go back to the conversation. */
  readonly updateUiInfoOnThirdColClose = output();

  protected readonly pages = inject(ThreadPages);
  protected readonly filter = inject(ThreadListFilter);
  protected readonly columns = inject(ChatThreadInfoList);
  protected readonly themeService = inject(ThemeService);
  private readonly columnSwitches = inject(ColumnSwitches);
  private readonly teams = inject(TeamState).teamListMapById;

  private readonly body = viewChild.required<ElementRef<HTMLElement>>('body');
  private readonly sentinel = viewChild<ElementRef<HTMLElement>>('sentinel');
  private readonly filterButton = viewChild<IconButton>('filterButton');

  protected readonly icons = { alertCircleOutline, arrowBackOutline, chatbubblesOutline, filterOutline };
  protected readonly hideNoteEntry = environment.featureFlags.hideNoteEntry;
  protected readonly isTickerActive = inject(WindowEvents).isShown;
  protected readonly isFilterMenuOpen = signal(false);
  protected readonly listKey = computed(() => this.currentSelectedConversation()?.id ?? SpecialColumnId.ALL_THREADS);

  protected readonly title = computed(() => {
    if (!this.currentSelectedConversation()) return allThreadsTitle();
    return this.hideNoteEntry ? 'Threads' : 'Threads & Notes';
  });

  protected readonly resultLine = computed(() => {
    const count = this.pages.totalFilterCount();
    return this.filter.filterApplied() ? `${count} ${count > 1 ? 'results' : 'result'}` : '';
  });

  protected readonly tickerItems = computed(() => {
    const { name, team, memberCount } = this.currentSelectedConversation() ?? {};
    const texts = [name, team && this.teams()[team.teamId]?.teamName, memberCount ? formatMemberCount(memberCount) : ''];
    return texts.flatMap((text) => text?.trim() || []).map((value) => ({ value, tooltip: value }));
  });

  protected readonly switches = computed(() => {
    const [key, conversation] = [this.listKey(), this.currentSelectedConversation()];
    return [
      ...this.columnSwitches.ofLayout(key),
      ...(conversation ? this.columnSwitches.ofConversation(conversation) : []),
      this.columnSwitches.close(key, `Close ${conversation ? 'conversation' : allThreadsTitle()} column`),
    ];
  });

  constructor() {
    effect(() => {
      const [filter, filterApplied] = [this.filter.threadsFilter(), this.filter.filterApplied()];
      void this.pages.show({ conversationId: this.currentSelectedConversation()?.id, filter, filterApplied });
    });
    afterRenderEffect((onCleanup) => {
      // Each page gets a new observer, which reports at once should the end still be near.
      this.pages.threadsList();
      const sentinel = this.sentinel()?.nativeElement;
      if (!sentinel || this.pages.paging() !== 'more') return;
      const observer = new IntersectionObserver(
        (entries) => entries.some(({ isIntersecting }) => isIntersecting) && void this.pages.loadThreadsFromDBPagination(),
        { root: this.body().nativeElement, rootMargin: PAGING_LEAD },
      );
      observer.observe(sentinel);
      onCleanup(() => observer.disconnect());
    });
  }

  protected onThreadClick(thread: ThreadRecord): void {
    this.updateUiInfoOnMessageRepliesClick.emit({ root: rootOfThread(thread), cameFromThreadList: true });
  }

  protected closeThreadFilterMenu(): void {
    this.isFilterMenuOpen.set(false);
    this.filterButton()?.element.focus();
  }
}

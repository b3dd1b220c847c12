import { computed, inject, Injectable, linkedSignal, signal, untracked } from '@angular/core';
import { ChatThreadInfoList } from '@core/columns';
import type { Conversation } from '@core/conversations/conversation';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import { ScreenPreferences } from '@core/preferences';
import { TeamState } from '@core/state/team-state';
import { ConvoListState } from '../convo-list-state';
import { RowCounts } from './row-counts';
import type { ListEntry } from './row-values';
import { conversationsByName, flatList, RECENTS, RECENTS_STEP, sectionedList, type ShowMoreItem } from './sections';
import { ThreadRows } from './thread-rows';

/** The rows of the sidebar, and how the person has sorted and folded them. */
@Injectable()
export class ListSections {
  private readonly model = inject(ConversationListModel);
  private readonly columns = inject(ChatThreadInfoList);
  private readonly teams = inject(TeamState);
  private readonly preferences = inject(ScreenPreferences);
  private readonly state = inject(ConvoListState);
  private readonly threads = inject(ThreadRows).threadListCandidates;
  private readonly counts = inject(RowCounts);

  private readonly showingRepeats = signal<ReadonlySet<string>>(new Set());
  private readonly numberOfRecents = this.state.numberOfRecents;
  private readonly collapseState = computed(() => this.preferences.getPreferences().collapseState ?? {});
  private readonly byName = computed(() => {
    const { uiListByName } = this.model;
    return untracked(() => conversationsByName(uiListByName));
  });
  private readonly unreadCountOf = (entry: ListEntry) => this.counts.getListItemUnreadCount(entry, this.withReplies());

  /** A conversation that is read stays here until its column closes, so that it does not jump from under the pointer. */
  private readonly unread = linkedSignal({
    source: () => ({ conversations: this.model.uiList, open: this.columns.getSelectedIds(), withReplies: this.withReplies() }),
    computation: ({ conversations, open }, before?: { value: readonly Conversation[] }): readonly Conversation[] =>
      this.model.survey(() =>
        conversations.filter((entry) => this.unreadCountOf(entry) || (open.includes(entry.id) && before?.value.includes(entry))),
      ),
  });

  readonly showArchivedConvo = this.model.showArchived.asReadonly();
  /** Threads have no rows of their own, so that their replies count for their conversations. */
  readonly withReplies = computed(() => !this.state.showThreadsInSections());
  readonly isAnyHiddenChats = computed(() => this.model.isAnyArchived);
  /** The stored word for it is "alphabetical". */
  readonly isSortedByTime = computed(() => this.preferences.getPreferences().convoSortingCriteria === 'alphabetical');

  readonly convoListItems = computed(() => {
    const arrangement = {
      conversations: this.model.uiList,
      byName: this.byName(),
      threads: this.showArchivedConvo() ? [] : this.threads(),
      withReplies: this.withReplies(),
      unreadCountOf: this.unreadCountOf,
      unread: this.unread(),
      teams: this.teams.isTeamFetchingCompleted() ? this.teams.teamListMapById() : undefined,
      collapseState: this.collapseState(),
      showingRepeats: this.showingRepeats(),
      numberOfRecents: this.numberOfRecents(),
    };
    const arrange = this.showArchivedConvo() || this.isSortedByTime() ? flatList : sectionedList;
    return this.model.survey(() => arrange(arrangement));
  });

  toggleArchive(): void {
    this.model.toggleArchived();
  }

  toggleSorting(): void {
    this.preferences.updatePreferences('convoSortingCriteria', this.isSortedByTime() ? 'default' : 'alphabetical');
  }

  /** Folds or unfolds a section. A folded one forgets how far it was spread out. */
  toggleState(section: string): void {
    const isCollapsed = !this.collapseState()[section];
    this.preferences.updatePreferences('collapseState', { ...this.collapseState(), [section]: isCollapsed });
    if (!isCollapsed) return;
    if (section === RECENTS) this.numberOfRecents.set(RECENTS_STEP);
    if (this.showingRepeats().has(section)) this.toggleDuplicateVisibility(section);
  }

  expandSection({ isExpanded }: ShowMoreItem): void {
    this.numberOfRecents.update((count) => (isExpanded ? RECENTS_STEP : count + RECENTS_STEP));
  }

  toggleDuplicateVisibility(section: string): void {
    const sections = new Set(this.showingRepeats());
    if (!sections.delete(section)) sections.add(section);
    this.showingRepeats.set(sections);
  }
}

import { computed, inject, Injectable, linkedSignal, signal } from '@angular/core';
import { ChatThreadInfoList } from '@core/columns';
import type { Conversation } from '@core/conversations/conversation';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import { ScreenPreferences } from '@core/preferences';
import { TeamState } from '@core/state/team-state';
import { SortOrder } from '@core/utils/lists';
import { ConvoListState } from '../convo-list-state';
import { RowCounts } from './row-counts';
import { getListItemDisplayTime, type ListEntry } from './row-values';
import {
  type ConvoListItem,
  DIRECT,
  flatList,
  GROUPS,
  isSameItem,
  RECENTS,
  RECENTS_STEP,
  rowsOf,
  sectionedList,
  type ShowMoreItem,
} from './sections';
import { ThreadRows } from './thread-rows';

interface Arranged {
  source: { choices: unknown };
  value: readonly ConvoListItem[];
}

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
  private readonly byName = {
    pinned: this.rankByName(({ pinned }) => pinned),
    groups: this.rankByName(({ type, team }) => type === 'group' && !team),
    direct: this.rankByName(({ type }) => type !== 'group'),
    inTeams: this.rankByName(({ team }) => team),
  };
  private readonly groupRows = computed(() => rowsOf(GROUPS, this.byName.groups()));
  private readonly directRows = computed(() => rowsOf(DIRECT, this.byName.direct()));
  private readonly byTime = this.model.rankShown((entry) => getListItemDisplayTime(entry, false));
  private readonly byTimeWithReplies = this.model.rankShown((entry) => getListItemDisplayTime(entry, true));
  private readonly unreadCountOf = (entry: ListEntry) => this.counts.getListItemUnreadCount(entry, this.withReplies());

  /** A conversation that is read stays here until its column closes, so that it does not jump from under the pointer. */
  private readonly unread = linkedSignal({
    source: () => ({ conversations: this.model.uiList, open: this.columns.getSelectedIds(), withReplies: this.withReplies() }),
    computation: ({ conversations, open }, before?: { value: readonly Conversation[] }): readonly Conversation[] =>
      this.model.survey(() => {
        const former = (before?.value ?? []).filter((entry) => open.includes(entry.id) && conversations.includes(entry));
        return [...new Set([...this.model.unread().filter(this.unreadCountOf), ...former])];
      }),
  });

  readonly showArchivedConvo = this.model.showArchived.asReadonly();
  /** Threads have no rows of their own, so that their replies count for their conversations. */
  readonly withReplies = computed(() => !this.state.showThreadsInSections());
  readonly isAnyHiddenChats = computed(() => this.model.isAnyArchived);
  /** The stored word for it is "alphabetical". */
  readonly isSortedByTime = computed(() => this.preferences.getPreferences().convoSortingCriteria === 'alphabetical');

  private readonly arrangedItems = computed(() => {
    if (this.showArchivedConvo()) return this.flatList(this.model.archivedUiList);
    const conversations = this.withReplies() ? this.byTimeWithReplies() : this.byTime();
    const threads = this.threads();
    if (this.isSortedByTime()) return this.flatList([...conversations, ...threads]);
    const arrangement = {
      conversations,
      pinned: this.byName.pinned(),
      inTeams: this.byName.inTeams(),
      groups: this.groupRows(),
      direct: this.directRows(),
      threads,
      withReplies: this.withReplies(),
      unreadCountOf: this.unreadCountOf,
      unread: this.unread(),
      teams: this.teams.isTeamFetchingCompleted() ? this.teams.teamListMapById() : undefined,
      collapseState: this.collapseState(),
      showingRepeats: this.showingRepeats(),
      numberOfRecents: this.numberOfRecents(),
    };
    return this.model.survey(() => sectionedList(arrangement));
  });
  private readonly choices = computed(() => [
    this.showArchivedConvo(),
    this.isSortedByTime(),
    this.withReplies(),
    this.collapseState(),
    this.showingRepeats(),
    this.numberOfRecents(),
  ]);
  /** Whatever arrives, nothing changes its place while the person is about to press it. What they do themselves shows at once. */
  readonly convoListItems = linkedSignal({
    source: () => ({ items: this.arrangedItems(), isAimedAt: this.state.isAimedAt(), choices: this.choices() }),
    computation: ({ items, isAimedAt, choices }, before?: Arranged): readonly ConvoListItem[] =>
      isAimedAt && before?.value.length && before.source.choices === choices ? before.value : items,
    // Most messages change nothing but their own row.
    equal: (a, b) => a.length === b.length && a.every((item, index) => isSameItem(item, b[index])),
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

  private flatList(entries: readonly ListEntry[]): ConvoListItem[] {
    const withReplies = this.withReplies();
    return this.model.survey(() => flatList(entries, withReplies));
  }

  private rankByName(belongs: (conversation: Conversation) => unknown) {
    return this.model.rankShown((entry) => (belongs(entry) ? (entry.name?.toLowerCase() ?? '') : undefined), SortOrder.ascending);
  }
}

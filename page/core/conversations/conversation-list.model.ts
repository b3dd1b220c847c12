import { computed, inject, Injectable, linkedSignal, signal, untracked } from '@angular/core';
import { filter, map, Subject } from 'rxjs';
import { LoggerService } from '../logging/logger.service';
import type { ConversationRecord } from '../records';
import { UserState } from '../state/user-state';
import { sortedBy } from '../utils/lists';
import { Conversation, type ModelContext } from './conversation';
import { isGroupMember } from './conversation-records';
import { ConversationListChangeEvent as Change, type ConversationListEvent } from './conversation-list-event';

/** What decides whether and where a conversation stands in a list by name. */
const BY_NAME: readonly string[] = ['name', 'type', 'team', 'archived', 'isOnlyVisibleInContact', 'deleted'];

/** Owns every conversation of the page. All that is read here is tracked as a signal. */
@Injectable({ providedIn: 'root' })
export class ConversationListModel {
  private readonly loggerService = inject(LoggerService);

  /** Changes of the list and of all its conversations. */
  readonly subject = new Subject<ConversationListEvent>();
  readonly deletedConversationIds$ = this.subject.pipe(
    filter(({ type }) => type === Change.Deleted),
    map(({ data }) => data.id),
  );
  /** Ids of the conversations whose stored rows are to go. */
  readonly discarded$ = new Subject<string>();
  readonly showArchived = signal(false);
  /** The groups that the back end lists are all here. */
  readonly isGroupFetchingCompleted = signal(false);

  private readonly context: ModelContext = {
    subject: this.subject,
    users: inject(UserState),
    changed: (field) => {
      this.changes.update(next);
      if (BY_NAME.includes(field)) this.names.update(next);
    },
  };
  private readonly conversationById = new Map<string, Conversation>();
  private readonly membership = signal(0);
  /** Rises with every change of any conversation. */
  private readonly changes = signal(0);
  /** These rise when order or visibility may have changed, so that no other change of a conversation sorts a list. */
  private readonly arrangement = signal(0);
  private readonly names = signal(0);

  private readonly members = computed<readonly Conversation[]>(() => {
    this.membership();
    return [...this.conversationById.values()];
  });
  /** Sorted from the order before: a message moves one conversation, and a list that is nearly in order is sorted in one pass. */
  private readonly sorted = linkedSignal({
    source: () => ({ members: this.members(), arrangement: this.arrangement() }),
    computation: ({ members }, before?: { source: { members: unknown }; value: readonly Conversation[] }) => {
      const former = before?.source.members === members ? before.value : members;
      return untracked((): readonly Conversation[] => sortedBy(former, ({ sortingId }) => sortingId).reverse());
    },
  });
  private readonly shown = computed(() => this.listed(false));
  private readonly hidden = computed(() => this.listed(true));
  private readonly shownByName = computed(() => {
    this.membership();
    this.names();
    return untracked(() => sortedBy(this.shown(), ({ name }) => name?.toLowerCase() ?? ''));
  });

  constructor() {
    this.subject.subscribe(({ type, data }) => {
      if (this.conversationById.get(data.id) !== data) return;
      if (type === Change.LastMessageUpdated && data.isOnlyVisibleInContact) data.isOnlyVisibleInContact = false;
      if ([Change.ApplySort, Change.Archived, Change.AddedContactIntoConversation].includes(type)) this.arrangement.update(next);
    });
  }

  /** Pinned ones first, then by last activity. */
  get list(): readonly Conversation[] {
    return this.sorted();
  }

  /** What the sidebar shows in its present mode. */
  get uiList(): readonly Conversation[] {
    return this.showArchived() ? this.hidden() : this.shown();
  }

  /** The same without hidden ones, by name. */
  get uiListByName(): readonly Conversation[] {
    return this.shownByName();
  }

  get archivedUiList(): readonly Conversation[] {
    return this.hidden();
  }

  get isAnyArchived(): boolean {
    return this.hidden().length > 0;
  }

  get size(): number {
    this.membership();
    return this.conversationById.size;
  }

  get isEmpty(): boolean {
    return this.size === 0;
  }

  /**
   * Follows all conversations as one, for what is worked out of them together. Where each is followed by itself, every read
   * looks for it among all others.
   */
  survey<Result>(work: () => Result): Result {
    this.membership();
    this.changes();
    return untracked(work);
  }

  getConversationById(id: string | null | undefined): Conversation | undefined {
    this.membership();
    return id ? this.conversationById.get(id) : undefined;
  }

  isExistById(id: string): boolean {
    return !!this.getConversationById(id);
  }

  isUserInGroup(groupId: string, userId: string): boolean {
    return isGroupMember(this.getConversationById(groupId), userId);
  }

  addOrUpdate(record: ConversationRecord): Conversation {
    return untracked(() => this.conversationById.get(record.id)?.initOrUpdate(record) ?? this.add(record));
  }

  /** The conversation of that id. One that is new joins the sidebar only with its first message. */
  getOrBegin(record: ConversationRecord): Conversation {
    return this.getConversationById(record.id) ?? this.addOrUpdate({ ...record, isOnlyVisibleInContact: true });
  }

  /** Takes the conversation off the list and leaves its row; false when it was not listed. */
  deleteById(id: string): boolean {
    const conversation = this.conversationById.get(id);
    if (!conversation) return false;
    this.conversationById.delete(id);
    this.membership.update(next);
    this.subject.next({ type: Change.Deleted, data: conversation });
    return true;
  }

  deleteConversationFromStateAndDB(id: string): void {
    if (this.deleteById(id)) this.discarded$.next(id);
    else this.loggerService.log('ConversationListModal: No conversation found with ID', id);
  }

  toggleArchived(): void {
    this.showArchived.update((isShown) => !isShown);
  }

  clear(): void {
    this.conversationById.clear();
    this.showArchived.set(false);
    this.isGroupFetchingCompleted.set(false);
    this.membership.update(next);
  }

  private add(record: ConversationRecord): Conversation {
    const conversation = new Conversation(record, this.context);
    this.conversationById.set(conversation.id, conversation);
    this.membership.update(next);
    this.subject.next({ type: Change.Added, data: conversation });
    return conversation;
  }

  private listed(isArchived: boolean): Conversation[] {
    const all = this.sorted();
    return untracked(() => all.filter((entry) => isListed(entry, isArchived)));
  }
}

function isListed({ archived, isOnlyVisibleInContact, deleted }: Conversation, isArchived: boolean): boolean {
  return !!archived === isArchived && !isOnlyVisibleInContact && !deleted;
}

function next(count: number): number {
  return count + 1;
}

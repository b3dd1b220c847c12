import { computed, DestroyRef, inject, Injectable, type Signal, signal, untracked } from '@angular/core';
import { filter, map, Subject } from 'rxjs';
import { LoggerService } from '../logging/logger.service';
import type { ConversationRecord } from '../records';
import { UserState } from '../state/user-state';
import { SortOrder } from '../utils/lists';
import { Conversation, type ModelContext } from './conversation';
import { isGroupMember } from './conversation-records';
import { ConversationListChangeEvent as Change, type ConversationListEvent } from './conversation-list-event';
import { type KeyOf, Ranking } from './ranking';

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
    changed: (conversation) => this.follow(conversation),
  };
  private readonly conversationById = new Map<string, Conversation>();
  private readonly membership = signal(0);
  /** Rises with every change of any conversation. */
  private readonly changes = signal(0);
  private readonly rankings = new Set<Ranking<Conversation>>();

  private readonly all = this.rank(({ sortingId }) => sortingId);
  private readonly shown = this.rankShown(({ sortingId }) => sortingId);
  private readonly hidden = this.rank((entry) => (isListed(entry, true) ? entry.sortingId : undefined));
  /** The conversations with unread messages, without hidden ones. */
  readonly unread = this.rankShown(({ unreadCount, sortingId }) => (unreadCount ? sortingId : undefined));

  constructor() {
    this.subject.subscribe(({ type, data }) => {
      if (this.conversationById.get(data.id) !== data) return;
      if (type === Change.LastMessageUpdated && data.isOnlyVisibleInContact) data.isOnlyVisibleInContact = false;
    });
  }

  /** Pinned ones first, then by last activity. */
  get list(): readonly Conversation[] {
    return this.all();
  }

  /** What the sidebar shows in its present mode. */
  get uiList(): readonly Conversation[] {
    return this.showArchived() ? this.hidden() : this.shown();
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
    this.changes();
    return untracked(work);
  }

  /**
   * The conversations that get a key, in its order, without hidden ones. When one changes, no other is looked at. The list lasts as
   * long as the caller; call this where `inject` works.
   */
  rankShown(keyOf: KeyOf<Conversation>, order = SortOrder.descending): Signal<readonly Conversation[]> {
    return this.rank((entry) => (isListed(entry, false) ? keyOf(entry) : undefined), order);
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
    this.follow(conversation);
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
    const conversations = [...this.conversationById.values()];
    this.conversationById.clear();
    for (const conversation of conversations) this.follow(conversation);
    this.showArchived.set(false);
    this.isGroupFetchingCompleted.set(false);
    this.membership.update(next);
  }

  private add(record: ConversationRecord): Conversation {
    const conversation = new Conversation(record, this.context);
    this.conversationById.set(conversation.id, conversation);
    this.membership.update(next);
    this.follow(conversation);
    this.subject.next({ type: Change.Added, data: conversation });
    return conversation;
  }

  private rank(keyOf: KeyOf<Conversation>, order = SortOrder.descending): Signal<readonly Conversation[]> {
    const isHeld = (entry: Conversation) => this.conversationById.get(entry.id) === entry;
    const ranking = new Ranking<Conversation>((entry) => (isHeld(entry) ? keyOf(entry) : undefined), order);
    this.conversationById.forEach((conversation) => ranking.follow(conversation));
    this.rankings.add(ranking);
    inject(DestroyRef).onDestroy(() => this.rankings.delete(ranking));
    return computed(() => this.survey(() => ranking.current()));
  }

  private follow(conversation: Conversation): void {
    this.rankings.forEach((ranking) => ranking.follow(conversation));
    this.changes.update(next);
  }
}

function isListed({ archived, isOnlyVisibleInContact, deleted }: Conversation, isArchived: boolean): boolean {
  return !!archived === isArchived && !isOnlyVisibleInContact && !deleted;
}

function next(count: number): number {
  return count + 1;
}

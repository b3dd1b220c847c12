import { computed, inject, Injectable, signal, untracked } from '@angular/core';
import { filter, map, Subject } from 'rxjs';
import { LoggerService } from '../logging/logger.service';
import type { ConversationRecord } from '../records';
import { UserState } from '../state/user-state';
import { sortedBy } from '../utils/lists';
import { Conversation, type ModelContext } from './conversation';
import { isGroupMember } from './conversation-records';
import { ConversationListChangeEvent as Change, type ConversationListEvent } from './conversation-list-event';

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
      if (field === 'name') this.names.update(next);
    },
  };
  private readonly conversationById = new Map<string, Conversation>();
  private readonly membership = signal(0);
  /** Rises with every change of any conversation. */
  private readonly changes = signal(0);
  /** These rise with a change of what the lists are sorted by, so that no other sorts them anew. */
  private readonly activity = signal(0);
  private readonly names = signal(0);

  private readonly sorted = computed(() => {
    this.activity();
    return this.sortedBy(({ sortingId }) => sortingId).reverse();
  });
  private readonly sortedByName = computed(() => {
    this.names();
    return this.sortedBy(({ name }) => name?.toLowerCase() ?? '');
  });
  private readonly shown = computed(() => this.listed(false));
  private readonly hidden = computed(() => this.listed(true));

  constructor() {
    this.subject.subscribe(({ type, data }) => {
      if (this.conversationById.get(data.id) !== data) return;
      if (type === Change.LastMessageUpdated && data.isOnlyVisibleInContact) data.isOnlyVisibleInContact = false;
      if (type === Change.ApplySort) this.activity.update(next);
    });
  }

  /** Pinned ones first, then by last activity. */
  get list(): readonly Conversation[] {
    return this.sorted();
  }

  get listByName(): readonly Conversation[] {
    return this.sortedByName();
  }

  /** What the sidebar shows in its present mode; another list after every change of a conversation. */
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

  private sortedBy(keyOf: (conversation: Conversation) => string): Conversation[] {
    this.membership();
    return untracked(() => sortedBy([...this.conversationById.values()], keyOf));
  }

  private listed(isArchived: boolean): Conversation[] {
    return this.survey(() =>
      this.sorted().filter((entry) => !!entry.archived === isArchived && !entry.isOnlyVisibleInContact && !entry.deleted),
    );
  }
}

function next(count: number): number {
  return count + 1;
}

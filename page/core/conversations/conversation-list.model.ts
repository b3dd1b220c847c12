import { computed, inject, Injectable, signal, untracked } from '@angular/core';
import { filter, map, Subject } from 'rxjs';
import { LoggerService } from '../logging/logger.service';
import type { ConversationRecord } from '../records';
import { UserState } from '../state/user-state';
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

  private readonly context: ModelContext = { subject: this.subject, users: inject(UserState) };
  private readonly conversationById = new Map<string, Conversation>();
  private readonly membership = signal(0);
  /** Rises when order or visibility may have changed, so that no other change of a conversation sorts the list. */
  private readonly arrangement = signal(0);

  private readonly sorted = computed(() => {
    this.membership();
    this.arrangement();
    return untracked(() => sortForSidebar([...this.conversationById.values()]));
  });
  private readonly shown = computed(() => this.listed(false));
  private readonly hidden = computed(() => this.listed(true));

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
    return untracked(() => all.filter((entry) => !!entry.archived === isArchived && !entry.isOnlyVisibleInContact));
  }
}

function sortForSidebar(conversations: Conversation[]): Conversation[] {
  return conversations
    .map((conversation) => ({ conversation, key: conversation.sortingId }))
    .sort((a, b) => (a.key < b.key ? 1 : -1))
    .map(({ conversation }) => conversation);
}

function next(count: number): number {
  return count + 1;
}

import { computed, inject, Injectable, signal, untracked } from '@angular/core';
import { UserService } from '@account/directory/user.service';
import type { Conversation } from '@core/conversations/conversation';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import { formatMemberCount } from '@core/conversations/conversation-preview';
import { canPostInGroup, type User } from '@core/records';
import { UserState } from '@core/state/user-state';
import { sortedByName } from '@core/utils/lists';
import { found } from '@core/utils/search-text';
import { DirectoryEntries, type PickableRow } from '@groups';

/** The rows of the forward dialog: oneself, every conversation, then the people with whom there is none yet. */
@Injectable()
export class ForwardTargets {
  private readonly conversations = inject(ConversationListModel);
  private readonly users = inject(UserState);
  private readonly userService = inject(UserService);
  private readonly entries = inject(DirectoryEntries);

  private readonly blockedAtOpening = new Set(this.conversations.list.filter((chat) => this.isBlocked(chat)));
  private readonly self = computed(() => [this.users.getCurrentUserInfo() ?? []].flat());

  private readonly recents = computed(() => {
    this.self(); // another list after each change of a person, whom `survey` does not follow
    return this.conversations.survey(() =>
      this.conversations.list
        .filter((chat) => this.blockedAtOpening.has(chat) || !this.isBlocked(chat))
        .map((chat) => (chat.isOneToOne() ? this.chatRow(chat) : this.groupRow(chat))),
    );
  });
  private readonly people = computed(() => {
    const others = this.userService.getOnlyLinkedUsersInfoListFromUserState(false).filter(({ blocked }) => !blocked);
    const withoutChat = [...others, ...this.self()].filter(({ linkId }) => !this.conversations.isExistById(linkId));
    return this.personRows('All Chats', sortedByName(withoutChat));
  });
  private readonly finalMergedList = computed(() => [...this.recents(), ...this.people()]);

  readonly searchText = signal('');
  /** Off where a conversation is only chosen: then one need not be allowed to write there. */
  readonly isForWriting = signal(true);

  /** The rows found when the dialog opened or the search last changed, by their conversation's id and with their section. */
  private readonly sections = computed(() => {
    const rows = found(
      untracked(this.finalMergedList),
      this.searchText().trim(),
      ({ entry }) => [entry.conversation.name],
      ({ section }) => section,
    );
    return new Map(rows.map((row) => [idOf(row), row.section]));
  });

  /** One press forwards, so the rows keep their places while others write. Whoever is new comes last, or at the next search. */
  readonly rows = computed<PickableRow[]>(() => {
    const [sections, current] = [this.sections(), new Map(this.finalMergedList().map((row) => [idOf(row), row]))];
    const kept = [...sections].flatMap(([id, section]) => {
      const row = current.get(id);
      return row ? { ...row, section } : [];
    });
    if (this.searchText().trim()) return kept;
    const added = [...current.values()].filter((row) => !sections.has(idOf(row)));
    return [
      ...this.personRows('Note to Self', this.self()).map((row) => ({ ...row, isApart: true })),
      ...kept,
      ...added.map((row) => ({ ...row, section: 'All Chats' })),
    ];
  });

  private isBlocked(chat: Conversation): boolean {
    return chat.isOneToOne() && !!this.users.getUserFromState(chat.id)?.blocked;
  }

  private personRows(section: string, people: User[]): PickableRow[] {
    return people.map((person) => ({ section, entry: this.entries.ofPerson(person) }));
  }

  private chatRow({ id, fullName, avatar, phone }: Conversation): PickableRow {
    const peer = this.users.getUserFromState(id);
    const person = {
      linkId: id,
      fullName: peer?.fullName || (fullName ?? null),
      photo: peer?.photo || (avatar ?? null),
      phone: peer?.phone || (phone ?? null),
    };
    return { section: 'Recents', entry: this.entries.ofPerson(person) };
  }

  private groupRow(group: Conversation): PickableRow {
    const isRestricted = this.isForWriting() && !canPostInGroup(group, this.users.getCurrentUserLinkId());
    const count = group.memberCount ?? 0;
    const members = count > 0 ? formatMemberCount(count) : '';
    const detail = isRestricted ? 'Only Owner/Admins can send messages' : members;
    return { section: 'Recents', entry: { ...this.entries.ofGroup(group), detail }, isRestricted };
  }
}

function idOf({ entry }: PickableRow): string {
  return entry.conversation.id;
}

/*
 * Builds the rows that the contact list shows, from people in memory and from conversations.
 * ContactListComponent provides it, so each dialog has its own instance, with its own search text.
 * Conversations are read once, while the fields are initialised, and give the groups and the
 * recent partners; computed signals combine these with the people. The signal rows then picks one
 * of two sets: a short one while nothing is typed, and a wider one, with groups and strangers, to
 * search in.
 */
import { computed, inject, Injectable, signal } from '@angular/core';
import { UserService } from '@account/directory/user.service';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import type { User } from '@core/records';
import { UserState } from '@core/state/user-state';
import { sortedByName } from '@core/utils/lists';
import { found } from '@core/utils/search-text';
import type { PickableRow } from '../picker/directory-list';
import { DirectoryEntries } from './directory-entries';

const MOST_RECENT_PARTNERS = 5;

interface SearchableRow extends PickableRow {
  /** What finds it, in lower case. A stranger's number is hidden, so it is not among these. */
  texts: (string | null | undefined)[];
}

/** The rows of the contact list. They follow the people in memory; groups and recent partners stay as they were at its opening. */
@Injectable()
export class ContactSections {
  private readonly userService = inject(UserService);
  private readonly users = inject(UserState);
  private readonly entries = inject(DirectoryEntries);
  /**
   * Field initialisers run from top to bottom, so this and users must stay above groups and
   * recentIds, which read them at once.
   */
  private readonly conversations = inject(ConversationListModel).list.filter(({ deleted }) => !deleted);

  private readonly groups = sortedByName(
    this.conversations.filter(({ type }) => type === 'group'),
    ({ name }) => name,
  );
  /**
   * Takes the first five matches in the order of the conversation list. Oneself is dropped, having
   * a row under Note to Self.
   */
  private readonly recentIds = this.conversations
    .filter((chat) => chat.isOneToOne() && chat.lastMessageId && !chat.archived && this.users.hasInUserState(chat.id))
    .slice(0, MOST_RECENT_PARTNERS)
    .map(({ id }) => id)
    .filter((id) => id !== this.users.getCurrentUserLinkId());

  /**
   * A list of one or none, so that a missing own record simply gives no row.
   */
  private readonly self = computed(() => {
    const own = this.users.getCurrentUserInfo();
    return own ? [own] : [];
  });
  private readonly others = computed(() => sortedByName(this.userService.getOnlyLinkedUsersInfoListFromUserState(false)));
  private readonly contacts = computed(() => this.others().filter(({ hasInContact }) => hasInContact));

  private readonly initialRows = computed(() => {
    // Somebody may leave memory after the ids were taken; the empty array makes flatMap skip that
    // id. A recent partner need not be a contact.
    const recent = this.recentIds.flatMap((id) => this.users.getUserFromState(id) ?? []);
    const rest = this.contacts().filter((contact) => !this.isRecent(contact));
    return [
      ...this.rowsOf('Note to Self', this.self()),
      ...this.rowsOf('Recent Contacts', recent),
      ...this.rowsOf('My Contacts', rest),
    ];
  });

  /**
   * There is no section for recent partners here; recent contacts move to the top of My Contacts
   * instead. The sort is stable, so both parts stay ordered by name. As a computed signal it costs
   * nothing until the first search reads it.
   */
  private readonly allContactsAndGroups = computed(() => {
    const recentFirst = this.contacts().toSorted((a, b) => Number(this.isRecent(b)) - Number(this.isRecent(a)));
    return [
      ...this.rowsOf('Note to Self', this.self()),
      ...this.rowsOf('My Contacts', recentFirst),
      ...this.groupRows(),
      ...this.strangerRows(),
    ];
  });

  readonly searchText = signal('');
  /**
   * The own row does not count: alone it gives 1 > 1, which is false, while one recent partner
   * gives 2 > 1.
   */
  readonly hasContacts = computed(() => this.initialRows().length > this.self().length);

  /** What matches the search; without one, oneself, the recent partners and the contacts. */
  readonly rows = computed((): PickableRow[] => {
    if (!this.searchText()) return this.initialRows();
    return found(
      this.allContactsAndGroups(),
      this.searchText().trim(),
      ({ texts }) => texts,
      ({ section }) => section,
    );
  });

  private isRecent({ id }: User): boolean {
    return this.recentIds.includes(id);
  }

  private rowsOf(section: string, people: User[]): SearchableRow[] {
    return people.map((person) => {
      const entry = this.entries.ofPerson(person);
      return { section, entry, texts: [person.fullName, entry.detail] };
    });
  }

  private groupRows(): SearchableRow[] {
    return this.groups.map((group) => ({ section: 'Groups', entry: this.entries.ofGroup(group), texts: [group.name] }));
  }

  /**
   * People who are signed up but not contacts, each with a hint of where they are known from.
   * Somebody in the groups Alpha and Beta gets the line "Alpha, Beta"; without any entry in the
   * map, ofPerson falls back to the masked number.
   */
  private strangerRows(): SearchableRow[] {
    const groupNames = new Map<string, string[]>();
    for (const { name = '', membersLinkIds } of this.groups) {
      for (const linkId of membersLinkIds) groupNames.set(linkId, [...(groupNames.get(linkId) ?? []), name]);
    }
    // Must run after the groups, since set replaces their names: with a direct chat the line reads
    // only "Direct Message". Chats marked isOnlyVisibleInContact are passed over and leave the
    // group names in place.
    for (const { id, type, isOnlyVisibleInContact } of this.conversations) {
      if (type !== 'group' && !isOnlyVisibleInContact) groupNames.set(id, ['Direct Message']);
    }
    return this.others()
      .filter(({ hasInContact, isSignedUp }) => !hasInContact && isSignedUp)
      .map((person) => ({
        section: 'Group Contacts',
        entry: this.entries.ofPerson(person, groupNames.get(person.linkId)),
        texts: [person.fullName],
      }));
  }
}

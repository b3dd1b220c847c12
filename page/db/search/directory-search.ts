import { ContactType, type ConversationRow, type User } from '@core/records';
import { TextIndex } from './text-index';

/** A person, under the link id, which is also the id of the conversation with them. */
export interface ContactHit extends User {
  /** The groups that the person is in. */
  readonly groupNames: string[];
}

/** The people in the address book, and the others, who were met in groups. */
export class PeopleSearch {
  private readonly contactIndex = new TextIndex<User>();
  private readonly groupContactIndex = new TextIndex<User>();

  constructor(users: User[]) {
    const people = new Map<string, User>();
    for (const user of users) {
      const known = people.get(user.linkId);
      if (user.fullName && (!known || weightOf(user) > weightOf(known))) people.set(user.linkId, user);
    }
    for (const [linkId, user] of people) {
      const index = user.hasInContact === 1 ? this.contactIndex : this.groupContactIndex;
      index.set(linkId, user.fullName ?? '', { ...user, id: linkId });
    }
  }

  find(text: string, isGroupContact: boolean, groups: GroupSearch): ContactHit[] {
    return (isGroupContact ? this.groupContactIndex : this.contactIndex)
      .find(text)
      .map((person) => ({ ...person, groupNames: groups.namesOfGroupsWith(person.linkId) }))
      .sort((a, b) => byName(a.fullName ?? '', b.fullName ?? ''));
  }
}

export class GroupSearch {
  private readonly index = new TextIndex<ConversationRow>();
  private readonly namesByMember = new Map<string, string[]>();

  constructor(conversations: ConversationRow[]) {
    for (const group of conversations.filter(({ contactType }) => contactType === (ContactType.group as string))) {
      this.index.set(group.id, nameOf(group), group);
      for (const linkId of group.membersLinkIds ?? []) {
        if (!this.namesByMember.has(linkId)) this.namesByMember.set(linkId, []);
        this.namesByMember.get(linkId)?.push(nameOf(group));
      }
    }
  }

  find(text: string): ConversationRow[] {
    return this.index.find(text).sort((a, b) => byName(nameOf(a), nameOf(b)));
  }

  namesOfGroupsWith(linkId: string): string[] {
    return this.namesByMember.get(linkId) ?? [];
  }
}

const collator = new Intl.Collator();

function byName(a: string, b: string): number {
  return collator.compare(a, b);
}

/** Which of a person's registrations speaks for them: one from the address book, else the phone's. */
function weightOf({ id, linkId, hasInContact }: User): number {
  return (hasInContact === 1 ? 2 : 0) + (id === linkId ? 1 : 0);
}

function nameOf({ name, fullName }: ConversationRow): string {
  return name || fullName || '';
}

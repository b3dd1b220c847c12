import { ContactType, type ConversationRow, type User } from '@core/records';
import { sortedBy } from '@core/utils/lists';
import { holdsText, inOnePiece } from '@core/utils/search-text';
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
      index.set(linkId, lookedUpAs(user.fullName ?? ''), { ...user, id: linkId });
    }
  }

  find(text: string, isGroupContact: boolean, groups: GroupSearch): ContactHit[] {
    const people = (isGroupContact ? this.groupContactIndex : this.contactIndex).find(text);
    return byName(people, text, ({ fullName }) => fullName ?? '').map((person) => ({
      ...person,
      groupNames: groups.namesOfGroupsWith(person.linkId),
    }));
  }
}

export class GroupSearch {
  private readonly index = new TextIndex<ConversationRow>();
  private readonly namesByMember = new Map<string, string[]>();

  constructor(conversations: ConversationRow[]) {
    for (const group of conversations.filter(({ contactType }) => contactType === (ContactType.group as string))) {
      this.index.set(group.id, lookedUpAs(nameOf(group)), group);
      for (const linkId of group.membersLinkIds ?? []) {
        if (!this.namesByMember.has(linkId)) this.namesByMember.set(linkId, []);
        this.namesByMember.get(linkId)?.push(nameOf(group));
      }
    }
  }

  find(text: string): ConversationRow[] {
    return byName(this.index.find(text), text, nameOf);
  }

  namesOfGroupsWith(linkId: string): string[] {
    return this.namesByMember.get(linkId) ?? [];
  }
}

const collator = new Intl.Collator();

/** "Maria M" finds Maria Costa too, whose first name begins with an M, but means Maria Moser. */
function byName<Hit>(hits: Hit[], text: string, nameOf: (hit: Hit) => string): Hit[] {
  const sorted = hits.toSorted((a, b) => collator.compare(nameOf(a), nameOf(b)));
  return sortedBy(sorted, (hit) => Number(!holdsText(nameOf(hit), text)));
}

function lookedUpAs(name: string): string {
  return `${name} ${inOnePiece(name)}`;
}

/** Which of a person's registrations speaks for them: one from the address book, else the phone's. */
function weightOf({ id, linkId, hasInContact }: User): number {
  return (hasInContact === 1 ? 2 : 0) + (id === linkId ? 1 : 0);
}

function nameOf({ name, fullName }: ConversationRow): string {
  return name || fullName || '';
}

import { inject, Injectable } from '@angular/core';
import type { Conversation } from '@core/conversations/conversation';
import { constructConversationFromUser } from '@core/conversations/conversation-records';
import type { ConversationRecord, User } from '@core/records';
import { UserState } from '@core/state/user-state';
import { sortedBy } from '@core/utils/lists';
import { found, holdsText } from '@core/utils/search-text';
import { isPhoneNumber, maskPhone } from '@core/utils/text-patterns';
import type { Mentionable } from '@ui/editor/editor-host';

/** Whoever is not among the first is found by typing on. */
const MOST_MENTIONABLE = 50;

/** A person or a group, as a list shows it. */
export interface DirectoryEntry {
  /** The one to open; with a person it may not exist yet. */
  conversation: ConversationRecord;
  /** The line under the name. */
  detail: string;
  isSelf: boolean;
}

type Person = Pick<User, 'linkId' | 'fullName' | 'photo' | 'phone'>;

@Injectable({ providedIn: 'root' })
export class DirectoryEntries {
  private readonly users = inject(UserState);

  /** Says from where the person is known, when that is given, and else the number. */
  ofPerson(person: Person, groupNames: readonly string[] = []): DirectoryEntry {
    return {
      conversation: constructConversationFromUser(person),
      detail: groupNames.join(', ') || this.phoneLine(person.phone ?? '', person.linkId),
      isSelf: person.linkId === this.users.getCurrentUserLinkId(),
    };
  }

  ofGroup({ id, name, avatar, team, memberCount, membersLinkIds }: Conversation): DirectoryEntry {
    const count = memberCount ?? membersLinkIds.length;
    return {
      conversation: { id, type: 'group', name, avatar, team },
      detail: count === 1 ? '1 participant' : `${count} participants`,
      isSelf: false,
    };
  }

  /**
   * Whom "@" and the query offer, oneself last. What follows a name may be the text that goes on, so words in another order offer
   * nobody. People of one name are told apart by their numbers.
   */
  mentionable(people: readonly User[], query: string): Mentionable[] {
    const named = people.filter(({ fullName }) => fullName && holdsText(fullName, query));
    const othersFirst = sortedBy(named, ({ linkId }) => Number(this.users.isCurrentUser(linkId)));
    const offered = found(othersFirst, query, ({ fullName }) => [fullName]).slice(0, MOST_MENTIONABLE);
    return offered.map(({ linkId, fullName, photo, phone }) => {
      const hasNamesake = offered.some((other) => other.linkId !== linkId && other.fullName === fullName);
      return { id: linkId, name: fullName ?? '', photo, detail: hasNamesake ? this.phoneLine(phone ?? '', linkId) : undefined };
    });
  }

  /** A number or an e-mail address. It shows whole only for oneself and one's contacts. */
  phoneLine(phone: string, linkId: string): string {
    const isKnown = linkId === this.users.getCurrentUserLinkId() || !!this.users.getUserFromState(linkId)?.hasInContact;
    const [sign, text] = isPhoneNumber(phone) ? ['+', phone.replace('+', '')] : ['', phone];
    return sign + (isKnown ? text : maskPhone(text));
  }
}

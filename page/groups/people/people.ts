import { inject, Injectable } from '@angular/core';
import type { Conversation } from '@core/conversations/conversation';
import type { User } from '@core/records';
import { UserState } from '@core/state/user-state';
import { sortedByName } from '@core/utils/lists';

/** Lists of people, one record for each person, by name. In a `computed` they follow the group and the users. */
@Injectable({ providedIn: 'root' })
export class People {
  private readonly users = inject(UserState);

  /** Oneself comes first. In a one-to-one conversation these are its two sides. */
  membersOf(conversation: Conversation): User[] {
    const ownLinkId = this.users.getCurrentUserLinkId();
    return this.byIds(conversation.isOneToOne() ? [ownLinkId, conversation.id] : conversation.membersLinkIds);
  }

  bannedFrom(group: Conversation): User[] {
    return this.byIds(group.banned ?? []);
  }

  /** Whoever is not known here is left out. */
  private byIds(ids: readonly string[]): User[] {
    const ownLinkId = this.users.getCurrentUserLinkId();
    const people = this.users.idListToLinkIdlist(ids).flatMap((linkId) => this.users.getUserFromState(linkId) ?? []);
    return [...people.filter(({ id }) => id === ownLinkId), ...sortedByName(people.filter(({ id }) => id !== ownLinkId))];
  }
}

import { inject, Injectable } from '@angular/core';
import { ConversationListModel } from '../conversations/conversation-list.model';
import { AppStreams } from './app-streams';
import { TeamState } from './team-state';
import { UserState } from './user-state';

/** The state that several parts of the page share, and the streams between them. `init` drops all that is the account's. */
@Injectable({ providedIn: 'root' })
export class DataShareService extends AppStreams {
  private readonly users = inject(UserState);
  private readonly conversations = inject(ConversationListModel);
  private readonly teams = inject(TeamState);

  /** The message that the person marked as unread, by conversation id. */
  readonly markAsUnreadPerConversationMap = new Map<string, string>();

  /** Set by the routes that open the page at one conversation. */
  conversationNavigation?: UrlNavigation;
  groupNavigation?: UrlNavigation;

  /** Returns to the signed-out state: users, conversations and teams go, and `signedOut$` tells the others. */
  init(): void {
    this.users.clear();
    this.conversations.clear();
    this.teams.clear();
    this.markAsUnreadPerConversationMap.clear();
    this.conversationNavigation = this.groupNavigation = undefined;
    this.signedOut$.next();
  }
}

export interface UrlNavigation {
  groupId: string;
  isEnteredGroupByUrl: boolean;
}

import { inject, Injectable } from '@angular/core';
import type { RelayJson } from '../records';
import { UserState } from '../state/user-state';
import { getCleanUpMarkdownText, mentionedIds, withMentionNames } from './plain-text';

/** The people whom a message mentions: named in its text here, and sent along with it. */
@Injectable({ providedIn: 'root' })
export class MentionNames {
  private readonly users = inject(UserState);

  /** The outgoing message with the own name and photo, and with the people whom its text mentions. */
  setMentionUsersTargetAndSenderInfo(message: RelayJson): RelayJson {
    return this.setMentionUsersTargetAndSenderInfoFromLinkIdList(message, mentionedIds(message.msg));
  }

  setMentionUsersTargetAndSenderInfoFromLinkIdList(message: RelayJson, linkIds: string[]): RelayJson {
    const sender = this.users.getCurrentUserInfo();
    const mentions = linkIds.map((id) => [id, { name: this.users.getMentionName(id, message.mentionUsers) }] as const);
    return {
      ...message,
      mentionUsers: Object.fromEntries(mentions),
      target: linkIds,
      senderName: sender?.fullName ?? '',
      senderAvatar: sender?.photo ?? '',
    };
  }

  /** The text with names in place of the ids of its mentions. */
  removeMentionIdFromMessage(text: string, message?: Pick<RelayJson, 'mentionUsers'>): string {
    return withMentionNames(text, (id) => this.users.getMentionName(id, message?.mentionUsers));
  }

  getFilteredChatMsgForNotification(text: string, message?: Pick<RelayJson, 'mentionUsers'>): string {
    return this.removeMentionIdFromMessage(getCleanUpMarkdownText(text), message);
  }
}

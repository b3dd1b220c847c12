import { inject, Injectable, signal } from '@angular/core';
import { Subject } from 'rxjs';
import { ConversationListModel } from './conversations/conversation-list.model';
import { getCleanUpMarkdownText, mentionedIds, withMentionNames } from './messages/plain-text';
import { isJson, type RelayJson, tryParse } from './records';
import { ShellBridge } from './shell/shell-bridge';
import { DataShareService } from './state/data-share.service';
import { UserState } from './state/user-state';
import { AppUtils, ConversationUtils } from './utils';

/** How the person arranged the screens. */
export interface UiPreferences {
  convoSortingCriteria?: 'alphabetical' | 'default';
  /** The folded sections of the sidebar, by name. */
  collapseState?: Record<string, boolean>;
  convoListShowThreadsInSections?: boolean;
  isActivateMultipleThread?: boolean;
  multiThreadMaxColumns?: 'auto' | number;
  weblinkPreviewAlwaysOpenInBrowser?: boolean;
  alwaysShowThreadAttachmentsInReplies?: boolean;
}

const PREFERENCES_KEY = 'velmora:preferences';

/** What many parts of the page need and what takes the page's state: preferences, who is who, the phone's version. */
@Injectable({ providedIn: 'root' })
export class UtilityService {
  private readonly dataShareService = inject(DataShareService);
  private readonly conversations = inject(ConversationListModel);
  private readonly users = inject(UserState);
  private readonly shellBridge = inject(ShellBridge);

  /** The id of a message that was removed from this device. */
  readonly singleMessageDelete$ = new Subject<string>();
  /** The sign-in screens show their progress in place of their button. */
  readonly showProgress = signal(false);

  private readonly preferences = signal(storedPreferences());

  constructor() {
    this.dataShareService.signedOut$.subscribe(() => this.preferences.set({}));
  }

  /** Tracked as a signal. */
  getPreferences(): UiPreferences {
    return this.preferences();
  }

  updatePreferences<Key extends keyof UiPreferences>(key: Key, value: UiPreferences[Key]): void {
    this.preferences.update((preferences) => {
      const changed = { ...preferences, [key]: value };
      localStorage.setItem(PREFERENCES_KEY, JSON.stringify(changed));
      return changed;
    });
  }

  getMultiThreadMaxColumnPreference(): 'auto' | number {
    return this.preferences().multiThreadMaxColumns ?? 'auto';
  }

  /** The message came from a device of the own account. */
  isMe({ from, fromLinkId }: Partial<Pick<RelayJson, 'from' | 'fromLinkId'>>): boolean {
    return this.isCurrentUser(fromLinkId || from);
  }

  /** Takes a link id or a user id. */
  isCurrentUser(id: string | undefined): boolean {
    if (!id) return false;
    const linkId = this.users.getUserFromState(id)?.linkId ?? id;
    return id === this.users.getCurrentUserId() || linkId === this.users.getCurrentUserLinkId();
  }

  isUserInGroup(groupId: string, userId: string): boolean {
    return ConversationUtils.isGroupMember(this.conversations.getConversationById(groupId), userId);
  }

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

  /** Stores the platform and the names and ids of program and computer. A browser is given an id once. */
  async requestAppInfoFromShell(): Promise<void> {
    const info = await this.shellBridge.bridge.invoke('app-info-request');
    AppUtils.setPlatformName(info?.platform ?? AppUtils.inferPlatformFromNavigator());
    AppUtils.setDeviceId(info?.deviceId ?? (AppUtils.getDeviceId() || crypto.randomUUID()));
    AppUtils.setDeviceName(info?.deviceName ?? 'browser');
    if (!info) return;
    AppUtils.setAppVersion(info.appVersion);
    AppUtils.setAppName(info.appName);
  }
}

function storedPreferences(): UiPreferences {
  const { value } = tryParse(localStorage.getItem(PREFERENCES_KEY));
  return isJson(value) ? value : {};
}

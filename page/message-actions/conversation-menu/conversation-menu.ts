import { inject, Injectable } from '@angular/core';
import {
  getCurrentActiveConversationId,
  setCurrentActiveConversationId,
  setCurrentActiveThreadId,
} from '@core/device/stored-keys';
import {
  eyeOffOutline,
  eyeOutline,
  mailOpenOutline,
  pin,
  pinOutline,
  trashOutline,
  volumeHighOutline,
  volumeMuteOutline,
} from 'ionicons/icons';
import { filter, map, merge, type Observable } from 'rxjs';
import { ChatService } from '@account/directory/chat.service';
import { ChatThreadInfoList } from '@core/columns';
import type { Conversation } from '@core/conversations/conversation';
import { PREFERENCE_FLAGS } from '@core/conversations/conversation-base';
import { LoggerService } from '@core/logging/logger.service';
import type { ConversationRecord, Preferences } from '@core/records';
import { DataShareService } from '@core/state/data-share.service';
import { DbOperationService } from '@db/db-operation.service';
import { ConversationPreferences } from '@relay/conversations/conversation-preferences';
import { MessageInfoService } from '@relay/receipts/message-info.service';
import { KeyboardOwner } from '@ui/keyboard';
import { type Anchor, type MenuItem, Menus, Toasts } from '@ui/overlays';
import { ChatDeleteService } from './chat-delete.service';

/** The small menu of one conversation: pin, mute, hide, mark as read, delete. */
@Injectable({ providedIn: 'root' })
export class ConversationMenu {
  private readonly keyboard = inject(KeyboardOwner);
  private readonly menus = inject(Menus);
  private readonly toasts = inject(Toasts);
  private readonly columns = inject(ChatThreadInfoList);
  private readonly chatService = inject(ChatService);
  private readonly chatDeleteService = inject(ChatDeleteService);
  private readonly messageInfoService = inject(MessageInfoService);
  private readonly preferences = inject(ConversationPreferences);
  private readonly dbOperationService = inject(DbOperationService);
  private readonly dataShareService = inject(DataShareService);
  private readonly loggerService = inject(LoggerService);

  /** The menu of the conversation's row in the list. */
  open(at: Anchor, conversation: Conversation): Promise<void> {
    const { pinned, muted, archived } = conversation;
    const set = (preferences: Preferences) => () => this.setPreferences(conversation, preferences);
    return this.openWith(at, conversation, [
      { label: pinned ? 'Unpin chat' : 'Pin chat', icon: pinned ? pin : pinOutline, value: set({ pinned: !pinned }) },
      {
        label: muted ? 'Unmute chat' : 'Mute chat',
        icon: muted ? volumeHighOutline : volumeMuteOutline,
        value: set({ muted: !muted }),
      },
      {
        label: archived ? 'Unhide chat' : 'Hide chat',
        icon: archived ? eyeOutline : eyeOffOutline,
        value: set({ archived: !archived, muted: !archived }),
      },
    ]);
  }

  /** The same menu with other entries in place of pin, mute and hide, and further ones above "Delete chat". */
  async openWith(
    at: Anchor,
    conversation: Conversation,
    firstEntries: MenuItem<() => unknown>[],
    laterEntries: MenuItem<() => unknown>[] = [],
  ): Promise<void> {
    const { id, unreadCount, hasLeftGroup } = conversation;
    const actions = [...firstEntries];
    if (unreadCount && !hasLeftGroup)
      actions.push({ label: 'Mark as Read', icon: mailOpenOutline, value: () => this.messageInfoService.markAsRead(id) });
    actions.push(...laterEntries, {
      label: 'Delete chat',
      icon: trashOutline,
      danger: true,
      startsGroup: true,
      value: () => this.chatDeleteService.deleteChat(conversation),
    });
    const chosen = await this.menus.choose(at, actions, { outdated$: this.preferenceChanges(conversation) });
    await chosen?.();
  }

  /**
   * Asks the back end first; nothing changes here unless it agrees. In the end that counts which it has by then: another device may
   * have been quicker than the answer.
   */
  async setPreferences(conversation: Conversation, preferences: Preferences): Promise<void> {
    const stillWaits = preferences.archived && this.keyboard.claim();
    try {
      const answer = await this.chatService.setUserPreferencesV2(conversation.id, conversation.type ?? 'user', preferences);
      if (!answer?.success) throw new Error('refused');
    } catch (error) {
      this.loggerService.error('ConversationMenu: preferences not changed', conversation.id, error);
      return this.toasts.presentToast('Could not change the chat', 3000);
    }
    conversation.updateUserPreference(preferences);
    // Whoever writes there by now goes on.
    const isInUse = this.columns.enabledColumn()?.key === conversation.id;
    if (stillWaits && (stillWaits() || !isInUse)) this.leave(conversation.id);
    await this.preferences.renew(conversation, preferences);
    this.dataShareService.convoChange.next(conversation.id);
  }

  private leave(conversationId: string): void {
    this.columns.remove(conversationId);
    if (getCurrentActiveConversationId() !== conversationId) return;
    setCurrentActiveConversationId('');
    setCurrentActiveThreadId('');
  }

  private preferenceChanges(conversation: Conversation): Observable<unknown> {
    const switchesOf = (record: ConversationRecord) => PREFERENCE_FLAGS.map((flag) => !!record[flag]).join();
    const shown = switchesOf(conversation);
    return merge(
      this.dataShareService.convoChange.pipe(map(() => conversation)),
      this.dbOperationService.conversationTable.onConversationChange(),
    ).pipe(filter((changed) => changed.id === conversation.id && switchesOf(changed) !== shown));
  }
}

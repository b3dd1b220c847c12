import { inject, Injectable } from '@angular/core';
import { mailOpenOutline, pin, pinOutline, volumeHighOutline, volumeMuteOutline } from 'ionicons/icons';
import { filter } from 'rxjs';
import { ChatService } from '@account/directory/chat.service';
import { LoggerService } from '@core/logging/logger.service';
import type { Preferences, ThreadRecord } from '@core/records';
import { DbOperationService } from '@db/db-operation.service';
import { MessageInfoService } from '@relay/receipts/message-info.service';
import { MessageThreadService } from '@relay/threads/message-thread.service';
import { type Anchor, type MenuItem, Menus, Toasts } from '@ui/overlays';

/** The small menu of one thread: mark as read, pin, mute. */
@Injectable({ providedIn: 'root' })
export class ThreadMenu {
  private readonly menus = inject(Menus);
  private readonly toasts = inject(Toasts);
  private readonly chatService = inject(ChatService);
  private readonly threadService = inject(MessageThreadService);
  private readonly messageInfoService = inject(MessageInfoService);
  private readonly threadTable = inject(DbOperationService).threadTable;
  private readonly loggerService = inject(LoggerService);

  async open(at: Anchor, thread: Pick<ThreadRecord, 'id' | 'pinned' | 'muted' | 'unreadCount'>): Promise<void> {
    const { id, pinned, muted, unreadCount } = thread;
    const actions: MenuItem<() => Promise<void>>[] = [
      {
        label: pinned ? 'Unpin Thread' : 'Pin Thread',
        icon: pinned ? pin : pinOutline,
        value: () => this.setPreferences(id, { pinned: !pinned }),
      },
      {
        label: muted ? 'Unmute Thread' : 'Mute Thread',
        icon: muted ? volumeHighOutline : volumeMuteOutline,
        value: () => this.setPreferences(id, { muted: !muted }),
      },
    ];
    if (unreadCount) {
      actions.unshift({
        label: 'Mark as Read',
        icon: mailOpenOutline,
        value: () => this.messageInfoService.markThreadAsRead(id),
      });
    }
    const isOutdatedBy = (row: ThreadRecord) => row.id === id && (!row.pinned !== !pinned || !row.muted !== !muted);
    const outdated$ = this.threadTable.onThreadChange().pipe(filter(isOutdatedBy));
    const chosen = await this.menus.choose(at, actions, { outdated$ });
    await chosen?.();
  }

  /**
   * Asks the back end first; nothing changes here unless it agrees. In the end that counts which it has by then: another device may
   * have been quicker than the answer. The thread's row announces the change.
   */
  async setPreferences(rootId: string, preferences: Pick<Preferences, 'pinned' | 'muted'>): Promise<void> {
    try {
      const answer = await this.chatService.setUserPreferencesV2(rootId, 'thread', preferences);
      if (!answer?.success) throw new Error('refused');
      await this.threadService.persistThreadPreferenceInDb(rootId, preferences);
      await this.threadService.renewPreferences(rootId, preferences);
    } catch (error) {
      this.loggerService.error('ThreadMenu: preferences not changed', rootId, error);
      this.toasts.presentToast('Could not change the thread', 3000);
    }
  }
}

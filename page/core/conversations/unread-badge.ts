import { computed, effect, inject, Injectable } from '@angular/core';
import { LoggerService } from '../logging/logger.service';
import { ShellBridge } from '../shell/shell-bridge';
import { isWindowsPlatform } from '../device/platform';
import type { Conversation } from './conversation';
import { ConversationListModel } from './conversation-list.model';
import { ThreadUnreadCounts } from './thread-unread-counts';

const SETTLING_TIME = 300;
const HIGHEST_BADGE = 99;

/** Keeps the number on the program's icon in step with the unread messages. It runs from the moment it is made. */
@Injectable({ providedIn: 'root' })
export class UnreadBadge {
  private readonly conversations = inject(ConversationListModel);
  private readonly threads = inject(ThreadUnreadCounts);
  private readonly shellBridge = inject(ShellBridge);
  private readonly loggerService = inject(LoggerService);

  /** Without what is hidden, muted or left. */
  readonly badgeCount = computed(() => {
    const counts = this.conversations.survey(() => {
      const counted = this.conversations.unread().filter(isCounted);
      return new Map(counted.map(({ id, unreadCount = 0 }) => [id, unreadCount]));
    });
    const unread = [...counts.values()].reduce((sum, count) => sum + count, 0);
    return Math.max(unread - this.threads.getTotalThreadMuted((id) => counts.has(id)), 0);
  });

  constructor() {
    effect((onCleanup) => {
      const count = this.badgeCount();
      const timer = setTimeout(() => this.show(count), SETTLING_TIME);
      onCleanup(() => clearTimeout(timer));
    });
  }

  /** Clears the badge at once, for a page that is about to end. */
  resetBadgeCount(): void {
    this.show(0);
  }

  private show(unread: number): void {
    this.loggerService.info('UnreadBadge: Updated badge count', unread);
    const count = Math.min(unread, HIGHEST_BADGE);
    if (isWindowsPlatform()) this.shellBridge.bridge.sendSync('update-badge', count || null);
    else this.shellBridge.bridge.send('notification-badge-count', { count });
  }
}

function isCounted({ hasLeftGroup, muted }: Conversation): boolean {
  return !hasLeftGroup && !muted;
}

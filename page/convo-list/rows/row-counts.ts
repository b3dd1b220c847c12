import { inject, Injectable } from '@angular/core';
import type { Conversation } from '@core/conversations/conversation';
import { MessageInfoService } from '@relay/receipts/message-info.service';
import type { ListEntry } from './row-values';

/** The unread counts of rows, tracked as signals. */
@Injectable({ providedIn: 'root' })
export class RowCounts {
  private readonly messageInfoService = inject(MessageInfoService);

  /** Without `withReplies` a conversation leaves its replies to the rows of its threads. */
  getListItemUnreadCount(entry: ListEntry, withReplies: boolean): number {
    const count = entry.unreadCount ?? 0;
    return withReplies || entry.type === 'thread' ? count : Math.max(count - this.getUnreadCountInThreads(entry), 0);
  }

  /** The conversation's whole count is the tracked one, and changes with every reply. */
  getUnreadCountInThreads({ id, unreadCount }: Conversation): number {
    return unreadCount ? this.messageInfoService.getUnreadCountInThreads(id) : 0;
  }
}

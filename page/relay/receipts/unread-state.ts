import { inject, Injectable } from '@angular/core';
import { ConversationListChangeEvent } from '@core/conversations/conversation-list-event';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import { ThreadUnreadCounts } from '@core/conversations/thread-unread-counts';
import type { ThreadRecord } from '@core/records';
import { DbOperationService } from '@db/db-operation.service';
import { Subject } from 'rxjs';
import type { MessagePlace } from './message-receipts';
import { placeOf } from './receipt-rules';
import { ReceiptStore } from './receipt-store';
import { UnreadMessages } from './unread-messages';

export interface UnreadCountChange {
  /** A conversation's id or a thread root's. */
  convoId: string;
  count: number;
  unreadCountInThread: number;
}

/** Keeps the counts of conversations and threads in step with the messages that the user has not read. */
@Injectable({ providedIn: 'root' })
export class UnreadState {
  private readonly db = inject(DbOperationService);
  private readonly conversations = inject(ConversationListModel);
  private readonly threadCounts = inject(ThreadUnreadCounts);
  private readonly receipts = inject(ReceiptStore);

  readonly changes$ = new Subject<UnreadCountChange>();
  readonly messages = new UnreadMessages();

  constructor() {
    this.conversations.subject.subscribe(({ type, data }) => {
      if (type === ConversationListChangeEvent.Added) data.updateUnreadCount(this.messages.count(data.id));
    });
    // A thread's row may be written after its first reply was counted, and tells when the thread is muted.
    this.db.threadTable.onThreadChange().subscribe((thread) => this.countThread(thread));
  }

  /** Takes in what the last run left unread. */
  async restore(): Promise<void> {
    const rows = await this.db.messageStatusTable.getAllUnreadMsgStatus();
    const places = rows.filter(({ messageId }) => !this.receipts.peek(messageId)?.isReadByMe).map(placeOf);
    for (const place of places) this.messages.add(place);
    for (const conversation of this.conversations.list) conversation.updateUnreadCount(this.messages.count(conversation.id));
    this.announcePlaces(places);
  }

  add(place: MessagePlace): void {
    this.messages.add(place);
    this.announcePlaces([place]);
  }

  /** Gives where those lay that were unread. */
  remove(messageIds: Iterable<string>): MessagePlace[] {
    const places = [...messageIds].flatMap((messageId) => this.messages.remove(messageId) ?? []);
    this.announcePlaces(places);
    return places;
  }

  announce(key: string, isThread = false): void {
    const count = this.messages.count(key);
    if (isThread) void this.recountThread(key);
    else this.conversations.getConversationById(key)?.updateUnreadCount(count);
    this.changes$.next({ convoId: key, count, unreadCountInThread: this.messages.repliesIn(key).size });
  }

  private announcePlaces(places: MessagePlace[]): void {
    for (const threadId of new Set(places.map((place) => place.threadId))) if (threadId) this.announce(threadId, true);
    for (const conversationId of new Set(places.map((place) => place.conversationRefId))) this.announce(conversationId);
  }

  private async recountThread(id: string): Promise<void> {
    const thread = await this.db.threadTable.getThreadByID(id);
    if (thread) this.countThread(thread);
    // It was deleted; a muted one that stayed here would be taken off the badge.
    else this.threadCounts.processThreadNotificationBadgeCount({ id, conversationRefId: '', unreadCount: 0 });
  }

  private countThread(thread: ThreadRecord): void {
    this.threadCounts.processThreadNotificationBadgeCount({ ...thread, unreadCount: this.messages.count(thread.id) });
  }
}

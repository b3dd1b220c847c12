import { inject, Injectable } from '@angular/core';
import { ConversationListChangeEvent } from '@core/conversations/conversation-list-event';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import { ThreadUnreadCounts } from '@core/conversations/thread-unread-counts';
import type { ThreadRecord } from '@core/records';
import { DbOperationService } from '@db/db-operation.service';
import { Subject } from 'rxjs';
import type { MessageRef } from './message-receipts';
import { refOf } from './receipt-rules';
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
    const refs = rows.filter(({ messageId }) => !this.receipts.peek(messageId)?.isReadByMe).map(refOf);
    for (const ref of refs) this.messages.add(ref);
    for (const conversation of this.conversations.list) conversation.updateUnreadCount(this.messages.count(conversation.id));
    this.announceAll(refs);
  }

  add(ref: MessageRef): void {
    this.messages.add(ref);
    this.announceAll([ref]);
  }

  /** Gives where those lay that were unread. */
  remove(messageIds: Iterable<string>): MessageRef[] {
    const refs = [...messageIds].flatMap((messageId) => this.messages.remove(messageId) ?? []);
    this.announceAll(refs);
    return refs;
  }

  announce(key: string, isThread = false): void {
    const count = this.messages.count(key);
    if (isThread) void this.recountThread(key);
    else this.conversations.getConversationById(key)?.updateUnreadCount(count);
    this.changes$.next({ convoId: key, count, unreadCountInThread: this.messages.repliesIn(key).size });
  }

  private announceAll(refs: MessageRef[]): void {
    for (const threadId of new Set(refs.map((ref) => ref.threadId))) if (threadId) this.announce(threadId, true);
    for (const conversationId of new Set(refs.map((ref) => ref.conversationRefId))) this.announce(conversationId);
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

import { inject, Injectable } from '@angular/core';
import { MessageContentType, quoteOf, QuoteType, type ReactionRecord, type RelayJson, type RelayPayload } from '@core/records';
import { UserState } from '@core/state/user-state';
import { DbOperationService } from '@db/db-operation.service';
import { Subject } from 'rxjs';
import { KeyedQueue } from '../keyed-queue';
import { MessageService } from '../publishing/message.service';
import { PendingTasks } from '../connection/pending-tasks';
import type { Addressee } from '../connection/publication-rules';
import { NO_REACTIONS, reactionRowOf, type ReactionSummary, removalOf, storedReactionOf, withReaction } from './reaction-rules';

export type { ReactionSummary } from './reaction-rules';

/** One line for all reads and writes, so that what was read never undoes what was written meanwhile. */
const STORE = 'reactions';

/** Stores reactions, toggles the user's own, and knows who reacted with what to the messages on screen. */
@Injectable({ providedIn: 'root' })
export class MessageReactionService {
  private readonly db = inject(DbOperationService);
  private readonly users = inject(UserState);
  private readonly messageService = inject(MessageService);
  private readonly pendingTasks = inject(PendingTasks);

  /** Ids of messages whose summaries changed. */
  readonly reactionsUpdated$ = new Subject<string[]>();

  private readonly queue = new KeyedQueue();
  /** Only of messages that a view has asked about. A change makes a new summary. */
  private readonly summaries = new Map<string, ReactionSummary>();

  init(): void {
    this.summaries.clear();
  }

  getReactionFromState(messageId: string): ReactionSummary {
    return this.summaries.get(messageId) ?? NO_REACTIONS;
  }

  /** Loads the reactions to these messages, each once, and announces them on `reactionsUpdated$`. */
  processMessageReactionSummaryBulk(messages: readonly Pick<RelayJson, 'messageId'>[]): Promise<void> {
    const messageIds = messages.map(({ messageId }) => messageId);
    return this.queue.run(STORE, async () => {
      const unknown = messageIds.filter((id) => !this.summaries.has(id));
      const rows = unknown.length > 0 ? await this.db.reactionTable.getReactionsBySrcMsgIds(unknown) : [];
      for (const id of unknown) this.summaries.set(id, NO_REACTIONS);
      for (const row of rows) this.remember(row);
      this.reactionsUpdated$.next(messageIds);
    });
  }

  /** Toggles the user's reaction, whatever the record asks for. A removal goes out under the id of what it takes back. */
  async storeReactionToDBAsync(record: RelayJson, conversation: Addressee): Promise<void> {
    const requested = reactionRowOf({ ...record, fromLinkId: this.users.getCurrentUserLinkId() });
    if (!requested) return;
    await this.queue.run(STORE, async () => {
      const stored = await this.db.reactionTable.getById(requested.reactionId);
      const earlier = stored && (await this.db.messageTable.getById(stored.messageId));
      const addition: RelayJson = {
        ...record,
        fromLinkId: requested.senderLinkId,
        msg: requested.text,
        // Later than what it replaces, even when that came from a device whose clock runs ahead.
        modifyAt: Math.max(record.modifyAt, (earlier?.modifyAt ?? 0) + 1),
        quoteJson: { ...quoteOf(record), quoteType: QuoteType.replied, contentText: requested.text },
      };
      const reaction = stored?.type === QuoteType.replied ? removalOf(addition, stored.messageId) : addition;
      const tasks = this.messageService.tasksOf(reaction, conversation);
      await this.pendingTasks.save(tasks);
      let isKept = false;
      try {
        isKept = await this.store(reaction);
      } finally {
        if (isKept) this.messageService.publish(reaction, tasks);
        else this.pendingTasks.leave(tasks);
      }
    });
  }

  /** Stores the reactions among these records, whose senders and conversations are settled; gives those that held. */
  storeReactionsToDB(records: readonly RelayJson[]): Promise<RelayJson[]> {
    return this.queue.run(STORE, async () => {
      const held: RelayJson[] = [];
      for (const record of records) if (await this.store(record)) held.push(record);
      return held;
    });
  }

  async storeReactionsFromMobileMessageResponseIntoDB({ payloads = [] }: RelayPayload<RelayJson[]>): Promise<void> {
    await this.storeReactionsToDB(payloads.filter(({ contentType }) => contentType === MessageContentType.reaction));
  }

  /** For a message that has left the store together with its reactions. */
  forgetMessages(messageIds: readonly string[]): void {
    for (const messageId of messageIds) this.summaries.delete(messageId);
  }

  /** Memory follows what the store kept: it refuses a removal that names another reaction than the one that stands. */
  private async store(reaction: RelayJson): Promise<boolean> {
    const row = reactionRowOf(reaction);
    if (!row || !(await this.db.messageTable.saveReaction(row, storedReactionOf(reaction)))) return false;
    this.remember(row);
    this.reactionsUpdated$.next([row.sourceMsgId]);
    return true;
  }

  private remember(row: ReactionRecord): void {
    const summary = this.summaries.get(row.sourceMsgId);
    if (summary) this.summaries.set(row.sourceMsgId, withReaction(summary, row, this.users.getCurrentUserLinkId()));
  }
}

import { inject, Injectable } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import { LoggerService } from '@core/logging/logger.service';
import type { ConversationRow, RecentDeletionsRecord, RelayJson } from '@core/records';
import { DbPlatform } from './channel/db-platform';
import { DbWorker } from './channel/db-worker';
import { DataMigrations, type DataVersions } from './migrations/data-migrations';
import { OldDatabases } from './migrations/old-databases';
import { DATABASE_NAME, type HistoryBound } from './stores';
import { DownloadTable } from './tables/device/download.table';
import { DraftTable } from './tables/device/draft.table';
import { PendingTaskTable } from './tables/device/pending-task.table';
import { SignalStoreTable } from './tables/device/signal-store.table';
import { VersionTable } from './tables/device/version.table';
import { ContactTable } from './tables/directory/contact.table';
import { ConversationTable } from './tables/directory/conversation.table';
import { TeamMemberTable } from './tables/directory/team-member.table';
import { TeamTable } from './tables/directory/team.table';
import { UserTable } from './tables/directory/user.table';
import { ConversationLabelsTable } from './tables/messages/conversation-labels.table';
import { MediaTable } from './tables/messages/media.table';
import { MessageStatusTable } from './tables/messages/message-status.table';
import { MessageTable } from './tables/messages/message.table';
import { ReactionTable } from './tables/messages/reaction.table';
import { SearchIndexTable } from './tables/messages/search-index.table';
import { ThreadTable } from './tables/messages/thread.table';

/** The one entry to the local database. Creating it costs nothing. */
@Injectable({ providedIn: 'root' })
export class DbOperationService {
  private readonly loggerService = inject(LoggerService);
  private readonly platform = inject(DbPlatform);
  private readonly worker = inject(DbWorker);
  private readonly oldDatabases = inject(OldDatabases);

  readonly threadTable = new ThreadTable();
  readonly messageTable = new MessageTable(this.threadTable);
  readonly conversationTable = new ConversationTable();
  readonly messageStatusTable = new MessageStatusTable();
  readonly contactTable = new ContactTable();
  readonly userTable = new UserTable();
  readonly pendingTaskTable = new PendingTaskTable();
  readonly signalTable = new SignalStoreTable();
  readonly mediaTable = new MediaTable();
  readonly downloadTable = new DownloadTable();
  readonly reactionTable = new ReactionTable();
  readonly versionTable = new VersionTable();
  readonly teamTable = new TeamTable();
  readonly teamMemberTable = new TeamMemberTable();
  readonly searchIndexTable = new SearchIndexTable();
  readonly conversationLabelTable = new ConversationLabelsTable();
  readonly draftTable = new DraftTable();

  private readonly migrations = new DataMigrations(
    this.versionTable,
    this.threadTable,
    this.messageTable,
    this.conversationTable,
  );

  /** Which lists are held whole, and what is known to be missing. Tracked as a signal, and known once the data is migrated. */
  readonly holdings = this.versionTable.holdings;

  /** Every write that failed, whether or not its caller does something about it. */
  readonly writeFailed$ = this.worker.writeFailed$.asObservable();

  constructor() {
    inject(ConversationListModel)
      .discarded$.pipe(takeUntilDestroyed())
      .subscribe((id) => void this.conversationTable.deleteById(id));
  }

  versions(): Promise<DataVersions> {
    return this.migrations.versions();
  }

  /** Brings the stored data to this build's data version. After a failure the next run goes on from the last completed step. */
  async performDbMigration(known?: DataVersions): Promise<string> {
    const outcome = await this.migrations.perform(known);
    await this.versionTable.readHoldings();
    return outcome;
  }

  /**
   * Stores the phone's whole list in one step: the conversations, the gaps before their last messages, which only the phone may have,
   * and that the list is here. Passes a failure on, and nothing is stored then.
   */
  async saveConversationList(conversations: readonly ConversationRow[], lastMessages: RelayJson[]): Promise<void> {
    this.messageTable.announceGaps(await this.conversationTable.saveList(conversations, lastMessages));
    await this.versionTable.readHoldings();
  }

  /**
   * Removes a message with its receipts, media, reactions, labels and search rows; its replies stay. What is given of `deletions`
   * is stored in the same step. Passes a failure on. Answers the ids of the messages that went: reactions are messages too.
   */
  deleteSingleMessage(messageId: string, deletions?: RecentDeletionsRecord): Promise<string[]> {
    return this.messageTable.deleteWithDependents(messageId, deletions);
  }

  /**
   * Removes a conversation's messages, replies and threads with all that hangs on them: everything, or up to the bound.
   * Answers the ids of the messages that went. Passes a failure on, and nothing is removed then.
   */
  deleteChatHistory(conversationId: string, upTo?: HistoryBound): Promise<string[]> {
    return this.messageTable.deleteHistoryWithDependents(conversationId, upTo);
  }

  /** For a logout: whatever is still coming in would make a new database in the place of the deleted one. */
  close(): void {
    this.worker.close();
  }

  /**
   * Deletes the whole database. Requests still under way are given up; later ones find it empty.
   * Never fails: false tells that the deletion did, or that another connection holds it up.
   */
  clearAllTables(): Promise<boolean> {
    void this.deleteOldDb();
    this.worker.stop();
    return new Promise<boolean>((resolve, reject) => {
      const request = this.platform.indexedDB.deleteDatabase(DATABASE_NAME);
      request.onerror = () => reject(request.error ?? new Error('The deletion failed.'));
      request.onsuccess = () => {
        this.loggerService.log(`Database deleted successfully : ${DATABASE_NAME}`);
        resolve(true);
      };
      request.onblocked = () => {
        this.loggerService.warn('Database deletion was blocked');
        resolve(false);
      };
    }).catch((error: unknown) => {
      this.loggerService.error('Error deleting database', error);
      return false;
    });
  }

  /** Deletes the whole database. Waits when it is held up; passes a failure on. */
  async deleteAllDB(): Promise<void> {
    this.loggerService.log('All db delete started');
    void this.deleteOldDb();
    this.worker.stop();
    await this.versionTable.deleteDatabase();
  }

  deleteOldDb(): Promise<void> {
    return this.oldDatabases.deleteAll();
  }

  isOldDbExist(): Promise<boolean> {
    return this.oldDatabases.exist();
  }
}

import { HttpClient } from '@angular/common/http';
import { inject } from '@angular/core';
import { getPlatformNameForUpdate } from '@core/device/platform';
import { firstValueFrom } from 'rxjs';
import { LoggerService } from '@core/logging/logger.service';
import { type RecentDeletionsRecord, tryParse, type UpdateDescriptor } from '@core/records';
import { TableName } from '../stores';
import type { VersionTable } from '../tables/device/version.table';
import type { ConversationTable } from '../tables/directory/conversation.table';
import type { MessageTable } from '../tables/messages/message.table';
import type { ThreadTable } from '../tables/messages/thread.table';
import { OldDatabases } from './old-databases';

const NOT_REQUIRED = 'db migration not required';
const COMPLETED = 'DB migration completed';

export interface DataVersions {
  /** There are databases from before this one. */
  hasOldFormat: boolean;
  /** 0 for an empty store. */
  installed: number;
  /** By this build, as its own update descriptor says. */
  expected: number;
}

/**
 * Changes to the stored rows from one build to the next. They are counted apart from the schema's versions. A new step runs
 * once `db_version` in assets/app-update/…/Velmora.json names it.
 */
export class DataMigrations {
  private readonly loggerService = inject(LoggerService);
  private readonly http = inject(HttpClient);
  private readonly oldDatabases = inject(OldDatabases);

  /** A step may be cut off anywhere and is then run again. There are none up to 6: installations that old are signed out. */
  private readonly steps = new Map([
    [7, () => this.migrateTo_v7()],
    [8, () => this.migrateTo_v8()],
    [15, () => this.migrateTo_v15()],
    [16, () => this.migrateTo_v16()],
  ]);

  constructor(
    private readonly versionTable: VersionTable,
    private readonly threadTable: ThreadTable,
    private readonly messageTable: MessageTable,
    private readonly conversationTable: ConversationTable,
  ) {}

  async versions(): Promise<DataVersions> {
    const [installed, expected, hasOldFormat] = await Promise.all([
      this.versionTable.getInstalledDbVersion(),
      this.expectedVersion(),
      this.oldDatabases.exist(),
    ]);
    return { installed, expected, hasOldFormat };
  }

  private async expectedVersion(): Promise<number> {
    // The descriptors of all platforms name the same data version, so any serves on a platform without one.
    const folder = getPlatformNameForUpdate() ?? 'linux';
    const { db_version } = await firstValueFrom(this.http.get<UpdateDescriptor>(`assets/app-update/${folder}/Velmora.json`));
    if (!Number.isInteger(db_version)) throw new Error('The update descriptor names no data version.');
    return db_version;
  }

  async perform(known?: DataVersions): Promise<string> {
    try {
      const { installed, expected, hasOldFormat } = known ?? (await this.versions());
      this.loggerService.log('DbMigrationService:- prevDbVersion', installed);
      return await this.migrate(hasOldFormat ? 0 : installed, expected);
    } catch (error) {
      this.loggerService.error('error during db migration', error);
      throw error;
    }
  }

  private async migrate(installed: number, latest: number): Promise<string> {
    if (installed >= latest) {
      if (installed > latest) this.loggerService.warn('installed db version is larger than required db version!');
      else this.loggerService.log(NOT_REQUIRED);
      return NOT_REQUIRED;
    }
    if (installed === 0) {
      await this.messageTable.noteHeldSince();
      await this.versionTable.updateDBVersion(latest);
      return COMPLETED;
    }
    if (!this.steps.has(latest)) throw new Error(`There is no migration to data version ${latest}.`);
    for (const [version, step] of this.steps) {
      if (version <= installed || version > latest) continue;
      await step();
      await this.versionTable.updateDBVersion(version);
    }
    return COMPLETED;
  }

  private async migrateTo_v7(): Promise<void> {
    const { messageStatusDB, messageDB, conversationDB, threadDB } = TableName;
    await this.versionTable.clearStores(messageStatusDB, messageDB, conversationDB, threadDB);
  }

  private async migrateTo_v8(): Promise<void> {
    const start = performance.now();
    const { scanned, deleted } = await this.threadTable.deleteStaleThreads();
    const took = Math.round(performance.now() - start);
    this.loggerService.performance(
      `DbMigrationService:- v8 stale thread cleanup: scanned ${scanned}, deleted ${deleted}. took ${took} ms`,
    );
  }

  /** For rows whose place, thread or notes were settled by earlier rules, and for what was noted of them outside of the database. */
  private async migrateTo_v15(): Promise<void> {
    const isTrue = (key: string) => localStorage.getItem(key) === 'true';
    const numberIn = (key: string) => Number(localStorage.getItem(key)) || 0;
    const repair = await this.messageTable.repairRows({
      hasContacts: isTrue('ContactStoreCompletedStatus'),
      hasConversations: isTrue('conversationStoreCompletedStatus'),
      hasGroups: isTrue('isGroupFetchingCompleted'),
      contactVersion: numberIn('contact_version'),
      hasMissedMessages: numberIn('unprocessed_messages') + numberIn('encrypted_messages') > 0,
      isHistoryUnwanted: isTrue('history_unwanted'),
    });
    const deletions = tryParse(localStorage.getItem('recent_deletions'));
    const deleters = deletions.value as RecentDeletionsRecord['deleters'] | null;
    if (deletions.isValid && deleters) await this.versionTable.saveRecentDeletions({ id: 'recentDeletions', deleters });
    this.loggerService.log('DbMigrationService:- v15 rows as they are now', repair);
  }

  /** Lists of members could hold people who had gone. Without a version they are asked for as a whole. */
  private async migrateTo_v16(): Promise<void> {
    const rows = await this.conversationTable.getAllConversation();
    await this.conversationTable.bulkPut(rows.map((row) => ({ ...row, memberVersion: undefined })));
  }
}

import { HttpClient } from '@angular/common/http';
import { inject } from '@angular/core';
import { getPlatformNameForUpdate } from '@core/device/platform';
import { setContactStoreCompleted, setConversationStoreCompleted } from '@core/device/stored-keys';
import { firstValueFrom } from 'rxjs';
import { LoggerService } from '@core/logging/logger.service';
import { MessageContentType, type UpdateDescriptor } from '@core/records';
import { TableName } from '../stores';
import type { VersionTable } from '../tables/device/version.table';
import type { ConversationLabelsTable } from '../tables/messages/conversation-labels.table';
import type { MessageTable } from '../tables/messages/message.table';
import type { SearchIndexTable } from '../tables/messages/search-index.table';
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

  /**
   * A step may be cut off anywhere and is then run again. There are none for 3, 4 and 6: installations that old are signed
   * out before they get here.
   */
  private readonly steps: Record<number, (() => Promise<void> | void) | undefined> = {
    2: () => this.migrateTo_v2(),
    5: () => this.migrateTo_v5(),
    7: () => this.migrateTo_v7(),
    8: () => this.migrateTo_v8(),
    9: () => this.migrateTo_v9(),
    10: () => this.migrateTo_v10(),
    11: () => this.messageTable.noteHeldSince(),
    12: () => this.migrateTo_v12(),
    13: () => this.migrateTo_v13(),
    // Once more, since a message that only this device had could end a conversation's history.
    14: () => this.migrateTo_v9(),
  };

  constructor(
    private readonly versionTable: VersionTable,
    private readonly threadTable: ThreadTable,
    private readonly messageTable: MessageTable,
    private readonly conversationLabelTable: ConversationLabelsTable,
    private readonly searchIndexTable: SearchIndexTable,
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
    for (let version = installed + 1; version <= latest; version++) {
      const step = this.steps[version];
      if (!step) throw new Error(`There is no migration to data version ${version}.`);
      await step();
      await this.versionTable.updateDBVersion(version);
    }
    return COMPLETED;
  }

  private async migrateTo_v2(): Promise<void> {
    const { messageDB, conversationDB, messageStatusDB, reactionDB, threadDB } = TableName;
    await this.versionTable.clearStores(messageDB, conversationDB, messageStatusDB, reactionDB, threadDB);
    setConversationStoreCompleted(false);
  }

  private migrateTo_v5(): void {
    setContactStoreCompleted(false);
  }

  private async migrateTo_v7(): Promise<void> {
    const { messageStatusDB, messageDB, conversationDB, threadDB } = TableName;
    await this.versionTable.clearStores(messageStatusDB, messageDB, conversationDB, threadDB);
    setConversationStoreCompleted(false);
  }

  private async migrateTo_v8(): Promise<void> {
    const start = performance.now();
    const { scanned, deleted } = await this.threadTable.deleteStaleThreads();
    const took = Math.round(performance.now() - start);
    this.loggerService.performance(
      `DbMigrationService:- v8 stale thread cleanup: scanned ${scanned}, deleted ${deleted}. took ${took} ms`,
    );
  }

  private async migrateTo_v9(): Promise<void> {
    const { moved, gaps } = await this.messageTable.repairOrder();
    this.loggerService.log(`DbMigrationService:- v9 order of messages: moved ${moved}, found ${gaps} gaps`);
  }

  private async migrateTo_v12(): Promise<void> {
    this.loggerService.log(`DbMigrationService:- v12 places of messages: moved ${await this.messageTable.separatePlaces()}`);
  }

  private async migrateTo_v13(): Promise<void> {
    this.loggerService.log(`DbMigrationService:- v13 threads as their messages are: ${await this.threadTable.renewThreads()}`);
  }

  /** Notes that were deleted have left their texts and labels behind. */
  private async migrateTo_v10(): Promise<void> {
    const labels = await this.conversationLabelTable.getAllConversationLabels();
    const texts = await this.searchIndexTable.getAllSearchIndex();
    for (const messageId of new Set([...labels, ...texts].map((row) => row.messageId))) {
      const message = await this.messageTable.getStoredById(messageId);
      if (message?.contentType === MessageContentType.note) continue;
      const ofNote = (row: { messageId: string }) => row.messageId === messageId;
      await Promise.all(labels.filter(ofNote).map(({ id }) => this.conversationLabelTable.deleteById(id)));
      await this.searchIndexTable.deleteSearchIndexByMessageId(messageId);
    }
  }
}
